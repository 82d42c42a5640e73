import { useCallback, useEffect, useSyncExternalStore, type RefObject } from 'react'
import { useAgentNoticeStore } from './attention-provider.tsx'

interface ShownConversation {
  projectId: string
  conversationId: string | undefined
  /** The epoch of the project's events. */
  epoch: string | undefined
  /** The last event that the window has drawn. */
  eventId: number
  /** Whether what is shown is up to date. */
  enabled: boolean
  /** Whether the newest content is in view. */
  inView: RefObject<boolean>
}

/** Notes what the person has seen of a conversation. Call the result whenever `inView` may have changed. */
export function useMarkConversationViewed({
  projectId,
  conversationId,
  epoch,
  eventId,
  enabled,
  inView,
}: ShownConversation): () => void {
  const store = useAgentNoticeStore()
  const subscribe = useCallback((listener: () => void) => store.subscribe(listener), [store])
  const storeEpoch = useSyncExternalStore(subscribe, () => store.epoch())

  const check = useCallback(() => {
    const isSeen = inView.current && document.visibilityState === 'visible' && document.hasFocus()
    if (enabled && conversationId && isSeen) store.viewed({ projectId, conversationId }, epoch, eventId)
  }, [store, projectId, conversationId, epoch, eventId, enabled, inView])

  // A call before the store's first answer was ignored, so its epoch counts too.
  useEffect(check, [check, storeEpoch])
  useEffect(() => {
    if (!enabled || !conversationId) return
    window.addEventListener('focus', check)
    document.addEventListener('visibilitychange', check)
    return () => {
      window.removeEventListener('focus', check)
      document.removeEventListener('visibilitychange', check)
    }
  }, [check, enabled, conversationId])
  return check
}
