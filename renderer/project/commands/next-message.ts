import '../composer/texts.ts'
import { composerDrafts, type ComposerDraftSession } from '../../widgets/composer/drafts/composer-drafts.ts'
import type { ProjectWindow } from '../window/project-window.ts'

// What panels put into the next message. Each shows the chat, where the person goes on.

export function askAgent(projectWindow: ProjectWindow, text: string) {
  writeMessage(projectWindow, (draft) => draft.insertPrompt(text))
}

/** Quotes a text. */
export function quote(projectWindow: ProjectWindow, text: string) {
  writeMessage(projectWindow, (draft) => draft.update({ reference: { text } }))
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

function writeMessage(projectWindow: ProjectWindow, write: (draft: ComposerDraftSession) => void) {
  projectWindow.host.showPanel('chat')
  const writeNow = () => {
    const conversationId = projectWindow.conversation.conversation?.id
    if (conversationId) write(composerDrafts.get({ projectId: projectWindow.projectId, conversationId }))
    return conversationId !== undefined
  }
  if (writeNow()) return
  const stop = projectWindow.store.subscribe(() => {
    if (writeNow()) stop()
  })
}
