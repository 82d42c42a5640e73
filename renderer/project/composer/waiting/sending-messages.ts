import { useCallback, useEffect, useSyncExternalStore, type RefObject } from 'react'
import type { ComposerDraft, SendingMessage } from '../../../widgets/composer/drafts/composer-draft.ts'
import {
  composerDrafts,
  type ComposerDraftSession,
} from '../../../widgets/composer/drafts/composer-drafts.ts'
import type { PromptEditorHandle } from '../../../widgets/composer/editor/prompt-editor.tsx'
import type { ConversationState } from '../../conversation/conversation-state.ts'
import { useProjectWindow, useWindowState, useWindowStates } from '../../window/use-project-window.ts'
import { isConnected } from '../../window/window-values.ts'
import { skillRequestLabel } from '../skill-request.ts'

/** How long the service may still be busy with a request that was cut off. */
const ARRIVAL_TIME = 3000

const COMPOSING_CHECK = 100

const NONE: readonly SendingMessage[] = []

/** The open conversation's messages that are on their way, until the conversation shows them itself. */
export function useSendingMessages(): SendingMessage[] {
  const { projectId } = useProjectWindow()
  const conversationId = useWindowState(({ conversation }) => conversation.conversation?.id) ?? ''
  const watch = useCallback(
    (listener: () => void) => composerDrafts.watch({ projectId, conversationId }, listener),
    [projectId, conversationId],
  )
  const sending = useSyncExternalStore(
    watch,
    () => composerDrafts.peek({ projectId, conversationId })?.sending ?? NONE,
  )
  return useWindowStates(({ conversation }) =>
    sending.filter((message) => !hasArrived(conversation, message)),
  )
}

/** Waits for the messages whose requests a reload or a restart cut off. Those that don't arrive go back into the box. */
export function useInterruptedMessages(
  session: ComposerDraftSession,
  input: PromptInput,
  { sending }: ComposerDraft,
) {
  const { store } = useProjectWindow()
  const connected = useWindowState(isConnected)
  const isWaiting = connected && sending.some((message) => message.interrupted)
  useEffect(() => {
    if (!isWaiting) return
    const interrupted = () => session.getSnapshot().sending.filter((message) => message.interrupted)
    const settle = () => {
      for (const message of interrupted())
        if (hasArrived(store.getState().conversation, message)) session.sent(message)
    }
    settle()
    const stop = store.subscribe(settle)
    const timer = setTimeout(() => void putBack(session, input, interrupted), ARRIVAL_TIME)
    return () => {
      stop()
      clearTimeout(timer)
    }
  }, [store, session, input, isWaiting])
}

type PromptInput = RefObject<PromptEditorHandle | null>

/** Puts messages back into the box, as soon as no input method is at work there. */
export async function putBack(
  session: ComposerDraftSession,
  input: PromptInput,
  messages: () => readonly SendingMessage[],
) {
  while (input.current?.isComposing()) await new Promise((resolve) => setTimeout(resolve, COMPOSING_CHECK))
  session.takeBack(messages())
}

export function sendingText({ prompt, attachments, skillRequest }: SendingMessage): string {
  const files = attachments.map(({ relativePath }) => relativePath).join(' · ')
  return prompt.trim() || files || (skillRequest ? skillRequestLabel(skillRequest) : '')
}

function hasArrived(
  { turns, pendingPrompts, scheduledMessages }: ConversationState,
  { text, sentAt }: SendingMessage,
) {
  const isShown = turns.some(({ items }) =>
    items.some(
      (item) => item.type === 'userMessage' && item.text === text && (item.timestamp ?? 0) >= sentAt,
    ),
  )
  return isShown || [...pendingPrompts, ...scheduledMessages].some(({ prompt }) => prompt === text)
}
