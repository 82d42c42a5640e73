import { useVirtualizer } from '@tanstack/react-virtual'
import { memo, useLayoutEffect, useState } from 'react'
import { fileExtension } from '#shared/media/media-files.ts'
import { t } from '../../../i18n/translate.ts'
import { useElementSize } from '../../../ui/behavior/use-element-size.ts'
import { keep, keptValue } from '../../../ui/behavior/use-kept-state.ts'
import { CategoryMark } from '../../../ui/kit/marks.tsx'
import { MediaTile } from '../../../ui/kit/media-tile.tsx'
import { fileNameOf } from '../../../ui/markdown/workspace-path.ts'
import { AssetThumbnail } from '../../../widgets/media/assets/asset-preview.tsx'
import { assetOriginLabel, mediaTypeLabel, type Asset } from '../../../widgets/media/assets/asset.ts'
import { assetSortDetail, type AssetSortOrder } from '../../../widgets/media/assets/sort-assets.ts'
import '../../../widgets/media/assets/texts.ts'
import { ThumbnailReaderProvider } from '../../../widgets/media/thumbnail-reader.tsx'

const MIN_COLUMN_WIDTH = 160
/** A tile's name and meta line, below its 4:3 picture. */
const CAPTION_HEIGHT = 60

interface TileOptions {
  order: AssetSortOrder
  showKind: boolean
  showOrigin: boolean
  onOpen: (path: string) => void
}

interface AssetGridProps extends TileOptions {
  assets: Asset[]
  /** Names the search, filters and order. The grid scrolls to its top when this changes. */
  listKey: string
  openPath: string | undefined
}

/** Only the rows on screen and one on each side are rendered, so only their thumbnails load. */
export function AssetGrid({ assets, listKey, openPath, ...options }: AssetGridProps) {
  const [grid, setGrid] = useState<HTMLElement | null>(null)
  const scroller = grid?.parentElement ?? null
  const width = useElementSize(grid, 'clientWidth')
  const columns = Math.max(1, Math.floor(width / MIN_COLUMN_WIDTH))
  const rowHeight = Math.round(((width / columns) * 3) / 4) + CAPTION_HEIGHT
  // oxlint-disable-next-line react/incompatible-library -- none of its functions is passed on
  const rows = useVirtualizer({
    count: width > 0 ? Math.ceil(assets.length / columns) : 0,
    getScrollElement: () => scroller,
    estimateSize: () => rowHeight,
    overscan: 1,
    // React draws a screen of new tiles in a task of its own: together with their layout it would block for 50 ms.
    useFlushSync: false,
  })
  useLayoutEffect(() => rows.measure(), [rows, rowHeight])
  const isMeasured = width > 0
  useLayoutEffect(() => {
    if (!scroller || !isMeasured) return
    const place = `assets-place:${assets[0]!.projectId}`
    const before = keptValue(place, { listKey, top: 0 })
    scroller.scrollTo(0, before.listKey === listKey ? before.top : 0)
    const note = () => keep(place, { listKey, top: scroller.scrollTop })
    scroller.addEventListener('scroll', note, { passive: true })
    return () => scroller.removeEventListener('scroll', note)
    // oxlint-disable-next-line react/exhaustive-deps -- other assets of the same project leave the place as it is
  }, [scroller, isMeasured, listKey])

  const visible = rows.getVirtualItems()
  const [first, last] = [visible[0], visible.at(-1)]
  const shown = first && last ? assets.slice(first.index * columns, (last.index + 1) * columns) : []
  return (
    <div className="assets-view">
      <div
        ref={setGrid}
        className="assets-grid"
        style={{
          height: rows.getTotalSize(),
          paddingTop: first?.start,
          gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))`,
          gridAutoRows: rowHeight,
        }}
      >
        <ThumbnailReaderProvider>
          {shown.map((asset) => (
            <AssetTile key={asset.path} asset={asset} selected={asset.path === openPath} {...options} />
          ))}
        </ThumbnailReaderProvider>
      </div>
    </div>
  )
}

const AssetTile = memo(function AssetTile(props: TileOptions & { asset: Asset; selected: boolean }) {
  const { asset, order, showKind, showOrigin, selected, onOpen } = props
  const { path, mediaType, purpose } = asset
  const meta = [
    assetSortDetail(asset, order),
    showKind && mediaTypeLabel(mediaType),
    purpose === 'reference' ? t('assets.reference') : showOrigin && assetOriginLabel(asset),
  ]
  return (
    <MediaTile
      name={fileNameOf(path)}
      category={mediaType}
      meta={meta.filter(Boolean).join(' · ')}
      selected={selected}
      onClick={() => onOpen(path)}
      preview={
        mediaType === 'audio' ? (
          <span className="asset-sound">
            <CategoryMark category="audio" size={22} />
            {fileExtension(path).slice(1).toUpperCase()}
          </span>
        ) : (
          <AssetThumbnail asset={asset} visible />
        )
      }
    />
  )
})
