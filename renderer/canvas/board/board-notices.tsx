import { useStore } from 'zustand'
import { useShallow } from 'zustand/shallow'
import { t } from '../../i18n/translate.ts'
import { RetryNotice } from '../../shell/window/retry-notice.tsx'
import { ConflictNotice } from '../documents/document-notices.tsx'
import '../texts.ts'
import type { ConflictChoice } from './state/board-persistence.ts'
import type { BoardSession } from './state/board-session.ts'
import type { WholeBoardSession } from './state/whole-board-session.ts'
import './texts.ts'

export function BoardNotices({ session }: { session: WholeBoardSession }) {
  const [conflicted, actionError, transferError] = useStore(
    session.store,
    useShallow((state) => [state.conflicted, state.actionError, state.transferError] as const),
  )
  const resolve = (choice: ConflictChoice) => {
    if (session.state.resolving) return
    session.set({ actionError: undefined, portMenu: undefined })
    session.sync.resolve(choice).catch((error) => session.report(error))
  }
  return (
    <>
      {conflicted && <ConflictNotice message={t('canvas.boardConflict')} onResolve={resolve} />}
      {!conflicted && <SaveFailedNotice session={session} />}
      <FailureNotice
        title={t('canvas.actionFailed')}
        failure={actionError}
        onDismiss={() => session.set({ actionError: undefined })}
      />
      <FailureNotice
        title={t('assetCanvas.transferFailed')}
        failure={transferError}
        onDismiss={() => session.set({ transferError: undefined })}
      />
    </>
  )
}

export function SaveFailedNotice({ session }: { session: BoardSession }) {
  const saveError = useStore(session.store, ({ saveError }) => saveError)
  if (saveError === undefined) return null
  return (
    <RetryNotice
      tone="error"
      dismissible={false}
      message={t('assetCanvas.saveFailed')}
      detail={saveError}
      actionLabel={t('canvas.retrySave')}
      onAction={() => session.flush()}
    />
  )
}

const LONGEST_INLINE_FAILURE = 160

interface FailureNoticeProps {
  title: string
  failure: string | undefined
  onDismiss: () => void
}

/** One short sentence is the whole news, so it isn't folded away. */
export function FailureNotice({ title, failure, onDismiss }: FailureNoticeProps) {
  if (failure === undefined) return null
  const isShort = failure.length <= LONGEST_INLINE_FAILURE && !failure.includes('\n')
  return (
    <RetryNotice
      tone="error"
      message={isShort ? `${title} ${failure}` : title}
      detail={isShort ? undefined : failure}
      onDismiss={onDismiss}
    />
  )
}
