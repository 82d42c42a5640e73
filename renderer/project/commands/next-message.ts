import '../composer/texts.ts'
import { composerDrafts, type ComposerDraftSession } from '../../composer/drafts/composer-drafts.ts'
import type { ProjectWindow } from '../window/project-window.ts'

// What panels put into the next message. Each shows the chat, where the person goes on.

export function askAgent(window: ProjectWindow, text: string) {
  writeMessage(window, (draft) => draft.insertPrompt(text))
}

/** Quotes a text. */
export function quote(window: ProjectWindow, text: string) {
  writeMessage(window, (draft) => draft.update({ reference: { text } }))
}

/** What was pressed to answer goes with the answer. Whoever uses the keyboard goes on in the composer. */
export async function thenWrite(
  { projectId, conversation }: ProjectWindow,
  answering: boolean | Promise<boolean>,
) {
  const taken = await answering
  const conversationId = conversation.conversation?.id
  if (taken && conversationId) {
    composerDrafts.get({ projectId, conversationId }).update({ focusRequestId: crypto.randomUUID() })
  }
  return taken
}

function writeMessage(window: ProjectWindow, write: (draft: ComposerDraftSession) => void) {
  window.host.showPanel('chat')
  const writeNow = () => {
    const conversationId = window.conversation.conversation?.id
    if (conversationId) write(composerDrafts.get({ projectId: window.projectId, conversationId }))
    return conversationId !== undefined
  }
  if (writeNow()) return
  const stop = window.store.subscribe(() => {
    if (writeNow()) stop()
  })
}
