import { useVirtualizer } from '@tanstack/react-virtual'
import { useMemo, useState } from 'react'
import type { FileSide } from '#shared/history/api.ts'
import type { WorkspaceGitChange, WorkspaceGitFile } from '#shared/projects/workspace-git.ts'
import { getGitChanges, getGitFileDiff } from '../../../client/requests/project-files.ts'
import { useRead } from '../../../client/use-read.ts'
import { t } from '../../../i18n/translate.ts'
import { searchText } from '../../../ui/behavior/search-text.ts'
import { useLastWhile } from '../../../ui/behavior/use-last-while.ts'
import { CheckCircleIcon } from '../../../ui/icons/icon-set.tsx'
import { Button } from '../../../ui/kit/button.tsx'
import { classes } from '../../../ui/kit/classes.ts'
import { Badge } from '../../../ui/kit/marks.tsx'
import { FileDiffView } from '../../changes/file-diff-view.tsx'
import { LineChangeCounts } from '../../changes/line-change-counts.tsx'
import '../../changes/texts.ts'
import { PanelStatusCard } from '../panel-status-card.tsx'
import { RefreshButton } from '../refresh-button.tsx'
import { ErrorLine } from './error-line.tsx'
import { FilePath } from './file-content.tsx'
import './texts.ts'

const ROW_HEIGHT = 24
const MAX_DIFF_LINES = 500
const KIND_MARKS = { added: 'A', removed: 'D', modified: 'M' }

/** What changed since the last commit. The last answer stays while a newer one loads or fails. */
export function useGitChanges(projectId: string, revision: number, enabled: boolean) {
  const [reloads, setReloads] = useState(0)
  const { data, loading, error } = useRead(
    ['git-changes', projectId, revision, reloads],
    // Git can take minutes, and a few requests that wait for it would use up the browser's connections to the service.
    async (signal) => {
      const changes = await getGitChanges(projectId, signal)
      // A file can change while its counts stay the same, so the diff is keyed by the time of the answer.
      return { ...changes, readAt: performance.now() }
    },
    { enabled },
  )
  return { data: useLastWhile(data, !data), loading, error, refresh: () => setReloads(reloads + 1) }
}

type Git = ReturnType<typeof useGitChanges>

interface GitViewsBarProps {
  git: Git
  showsChanges: boolean
  onShowFiles: () => void
  onShowChanges: () => void
}

/** Absent for a project that is no repository. */
export function GitViewsBar({ git, showsChanges, onShowFiles, onShowChanges }: GitViewsBarProps) {
  const { data, error, loading, refresh } = git
  if (!data?.available && !error) return null
  return (
    <div className="code-explorer-bar">
      {data?.available ? (
        <nav className="git-views" aria-label={t('workspace.gitViews')}>
          <Button size="sm" variant="ghost" aria-pressed={!showsChanges} onClick={onShowFiles}>
            {t('workspace.gitFiles')}
          </Button>
          <Button size="sm" variant="ghost" aria-pressed={showsChanges} onClick={onShowChanges}>
            {t('workspace.gitChanges')} <Badge>{data.changes.length}</Badge>
          </Button>
        </nav>
      ) : (
        <p className="code-note is-error" role="alert" title={error}>
          {t('workspace.gitFailed')}
        </p>
      )}
      <RefreshButton label={t('workspace.gitRefresh')} loading={loading} onClick={refresh} />
    </div>
  )
}

interface GitChangesListProps extends Pick<Git, 'loading' | 'error'> {
  changes: WorkspaceGitChange[]
  search: string
  selectedPath: string | undefined
  onSelect: (path: string) => void
}

export function GitChangesList({
  changes,
  loading,
  error,
  search,
  selectedPath,
  onSelect,
}: GitChangesListProps) {
  const [scroller, setScroller] = useState<HTMLElement | null>(null)
  const matching = useMemo(() => {
    const wanted = searchText(search)
    return changes.filter(({ path }) => searchText(path).includes(wanted))
  }, [changes, search])
  // oxlint-disable-next-line react/incompatible-library -- none of its functions is passed on
  const rows = useVirtualizer({
    count: matching.length,
    getScrollElement: () => scroller,
    estimateSize: () => ROW_HEIGHT,
    overscan: 6,
  })
  if (error) return <ErrorLine message={error} />
  if (matching.length === 0)
    return (
      <p className="code-note">{t(changes.length > 0 ? 'workspace.gitNoMatch' : 'workspace.gitClean')}</p>
    )
  return (
    <div
      ref={setScroller}
      className="git-changes"
      role="group"
      aria-label={t('workspace.gitChanges')}
      aria-busy={loading}
    >
      <div style={{ height: rows.getTotalSize() }}>
        {rows.getVirtualItems().map(({ index, start }) => {
          const { path, kind, conflicted, untracked, lines } = matching[index]!
          return (
            <button
              key={path}
              type="button"
              className={classes('code-row', path === selectedPath && 'is-selected')}
              style={{ top: start, height: ROW_HEIGHT }}
              title={path}
              aria-pressed={path === selectedPath}
              onClick={() => onSelect(path)}
            >
              <span
                className={`git-mark is-${conflicted ? 'conflicted' : kind}`}
                title={t(untracked ? 'workspace.gitUntracked' : `checkpoints.kind.${kind}`)}
              >
                {conflicted ? '!' : KIND_MARKS[kind]}
              </span>
              <span className="code-row-name">{path}</span>
              {lines ? <LineChangeCounts lines={lines} /> : <span className="code-hint">—</span>}
            </button>
          )
        })}
      </div>
    </div>
  )
}

interface GitFileDiffProps {
  projectId: string
  change: WorkspaceGitChange | undefined
  changes: NonNullable<Git['data']>
  enabled: boolean
}

/** One changed file against the last commit. Key it by its path. */
export function GitFileDiff({ projectId, change, changes, enabled }: GitFileDiffProps) {
  const { data, error } = useRead(
    ['git-file', projectId, change?.path, changes.readAt],
    () => getGitFileDiff(projectId, change!.path),
    { enabled: enabled && change !== undefined, keepPrevious: true },
  )
  if (!change) return <PanelStatusCard icon={<CheckCircleIcon size="lg" />} label={t('workspace.gitClean')} />
  return (
    <>
      <div className="code-header">
        <FilePath path={change.path} />
        {change.lines && <LineChangeCounts lines={change.lines} />}
        <span className="code-hint">
          {t(changes.head ? 'workspace.gitBase' : 'workspace.gitFirstCommit')}
        </span>
      </div>
      {error ? (
        <ErrorLine message={error} />
      ) : data ? (
        <DiffBody file={data} />
      ) : (
        <PanelStatusCard loading label={t('workspace.loadingFile')} />
      )}
    </>
  )
}

function DiffBody({ file }: { file: WorkspaceGitFile }) {
  const view = useMemo(() => ({ before: diffSide(file.before), after: diffSide(file.after) }), [file])
  if (file.unsupported) return <p className="code-note">{t('workspace.gitUnsupported')}</p>
  if (view.before?.truncated || view.after?.truncated)
    return <p className="code-note">{t('workspace.gitTooLarge')}</p>
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- it scrolls by keyboard
    <div className="git-diff" tabIndex={0}>
      <FileDiffView view={view} maxLines={MAX_DIFF_LINES} unchangedLabel={t('workspace.gitNoTextChanges')} />
    </div>
  )
}

function diffSide(side: WorkspaceGitFile['before' | 'after']): FileSide {
  return side && (side.binary ? { binary: true } : { content: '', ...side, binary: false })
}
