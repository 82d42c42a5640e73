import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import type { LibraryItem, LibrarySource } from '#shared/media/library-sources.ts'
import { addAssetFromSource } from '../../../client/requests/project-files.ts'
import { useAction } from '../../../client/use-action.ts'
import { t } from '../../../i18n/translate.ts'
import {
  CheckIcon,
  PauseIcon,
  PlayIcon,
  SearchIcon,
  SpinnerIcon,
  WarningIcon,
} from '../../../ui/icons/icon-set.tsx'
import { Button, IconButton } from '../../../ui/kit/button.tsx'
import { MediaTile } from '../../../ui/kit/media-tile.tsx'
import { Alert, EmptyState } from '../../../ui/kit/messages.tsx'
import { Tabs } from '../../../ui/kit/tabs.tsx'
import { Skeleton } from '../../../ui/kit/waiting.tsx'
import { mediaTypeLabel } from '../../../widgets/media/assets/asset.ts'
import { RefreshButton } from '../refresh-button.tsx'
import { sourceCache, type SourceRequest } from './asset-source-cache.ts'
import { AssetSearch, KindTabs } from './library-filters.tsx'
import { AssetSourceThumb, SourceItemSheet } from './source-item-sheet.tsx'
import './texts.ts'
import { useAudioPreview, type SoundState } from './use-audio-preview.ts'
import { useSourceResults, type SourceResults } from './use-source-results.ts'

const PLACEHOLDERS = 8
const NEAR_END = '160px'

interface AssetSourceBrowserProps {
  projectId: string
  source: LibrarySource
  query: string
  /** The paths that results became, by result id. */
  added: ReadonlyMap<string, string>
  onQueryChange: (query: string) => void
  onAdded: (id: string, path: string) => void
  onShow: (path: string) => void
}

/** Browses and searches one plugin's catalogue. Key it by the source. */
export function AssetSourceBrowser(props: AssetSourceBrowserProps) {
  const { projectId, source, query, added, onQueryChange, onAdded, onShow } = props
  const [choice, setChoice] = useState(() => sourceCache.choice(projectId, source.id))
  const choose = (next: string) => {
    sourceCache.choose(projectId, source.id, next)
    setChoice(next)
  }
  const request = { projectId, source: source.id, query: query.trim(), ...scopeOf(source, choice) }
  const results = useSourceResults(request, source.cacheSeconds)
  const { page, error } = results

  const view = useRef<HTMLDivElement>(null)
  const restoreScroll = useEffectEvent(() => {
    view.current!.scrollTo(0, page?.scrollTop ?? 0)
  })
  useLayoutEffect(() => restoreScroll(), [results.id])

  const sounds = useAudioPreview()
  const adding = useAction()
  const [opened, setOpened] = useState<LibraryItem>()
  const open = (item: LibraryItem) => {
    sounds.stop()
    adding.clearError()
    setOpened(item)
  }
  const add = (item: LibraryItem) =>
    adding.run(
      async () => onAdded(item.id, (await addAssetFromSource(projectId, source.id, item)).path),
      item.id,
    )

  return (
    <>
      <div className="assets-filters">
        <ScopeTabs source={source} request={request} onChange={choose} />
        <AssetSearch value={query} onChange={onQueryChange} />
        <RefreshButton label={t('common.refresh')} loading={!page && !error} onClick={results.refresh} />
      </div>
      {source.description && (
        <p className="asset-source-description">
          {source.description} · {t('assetSources.sourceBy', { plugin: source.pluginName })}
        </p>
      )}
      <div
        ref={view}
        className="assets-view"
        onScroll={({ currentTarget }) => sourceCache.patch(request, { scrollTop: currentTarget.scrollTop })}
      >
        {error ? (
          <EmptyState
            fill
            tone="error"
            icon={<WarningIcon size="lg" />}
            title={t('assetSources.sourceFailed', { title: source.title })}
            description={error}
            action={<Button onClick={results.refresh}>{t('common.retry')}</Button>}
          />
        ) : !page ? (
          <Placeholders />
        ) : page.items.length === 0 && !page.next ? (
          <EmptyState fill icon={<SearchIcon size="lg" />} title={t('assetSources.sourceEmpty')} />
        ) : (
          <>
            <div className="assets-grid">
              {page.items.map((item) => (
                <ResultTile
                  key={item.id}
                  item={item}
                  isAdded={added.has(item.id)}
                  selected={item.id === opened?.id}
                  sound={sounds.stateOf(item.id)}
                  onToggleSound={(preview) => sounds.toggle({ id: item.id, preview })}
                  onOpen={() => open(item)}
                />
              ))}
            </div>
            {results.moreError && <Alert tone="danger">{results.moreError}</Alert>}
            {page.next && <ShowMore results={results} />}
          </>
        )}
      </div>
      {opened && (
        <SourceItemSheet
          key={opened.id}
          item={opened}
          sourceTitle={source.title}
          addedPath={added.get(opened.id)}
          adding={adding}
          onAdd={() => void add(opened)}
          onShow={onShow}
          onClose={() => setOpened(undefined)}
        />
      )}
    </>
  )
}

/** A source with collections is always asked for one of them, and never for a kind. */
function scopeOf({ collections = [], media }: LibrarySource, choice: string | undefined) {
  const collection = collections.find(({ id }) => id === choice) ?? collections[0]
  if (collection) return { collection: collection.id }
  return { media: media.length === 1 ? media[0] : media.find((kind) => kind === choice) }
}

interface ScopeTabsProps {
  source: LibrarySource
  request: SourceRequest
  onChange: (choice: string) => void
}

function ScopeTabs({ source: { title, media, collections = [] }, request, onChange }: ScopeTabsProps) {
  if (request.collection === undefined)
    return media.length > 1 && <KindTabs kinds={media} value={request.media ?? 'all'} onChange={onChange} />
  return (
    <Tabs
      variant="pills"
      label={t('assetSources.sourceCollections', { title })}
      value={request.collection}
      tabs={collections.map((collection) => ({ value: collection.id, label: collection.title }))}
      onChange={onChange}
    />
  )
}

function Placeholders() {
  return (
    <div className="assets-grid" role="status" aria-label={t('assetSources.loading')} aria-busy>
      {Array.from({ length: PLACEHOLDERS }, (_, at) => (
        <div key={at} className="asset-placeholder">
          <Skeleton height="auto" radius={12} />
          <Skeleton width="60%" />
        </div>
      ))}
    </div>
  )
}

interface ResultTileProps {
  item: LibraryItem
  isAdded: boolean
  selected: boolean
  sound: SoundState | undefined
  onToggleSound: (preview: string) => void
  onOpen: () => void
}

function ResultTile({ item, isAdded, selected, sound, onToggleSound, onOpen }: ResultTileProps) {
  const { name, mediaType, author, license, preview } = item
  const SoundIcon = { loading: SpinnerIcon, playing: PauseIcon, paused: PlayIcon }[sound ?? 'paused']
  return (
    <div className="asset-result">
      <MediaTile
        name={name}
        category={mediaType}
        meta={[author, license].filter(Boolean).join(' · ') || mediaTypeLabel(mediaType)}
        preview={<AssetSourceThumb item={item} />}
        badge={isAdded && <CheckIcon size="xs" alt={t('assetSources.added')} />}
        selected={selected}
        onClick={onOpen}
      />
      {mediaType === 'audio' && preview && (
        <IconButton
          label={t(sound === 'playing' ? 'assets.pauseAudio' : 'assets.playAudio', { name })}
          onClick={() => onToggleSound(preview)}
        >
          <SoundIcon size="sm" />
        </IconButton>
      )}
    </div>
  )
}

/** Presses itself when it comes near the screen, unless the last page failed or brought nothing new. */
function ShowMore({ results }: { results: SourceResults }) {
  const { isLoadingMore, isExhausted, moreError, page } = results
  const button = useRef<HTMLButtonElement>(null)
  const loadMore = useEffectEvent(results.loadMore)
  const isEndless = !isLoadingMore && !isExhausted && !moreError
  useEffect(() => {
    if (!isEndless) return
    const observer = new IntersectionObserver(
      (changes) => {
        if (!changes.at(-1)!.isIntersecting) return
        observer.disconnect()
        void loadMore()
      },
      { root: button.current!.parentElement, rootMargin: NEAR_END },
    )
    observer.observe(button.current!)
    return () => observer.disconnect()
  }, [isEndless, page])
  return (
    <Button
      ref={button}
      size="sm"
      className="asset-source-more"
      icon={isLoadingMore && <SpinnerIcon size="sm" />}
      disabled={isLoadingMore}
      onClick={results.loadMore}
    >
      {t('common.showMore')}
    </Button>
  )
}
