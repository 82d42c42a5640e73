import { useRef, useState, type CSSProperties } from 'react'
import { t } from '../../../i18n/translate.ts'
import { useKeptState } from '../../../ui/behavior/use-kept-state.ts'
import { useLastWhile } from '../../../ui/behavior/use-last-while.ts'
import { FolderOpenIcon } from '../../../ui/icons/icon-set.tsx'
import { SearchInput } from '../../../ui/kit/fields.tsx'
import { PanelStatusCard } from '../panel-status-card.tsx'
import { RefreshButton } from '../refresh-button.tsx'
import './code-view.css'
import { ErrorLine } from './error-line.tsx'
import { ExplorerResizer } from './explorer-resizer.tsx'
import { FileContent, type ShownFile } from './file-content.tsx'
import { FileTreeView } from './file-tree-view.tsx'
import type { PathMove } from './file-tree.ts'
import { GitChangesList, GitFileDiff, GitViewsBar, useGitChanges } from './git-changes.tsx'
import './texts.ts'
import { useFileActions } from './use-file-actions.tsx'
import type { FileList } from './use-file-list.ts'

interface CodeViewProps {
  projectId: string
  revision: number
  enabled: boolean
  list: FileList
  filter: string
  selectedPath: string | undefined
  file: ShownFile | undefined
  loading: boolean
  error: string | undefined
  openFileRequestId: number | undefined
  toolbarTarget: HTMLElement | undefined
  onFilterChange: (text: string) => void
  onSelect: (path: string) => void
  onOpenLink: (path: string) => void
  onRefresh: () => void
  onFilesChanged: (move: PathMove) => void
}

/** The explorer, and beside it the selected file or change. */
export function CodeView(props: CodeViewProps) {
  const { projectId, revision, enabled, list, filter, selectedPath, file, loading, error } = props
  const view = useRef<HTMLDivElement>(null)
  const [width, setWidth] = useState(240)
  const actions = useFileActions(projectId, props.onFilesChanged)
  // Starting git slows the service's other answers, so it is asked after the tree and the file have loaded.
  const hasLoaded = useLastWhile(!loading, loading)
  const git = useGitChanges(projectId, useLastWhile(revision, loading), enabled && hasLoaded)

  // The changes view lasts until the next request to open a file, also when an undo makes the panel anew.
  const [changesChosen, setChangesChosen] = useKeptState<{ atRequest: number | undefined } | undefined>(
    `code-changes:${projectId}`,
    undefined,
  )
  const wantsChanges = changesChosen !== undefined && changesChosen.atRequest === props.openFileRequestId
  const changes = wantsChanges && git.data?.available ? git.data : undefined
  const [chosenChange, setChosenChange] = useKeptState<string | undefined>(
    `code-change:${projectId}`,
    undefined,
  )
  const change = changes?.changes.find(({ path }) => path === chosenChange) ?? changes?.changes[0]
  if (change && change.path !== chosenChange) setChosenChange(change.path)

  if (!list.isLoaded && list.loading) return <PanelStatusCard loading label={t('workspace.loadingCode')} />
  if (error && !selectedPath && list.files.length === 0) return <PanelStatusCard error={error} />

  const content = changes ? (
    <GitFileDiff key={change?.path} {...{ projectId, change, changes, enabled }} />
  ) : file ? (
    <FileContent
      key={file.path}
      {...{ projectId, revision, file }}
      toolbarTarget={props.toolbarTarget}
      onOpenFile={props.onOpenLink}
    />
  ) : error ? (
    <PanelStatusCard error={error} />
  ) : loading ? (
    <PanelStatusCard loading label={t('workspace.loadingFile')} />
  ) : (
    <PanelStatusCard icon={<FolderOpenIcon size="lg" />} label={t('workspace.selectFile')} />
  )
  return (
    <div ref={view} className="code-view" style={{ '--explorer-width': `${width}px` } as CSSProperties}>
      <div className="code-explorer">
        <GitViewsBar
          git={git}
          showsChanges={changes !== undefined}
          onShowFiles={() => setChangesChosen(undefined)}
          onShowChanges={() => {
            setChangesChosen({ atRequest: props.openFileRequestId })
            git.refresh()
          }}
        />
        <ErrorLine message={error} />
        <div className="code-explorer-bar">
          <SearchInput
            size="sm"
            value={filter}
            placeholder={t('workspace.filterFiles')}
            label={t('workspace.filterFilesLabel')}
            onChange={props.onFilterChange}
          />
          {!changes && (
            <RefreshButton label={t('workspace.refreshFiles')} loading={loading} onClick={props.onRefresh} />
          )}
        </div>
        <ErrorLine message={actions.error} />
        {changes ? (
          <GitChangesList
            changes={changes.changes}
            loading={git.loading}
            error={git.error}
            search={filter}
            selectedPath={change?.path}
            onSelect={setChosenChange}
          />
        ) : (
          <FileTreeView
            {...{ list, selectedPath }}
            filter={filter.trim()}
            openFileRequestId={props.openFileRequestId}
            onSelect={props.onSelect}
            onMenu={actions.busy ? undefined : actions.openMenu}
          />
        )}
      </div>
      <ExplorerResizer view={view} width={width} onChange={setWidth} />
      <div className="code-content" role="group" aria-label={changes ? change?.path : file?.path}>
        {content}
      </div>
      {actions.overlays}
    </div>
  )
}
