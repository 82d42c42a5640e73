import { useMemo, useState } from 'react'
import { uploadProjectMedia } from '../../../client/requests/project-files.ts'
import { t } from '../../../i18n/translate.ts'
import { readStored, writeStored } from '../../../local-storage.ts'
import { useKeptState } from '../../../ui/behavior/use-kept-state.ts'
import { useLastWhile } from '../../../ui/behavior/use-last-while.ts'
import { GameIcon } from '../../../ui/game-icons/game-icon.tsx'
import { SearchIcon } from '../../../ui/icons/icon-set.tsx'
import { Button } from '../../../ui/kit/button.tsx'
import { EmptyState } from '../../../ui/kit/messages.tsx'
import { fileNameOf } from '../../../ui/markdown/workspace-path.ts'
import { AssetDetailDialog } from '../../../widgets/media/assets/asset-detail-dialog.tsx'
import type { Asset } from '../../../widgets/media/assets/asset.ts'
import { filterAssets, type AssetFilters } from '../../../widgets/media/assets/filter-assets.ts'
import {
  ASSET_SORT_ORDERS,
  sortAssets,
  type AssetSortOrder,
} from '../../../widgets/media/assets/sort-assets.ts'
import { trimmedVideoFile } from '../../../widgets/media/video-trim/trim.ts'
import { PanelStatusCard } from '../panel-status-card.tsx'
import { AssetGrid } from './asset-grid.tsx'
import {
  AssetSearch,
  AssetSortSelect,
  KindTabs,
  LibraryFilters,
  type KindChoice,
} from './library-filters.tsx'
import './texts.ts'

const SORT_KEY = 'brivalto:project-assets-sort'
const ASSET_KIND_ORDER = ['image', 'video', 'audio', 'model'] as const

interface ProjectAssetsViewProps {
  /** `undefined` until the first listing has arrived. */
  assets: Asset[] | undefined
  loading: boolean
  error: string | undefined
  /** The asset that is open at first. */
  openPath: string | undefined
  onShowInCode: (path: string) => void
  onFilesChanged: () => void
}

/** The project's media. An open asset stays open while the list loads or fails. */
export function ProjectAssetsView(props: ProjectAssetsViewProps) {
  const { assets, loading, error, onShowInCode, onFilesChanged } = props
  const [openPath, setOpenPath] = useState(props.openPath)
  const listed = assets?.find(({ path }) => path === openPath)
  // A trimmed video isn't listed at once; until it is, the dialog keeps the video it was cut from.
  const opened = useLastWhile(listed, openPath !== undefined && !listed && loading)
  if (openPath !== undefined && !listed && !loading) setOpenPath(undefined)

  const saveTrim = async ({ projectId, path }: Asset, trimmed: Blob) => {
    const { file, mediaType } = trimmedVideoFile(trimmed, fileNameOf(path))
    const saved = await uploadProjectMedia(projectId, file, mediaType)
    onFilesChanged()
    setOpenPath((current) => current && saved.path)
  }
  return (
    <>
      {!assets && !error ? (
        <PanelStatusCard loading label={t('workspace.loadingAssets')} />
      ) : assets?.length ? (
        <AssetBrowser assets={assets} error={error} openPath={openPath} onOpen={setOpenPath} />
      ) : (
        <PanelStatusCard
          error={error}
          art={error ? undefined : <GameIcon name="palette" tone="purple" />}
          label={t('workspace.noMedia')}
          description={error ? undefined : t('workspace.noMediaHint')}
        />
      )}
      {opened && (
        <AssetDetailDialog
          asset={opened}
          onClose={() => setOpenPath(undefined)}
          onShowInCode={() => {
            setOpenPath(undefined)
            onShowInCode(opened.path)
          }}
          trimmer={{ onSave: (trimmed) => saveTrim(opened, trimmed) }}
        />
      )}
    </>
  )
}

interface AssetBrowserProps {
  /** At least one. */
  assets: Asset[]
  /** Takes the place of the tiles; the search and the filters are back once a listing succeeds. */
  error: string | undefined
  openPath: string | undefined
  onOpen: (path: string) => void
}

function AssetBrowser({ assets, error, openPath, onOpen }: AssetBrowserProps) {
  const { projectId } = assets[0]!
  const [kind, setKind] = useKeptState<KindChoice>(`assets-kind:${projectId}`, 'all')
  const [query, setQuery] = useKeptState(`assets-query:${projectId}`, '')
  const [filters, setFilters] = useKeptState<AssetFilters>(`assets-filters:${projectId}`, {})
  const [order, setOrder] = useStoredAssetSort()

  // Sorted before filtered, so that typing doesn't sort again.
  const sorted = useMemo(() => sortAssets(assets, order), [assets, order])
  const filtered = useMemo(() => filterAssets(sorted, 'all', query, filters), [sorted, query, filters])
  const byKind = useMemo(() => Map.groupBy(filtered, ({ mediaType }) => mediaType), [filtered])
  const present = useMemo(
    () => ({
      kinds: new Set(assets.map(({ mediaType }) => mediaType)),
      origins: new Set(assets.map(({ origin }) => origin)),
      purposes: new Set(assets.map(({ purpose = 'asset' }) => purpose)),
    }),
    [assets],
  )
  if (error) return <PanelStatusCard error={error} />

  const ofKind = (choice: KindChoice) => (choice === 'all' ? filtered : (byKind.get(choice) ?? []))
  const isFiltered = query.trim() !== '' || Object.values(filters).some((value) => value !== 'all')
  const reset = () => {
    setQuery('')
    setFilters({})
  }
  const resetButton = (variant: 'ghost' | 'secondary') =>
    isFiltered && (
      <Button size="sm" variant={variant} onClick={reset}>
        {t('libraryFilters.reset')}
      </Button>
    )
  return (
    <>
      <div className="assets-filters">
        {(present.kinds.size > 1 || kind !== 'all') && (
          <KindTabs
            kinds={ASSET_KIND_ORDER.filter((each) => present.kinds.has(each) || each === kind)}
            value={kind}
            count={(choice) => ofKind(choice).length}
            onChange={setKind}
          />
        )}
        <AssetSearch value={query} onChange={setQuery} />
        <LibraryFilters {...present} filters={filters} onChange={setFilters} />
        {resetButton('ghost')}
        <AssetSortSelect value={order} onChange={setOrder} />
      </div>
      {ofKind(kind).length > 0 ? (
        <AssetGrid
          assets={ofKind(kind)}
          listKey={JSON.stringify([kind, query, filters, order])}
          showKind={kind === 'all' && present.kinds.size > 1}
          showOrigin={present.origins.size > 1}
          {...{ order, openPath, onOpen }}
        />
      ) : (
        <EmptyState
          fill
          icon={<SearchIcon size="lg" />}
          title={t('assets.noMatch')}
          action={resetButton('secondary')}
        />
      )}
    </>
  )
}

function useStoredAssetSort() {
  const [order, setOrder] = useState(
    () => ASSET_SORT_ORDERS.find((known) => known === readStored(SORT_KEY)) ?? 'newest',
  )
  const choose = (next: AssetSortOrder) => {
    setOrder(next)
    writeStored(SORT_KEY, next)
  }
  return [order, choose] as const
}
