import { useEffect } from 'react'
import type { CheckpointChange } from '#shared/history/api.ts'
import { t } from '../../i18n/translate.ts'
import { ChevronRightIcon, EditIcon } from '../../ui/icons/icon-set.tsx'
import { Badge } from '../../ui/kit/marks.tsx'
import type { ChangeControls } from '../commands/file-changes.ts'
import { FileDiffView } from './file-diff-view.tsx'
import { LineChangeCounts } from './line-change-counts.tsx'
import { loadInto, type FileRowState, type UpdateView } from './turn-changes-views.tsx'
import './texts.ts'

interface FileChangeRowProps {
  checkpointId: string
  change: CheckpointChange
  state?: FileRowState
  update: UpdateView
  load: ChangeControls['file']
}

export function FileChangeRow({
  checkpointId,
  change: { path, kind, lines, state: fileState },
  state = { open: false },
  update,
  load,
}: FileChangeRowProps) {
  const { open, content } = state
  const needsContent = open && !content
  useEffect(() => {
    if (!needsContent) return
    void loadInto(load(checkpointId, path), (change) =>
      update((view) => {
        const row = view.files[path] ?? { open: true }
        return { ...view, files: { ...view.files, [path]: { ...row, content: change(row.content) } } }
      }),
    )
  }, [needsContent, load, checkpointId, path, update])

  const toggle = () =>
    update((view) => ({
      ...view,
      files: {
        ...view.files,
        [path]: { open: !open, content: content?.status === 'failed' ? undefined : content },
      },
    }))
  return (
    <>
      <button type="button" className="file-change-row" aria-expanded={open} title={path} onClick={toggle}>
        <EditIcon size={13} />
        <span className="turn-changes-label">
          <bdi>{path}</bdi>
        </span>
        {lines ? (
          <LineChangeCounts lines={lines} />
        ) : (
          <span title={t(`checkpoints.kind.${kind}`)} role="img" aria-label={t('checkpoints.noLineCounts')}>
            —
          </span>
        )}
        {fileState && fileState !== 'applied' && <Badge>{t(`checkpoints.state.${fileState}`)}</Badge>}
        <ChevronRightIcon size="xs" className="turn-changes-chevron" />
      </button>
      {open &&
        (content?.status === 'ready' ? (
          <FileDiffView view={content.value} />
        ) : content?.status === 'failed' ? (
          <p className="changes-note is-error" role="alert">
            {content.message}
          </p>
        ) : (
          <p className="changes-note">{t('checkpoints.loadingFile')}</p>
        ))}
    </>
  )
}
