import { useMemo, useState } from 'react'
import type { WorkspaceFile } from '#shared/projects/workspace-files.ts'
import { onPluginsChanged } from '../../../client/plugin-changes.ts'
import { listAssetSources, listProjectFiles } from '../../../client/requests/project-files.ts'
import { useRead } from '../../../client/use-read.ts'
import { t } from '../../../i18n/translate.ts'
import { useKeptState } from '../../../ui/behavior/use-kept-state.ts'
import { useLastWhile } from '../../../ui/behavior/use-last-while.ts'
import { Tabs } from '../../../ui/kit/tabs.tsx'
import type { Asset } from '../../../widgets/media/assets/asset.ts'
import { useWindowState } from '../../window/use-project-window.ts'
import { AssetSourceBrowser } from './asset-source-browser.tsx'
import { sourceCache } from './asset-source-cache.ts'
import './assets-pane.css'
import { ProjectAssetsView } from './project-assets-view.tsx'
import './texts.ts'

const PROJECT_ASSETS_TAB = 'project'
/** Media in the application's data folder that are the person's; the rest there belongs to plugins. */
const SHOWN_DATA = /^\.brivalto\/(?:media|local\/references)\//

interface AssetsPaneProps {
  projectId: string
  /** Nothing is requested while false. */
  shown: boolean
  revision: number
  onShowInCode: (path: string) => void
  onFilesChanged: () => void
}

/** A source's result that became a file of the project. */
interface AddedResult {
  source: string
  id: string
  path: string
}

/** The project's own assets, and a tab for each asset source. */
export function AssetsPane({ projectId, shown, revision, onShowInCode, onFilesChanged }: AssetsPaneProps) {
  const listing = useRead(['project-files', projectId, revision], () => listProjectFiles(projectId), {
    enabled: shown,
  })
  const files = useLastWhile(listing.data, !listing.data)
  const assets = useMemo(() => files && projectAssets(projectId, files), [projectId, files])
  const sources = useAssetSources(projectId, shown)

  const [tab, setTab] = useKeptState(`assets-tab:${projectId}`, PROJECT_ASSETS_TAB)
  const [openPath, setOpenPath] = useState<string>()
  const [query, setQuery] = useState('') // shared by all sources
  const [added, setAdded] = useState<AddedResult[]>([])
  const source = sources.find(({ id }) => id === tab)

  const chooseTab = (id: string, path?: string) => {
    setTab(id)
    setOpenPath(path)
  }
  const showAdded = (path: string) => {
    const isGone = !listing.loading && !files?.some((file) => file.path === path)
    if (isGone) setAdded(added.filter((result) => result.path !== path))
    else chooseTab(PROJECT_ASSETS_TAB, path)
  }
  return (
    <div className="assets-pane">
      {sources.length > 0 && (
        <Tabs
          label={t('assetSources.tabs')}
          value={source?.id ?? PROJECT_ASSETS_TAB}
          tabs={[
            { value: PROJECT_ASSETS_TAB, label: t('assetSources.thisProject') },
            ...sources.map(({ id, title }) => ({ value: id, label: title })),
          ]}
          onChange={(id) => chooseTab(id)}
        />
      )}
      {source ? (
        <AssetSourceBrowser
          key={source.id}
          {...{ projectId, source, query }}
          added={new Map(added.filter((each) => each.source === source.id).map(({ id, path }) => [id, path]))}
          onQueryChange={setQuery}
          onAdded={(id, path) => {
            setAdded((before) => [...before, { source: source.id, id, path }])
            onFilesChanged()
          }}
          onShow={showAdded}
        />
      ) : (
        <ProjectAssetsView
          {...{ assets, onShowInCode, onFilesChanged }}
          loading={listing.loading}
          error={listing.error}
          openPath={openPath}
        />
      )}
    </div>
  )
}

function projectAssets(projectId: string, files: WorkspaceFile[]): Asset[] {
  return files.flatMap((file) => {
    const { path, mediaType, origin } = file
    if (!mediaType || file.directory || (path.startsWith('.brivalto/') && !SHOWN_DATA.test(path))) return []
    return { ...file, projectId, mediaType, origin: !origin || origin === 'unknown' ? 'workspace' : origin }
  })
}

/** None when the list can't be read. */
function useAssetSources(projectId: string, enabled: boolean) {
  const pluginsRevision = useWindowState((state) => state.pluginsRevision)
  const read = async () => {
    const sources = await listAssetSources(projectId)
    sourceCache.prune(projectId, new Set(sources.map(({ id }) => id)))
    return sources
  }
  const { data = [], error } = useRead(['asset-sources', projectId, pluginsRevision], read, {
    enabled,
    keepPrevious: true,
    reloadOn: onPluginsChanged,
  })
  return error ? [] : data
}
