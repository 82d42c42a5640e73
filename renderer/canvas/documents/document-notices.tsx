import { t } from '../../i18n/translate.ts'
import { RetryNotice } from '../../shell/window/retry-notice.tsx'
import { Button } from '../../ui/kit/button.tsx'
import { UnsavedWorkNotice } from '../client/unsaved-work-notice.tsx'
import type { CanvasDocuments } from './use-canvas-documents.ts'
import '../texts.ts'
import './texts.ts'

/** Why documents aren't saved: a failure, a conflict, or a file that is gone. */
export function DocumentNotices({ documents }: { documents: CanvasDocuments }) {
  const { workspace, error, conflict } = documents
  // A document with an issue stays listed only while it has unsaved text.
  const stranded =
    workspace?.documents.filter(({ id }) => workspace.documentIssues.some((issue) => issue.id === id)) ?? []
  const isExplained = stranded.some(({ title }) => error === t('canvasDocs.saveBlocked', { title }))
  return (
    <>
      {error !== undefined && !conflict && !isExplained && (
        <RetryNotice
          tone="error"
          dismissible={false}
          message={t('canvas.documentsSaveFailed')}
          detail={error}
          actionLabel={t('canvas.retrySave')}
          onAction={documents.flush}
        />
      )}
      {conflict && (
        <ConflictNotice
          message={t('canvas.documentConflict', { title: conflict.local.title || t('canvasDocs.untitled') })}
          onResolve={documents.resolve}
        />
      )}
      {stranded.map(({ id, title, markdown }) => (
        <UnsavedWorkNotice
          key={id}
          message={t('canvasDocs.stranded', { title: title || t('canvasDocs.untitled') })}
          onCopy={() => navigator.clipboard.writeText(markdown)}
          onDiscard={() => documents.discard(id)}
        />
      ))}
    </>
  )
}

interface ConflictNoticeProps {
  message: string
  onResolve: (choice: 'local' | 'remote') => void
}

export function ConflictNotice({ message, onResolve }: ConflictNoticeProps) {
  return (
    <RetryNotice dismissible={false} message={message}>
      <Button size="sm" onClick={() => onResolve('remote')}>
        {t('canvas.useDisk')}
      </Button>
      <Button size="sm" onClick={() => onResolve('local')}>
        {t('canvas.keepMine')}
      </Button>
    </RetryNotice>
  )
}
