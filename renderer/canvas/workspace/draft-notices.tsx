import { useEffect, useMemo } from 'react'
import { useStore } from 'zustand'
import { t } from '../../i18n/translate.ts'
import { RetryNotice } from '../../shell/window/retry-notice.tsx'
import { announceChange, discardFoundDraft, draftStatus, findDrafts } from '../client/found-drafts.ts'
import { UnsavedWorkNotice } from '../client/unsaved-work-notice.tsx'
import type { ListedBoard } from './agent-context.ts'
import { copyFoundDraft } from './copy-found-draft.ts'
import './texts.ts'

interface DraftNoticesProps {
  projectId: string
  boards: readonly ListedBoard[]
  /** A board, document or table can't be saved at the moment. */
  saveFailed: boolean
}

/** Unsaved work that no editor can restore, or that is kept nowhere but in this window. */
export function DraftNotices({ projectId, boards, saveFailed }: DraftNoticesProps) {
  const { changes, refused } = useStore(draftStatus)
  const found = useMemo(
    () =>
      findDrafts(
        projectId,
        boards.map(({ id }) => id),
      ),
    // Storage is read again whenever it is said to have changed.
    // oxlint-disable-next-line react/exhaustive-deps
    [projectId, boards, changes],
  )
  useEffect(() => {
    announceChange() // the editors before this view write their last drafts as they go
    addEventListener('storage', announceChange)
    return () => removeEventListener('storage', announceChange)
  }, [])

  return (
    <>
      {saveFailed && [...refused.values()].includes(projectId) && (
        <RetryNotice tone="error" dismissible={false} message={t('canvas.draftRefused')} />
      )}
      {found.map((draft) => (
        <UnsavedWorkNotice
          key={draft.key}
          message={t(`canvas.foundDraft.${draft.reason}`, { what: t(`canvas.draftKind.${draft.kind}`) })}
          onCopy={() => copyFoundDraft(projectId, draft)}
          onDiscard={() => discardFoundDraft(draft)}
        />
      ))}
    </>
  )
}
