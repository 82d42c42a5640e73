/*
 * Runs one export or removal over a set of projects and draws the controls that start it. The hook
 * takes the projects in turn, publishes its progress as state, and sums up with toasts once the
 * last one has settled. The toolbar holds no state of its own: it gets the progress and the
 * selection as props and reports clicks through callbacks. The dialog turns the chosen projects
 * into a warning about their files before a removal is confirmed. Whoever uses these pieces passes
 * the hook's progress to the toolbar and calls the hook after the dialog's confirmation.
 */
import { useState } from 'react'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { desktopBridge } from '../../client/desktop-bridge.ts'
import { savesToDownloads } from '../../client/downloads.ts'
import { canRemoveProjectOnDesktop, deleteProject } from '../../client/requests/projects.ts'
import { t } from '../../i18n/translate.ts'
import { CloseIcon, DownloadIcon, TrashIcon } from '../../ui/icons/icon-set.tsx'
import { Button, IconButton } from '../../ui/kit/button.tsx'
import { Spinner } from '../../ui/kit/waiting.tsx'
import { useToast } from '../../ui/overlays/toast.tsx'
import { useProjectExport } from '../../widgets/project-list/project-menu.tsx'
import { ConfirmRemoval, staysOnline } from '../../widgets/project-list/remove-project-dialog.tsx'
import './projects-page.css'
import './texts.ts'

/**
 * Exists while a batch runs and is undefined otherwise, so its presence doubles as the busy flag.
 * `done` counts the projects already handled, whether they worked or not.
 */
interface Progress {
  kind: 'export' | 'remove'
  done: number
  total: number
}

/** Exports or removes several projects, one after the other. */
export function useBulkActions(reload: () => void) {
  // The hook has no check of its own against a second batch. Callers rely on `progress` being set
  // to keep the buttons disabled until the first one ends.
  const toast = useToast()
  const exportProjectZip = useProjectExport()
  const [progress, setProgress] = useState<Progress>()

  /** Returns how many succeeded, and which failed. */
  const run = async (
    kind: Progress['kind'],
    projects: readonly ProjectRecord[],
    act: (project: ProjectRecord) => Promise<boolean>,
  ) => {
    // Two outcomes are tracked and a third is left out: a project whose `act` resolves to false is
    // counted neither as worked nor as failed, so it appears in no toast.
    const failed: ProjectRecord[] = []
    let worked = 0
    for (const [done, project] of projects.entries()) {
      // `done` is the index of the project about to start, so a batch of 3 shows 0, 1 and 2 of 3
      // and is cleared before it would show 3.
      setProgress({ kind, done, total: projects.length })
      // The rejection handler keeps one failing project from ending the loop. Awaiting each
      // project here is what makes them run one at a time.
      await act(project).then(
        (finished) => {
          if (finished) worked += 1
        },
        () => failed.push(project),
      )
    }
    setProgress(undefined)
    // These are text keys without a plural ending. The success texts exist as `_one` and `_other`
    // and depend on `count`; the failure texts take a list of names instead.
    const [success, failure] =
      kind === 'export'
        ? [
            savesToDownloads() ? 'projects.exportedToDownloads' : 'projects.exportedMany',
            'projects.exportFailed',
          ]
        : ['projects.removedMany', 'projects.removeFailed']
    // Success and failure are reported separately. If 3 projects are removed and 1 fails, one
    // toast counts 2 and another names the third.
    if (worked > 0) toast({ title: t(success, { count: worked }), tone: 'success' })
    if (failed.length > 0) {
      toast({ title: t(failure, { names: failed.map(({ name }) => name).join(', ') }), tone: 'danger' })
    }
    return failed
  }
  return {
    progress,
    exportAll: (projects: readonly ProjectRecord[]) => run('export', projects, exportProjectZip),
    removeAll: async (projects: readonly ProjectRecord[]) => {
      // Leftover files do not make a removal fail: `deleteProject` then resolves to a text, which
      // is shown as a warning at once, and the project still counts as removed. A rejection is
      // what puts it in `failed`.
      const failed = await run('remove', projects, async ({ id }) => {
        const filesLeft = await deleteProject(id)
        if (filesLeft) toast({ title: filesLeft, tone: 'warning' })
        return true
      })
      // Runs after partial failures too, because the projects that did go must leave the list.
      reload()
      return failed
    },
  }
}

interface SelectionBarProps {
  selected: readonly ProjectRecord[]
  visible: readonly ProjectRecord[]
  progress: Progress | undefined
  onSelectAll: () => void
  onExport: () => void
  onRemove: () => void
  onClear: () => void
}

export function SelectionBar({
  selected,
  visible,
  progress,
  onSelectAll,
  onExport,
  onRemove,
  onClear,
}: SelectionBarProps) {
  // Locks each button during a batch, including the one that clears the selection, so the projects
  // being worked on stay the ones shown as selected.
  const busy = progress !== undefined
  return (
    <div role="toolbar" className="projects-selection" aria-label={t('projects.selectionActions')}>
      <span aria-live="polite">
        {progress
          ? t(progress.kind === 'export' ? 'projects.exportingProgress' : 'projects.removingProgress', {
              done: progress.done,
              total: progress.total,
            })
          : t('projects.selectedCount', { count: selected.length })}
      </span>
      {selected.length < visible.length && (
        <Button size="sm" variant="ghost" disabled={busy} onClick={onSelectAll}>
          {t('projects.selectAll', { count: visible.length })}
        </Button>
      )}
      <Button
        size="sm"
        disabled={busy}
        icon={progress?.kind === 'export' ? <Spinner size="sm" /> : <DownloadIcon size="sm" />}
        onClick={onExport}
      >
        {t('projects.exportSelected')}
      </Button>
      <Button
        size="sm"
        className="is-removal"
        disabled={busy}
        icon={progress?.kind === 'remove' ? <Spinner size="sm" /> : <TrashIcon size="sm" />}
        onClick={onRemove}
      >
        {t('projects.removeSelected')}
      </Button>
      <IconButton size="sm" label={t('projects.clearSelection')} disabled={busy} onClick={onClear}>
        <CloseIcon />
      </IconButton>
    </div>
  )
}

interface BulkRemoveDialogProps {
  projects: readonly ProjectRecord[]
  onClose: () => void
  onConfirm: () => void
}

export function BulkRemoveDialog({ projects, onClose, onConfirm }: BulkRemoveDialogProps) {
  return <ConfirmRemoval {...bulkRemoveSummary(projects)} onClose={onClose} onConfirm={onConfirm} />
}

/** What becomes of the files of all these projects. */
function bulkRemoveSummary(projects: readonly ProjectRecord[]) {
  // Splits the projects by what happens to their folders: external ones stay, the rest are
  // removed. With 5 projects of which 2 are external, `kept` is 2 and `managed` is 3, and the
  // description has a sentence for each group. A group of 0 yields false, which the filter drops
  // before joining.
  const kept = projects.filter(({ workspaceLocation }) => workspaceLocation === 'external').length
  const managed = projects.length - kept
  const bin = canRemoveProjectOnDesktop()
  // Without removal on the desktop, the text says that files are gone for good. With it, Windows
  // gets the Recycle Bin wording and other platforms the Trash wording. `deletes` below follows
  // the same split, but is true only when there are managed files to lose.
  const way = !bin
    ? 'projects.removeManyDeletes'
    : desktopBridge()?.platform === 'win32'
      ? 'projects.removeManyToRecycleBin'
      : 'projects.removeManyToTrash'
  return {
    title: t('projects.removeManyTitle', { count: projects.length }),
    description: [
      managed > 0 && t(way, { count: managed }),
      kept > 0 && t('projects.removeManyKeepsFolders', { count: kept }),
      t('projects.removeManyHistory'),
      projects.some(staysOnline) && t('projects.removeManyStayOnline'),
    ]
      .filter(Boolean)
      .join(' '),
    deletes: managed > 0 && !bin,
  }
}
