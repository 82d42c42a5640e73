import { currentLanguage } from '../../../i18n/language.ts'
import { fileNameOf } from '../../../ui/markdown/workspace-path.ts'
import { assetTime, formatFileSize, type Asset } from './asset.ts'

/** In the order of the sort menu. */
export const ASSET_SORT_ORDERS = ['newest', 'oldest', 'largest', 'smallest', 'name'] as const
export type AssetSortOrder = (typeof ASSET_SORT_ORDERS)[number]

/** A sorted copy. Undated assets come last in both date orders; ties go by asset id or path. */
export function sortAssets<Item extends Asset>(assets: readonly Item[], order: AssetSortOrder): Item[] {
  const compare = compareAssets(order)
  // Dates are parsed once per asset, not once per comparison.
  return assets
    .map((asset) => ({
      asset,
      id: asset.assetId ?? asset.path,
      name: fileNameOf(asset.path),
      time: assetTime(asset),
    }))
    .sort((a, b) => compare(a, b) || a.id.localeCompare(b.id))
    .map(({ asset }) => asset)
}

interface SortKeys {
  asset: Asset
  name: string
  time: number | undefined
}

function compareAssets(order: AssetSortOrder): (a: SortKeys, b: SortKeys) => number {
  if (order === 'largest') return (a, b) => b.asset.size - a.asset.size
  if (order === 'smallest') return (a, b) => a.asset.size - b.asset.size
  if (order === 'name') {
    const collator = new Intl.Collator(currentLanguage, { numeric: true, sensitivity: 'base' })
    return (a, b) => collator.compare(a.name, b.name)
  }
  return ({ time: a }, { time: b }) => {
    if (a === undefined || b === undefined) return Number(a === undefined) - Number(b === undefined)
    return order === 'newest' ? b - a : a - b
  }
}

/** What a tile shows of the value that the list is sorted by. */
export function assetSortDetail(asset: Asset, order: AssetSortOrder): string | undefined {
  if (order === 'name') return undefined
  return order === 'largest' || order === 'smallest' ? formatFileSize(asset.size) : shortAssetDate(asset)
}

/** Creating a format takes longer than rendering a tile. */
const dateFormats = new Map<string, Intl.DateTimeFormat>()

/** Month and day, with the year unless it is the current one. */
export function shortAssetDate(asset: Asset, now = Date.now()): string | undefined {
  const time = assetTime(asset)
  if (time === undefined) return undefined
  const date = new Date(time)
  const year = date.getFullYear() === new Date(now).getFullYear() ? undefined : 'numeric'
  const key = `${currentLanguage} ${year}`
  if (!dateFormats.has(key))
    dateFormats.set(key, new Intl.DateTimeFormat(currentLanguage, { year, month: 'short', day: 'numeric' }))
  return dateFormats.get(key)!.format(date)
}
