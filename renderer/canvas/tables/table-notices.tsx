import { useSyncExternalStore } from 'react'
import { t } from '../../i18n/translate.ts'
import { RetryNotice } from '../../shell/window/retry-notice.tsx'
import { UnsavedWorkNotice } from '../client/unsaved-work-notice.tsx'
import { ConflictNotice } from '../documents/document-notices.tsx'
import { copiedTable } from './cell-text.ts'
import { isDirty, type TableConflict } from './table-session.ts'
import type { CanvasTableStore } from './table-store.ts'
import '../texts.ts'
import '../nodes/texts.ts'
import './texts.ts'

/** Why tables aren't saved: a failure, a conflict, or a file that is gone. */
export function TableNotices({ store }: { store: CanvasTableStore }) {
  useSyncExternalStore(store.subscribe, () => store.changes)
  const sessions = [...store.sessions.values()]
  const conflicts = sessions.flatMap(({ conflict }) => conflict ?? [])
  const stranded = sessions.filter((session) => session.issue && !session.conflict && isDirty(session))
  const isExplained = conflicts.length > 0 || stranded.some(({ issue }) => issue === store.error)
  return (
    <>
      {store.error !== undefined && !isExplained && (
        <RetryNotice
          tone="error"
          dismissible={false}
          message={t('canvas.tablesSaveFailed')}
          detail={store.error}
          actionLabel={t('canvas.retrySave')}
          onAction={() => store.flush()}
        />
      )}
      {conflicts.map((conflict) => (
        <TableConflictBar key={conflict.local.id} conflict={conflict} store={store} />
      ))}
      {stranded.map(({ local }) => (
        <UnsavedWorkNotice
          key={local.id}
          message={t('canvasTable.stranded', { title: local.title || t('assetCanvas.node.table') })}
          onCopy={() => navigator.clipboard.writeText(copiedTable(local))}
          onDiscard={() => store.discard(local.id)}
        />
      ))}
    </>
  )
}

function TableConflictBar({
  conflict: { local },
  store,
}: {
  conflict: TableConflict
  store: CanvasTableStore
}) {
  return (
    <ConflictNotice
      message={t('tableNode.conflict', { title: local.title || t('assetCanvas.node.table') })}
      onResolve={(choice) => store.resolve(local.id, choice)}
    />
  )
}
