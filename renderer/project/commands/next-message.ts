import '../composer/texts.ts'
import { composerDrafts, type ComposerDraftSession } from '../../widgets/composer/drafts/composer-drafts.ts'
import type { ProjectWindow } from '../window/project-window.ts'

// Lets panels add to the next message. Each function also shows the chat.

export function askAgent(projectWindow: ProjectWindow, text: string) {
  writeMessage(projectWindow, (draft) => draft.insertPrompt(text))
}

/** Quotes a text. */
export function quote(projectWindow: ProjectWindow, text: string) {
  writeMessage(projectWindow, (draft) => draft.update({ reference: { text } }))
}

/** Moves the focus to the composer afterwards, since the pressed button disappears with its card. */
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
