import { searchText } from '../../../ui/behavior/search-text.ts'
import { assetTime, type Asset, type AssetOrigin, type AssetPurpose } from './asset.ts'

export interface AssetFilters {
  origin?: AssetOrigin | 'all'
  purpose?: AssetPurpose | 'all'
  period?: 'all' | 'today' | 'week' | 'month'
}

const DAY = 86_400_000

/** The assets that a search and its filters leave, in their order. */
export function filterAssets<Item extends Asset>(
  assets: readonly Item[],
  mediaType: Asset['mediaType'] | 'all',
  query: string,
  { origin = 'all', purpose = 'all', period = 'all' }: AssetFilters = {},
  now = Date.now(),
): Item[] {
  const wanted = searchText(query.trim())
  const since = periodStart(period, now)
  return assets.filter((asset) => {
    const { path, prompt = '', projectName = '' } = asset
    return (
      (mediaType === 'all' || asset.mediaType === mediaType) &&
      (origin === 'all' || (asset.origin ?? 'workspace') === origin) &&
      (purpose === 'all' || (asset.purpose ?? 'asset') === purpose) &&
      (since === undefined || (assetTime(asset) ?? -Infinity) >= since) &&
      searchText(`${path} ${prompt} ${projectName}`).includes(wanted)
    )
  })
}

function periodStart(period: NonNullable<AssetFilters['period']>, now: number): number | undefined {
  if (period === 'all') return undefined
  if (period === 'today') return new Date(now).setHours(0, 0, 0, 0)
  return now - (period === 'week' ? 7 : 30) * DAY
}
