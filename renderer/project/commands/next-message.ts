import { t } from '../../i18n/translate.ts'
import type { DesignReference } from '../../widgets/composer/drafts/composer-draft.ts'
import { composerDrafts, type ComposerDraftSession } from '../../widgets/composer/drafts/composer-drafts.ts'
import type { ProjectWindow } from '../window/project-window.ts'
import '../composer/texts.ts'

// Lets panels add to the next message. Each function also shows the chat, to be written in.

export function requestStyleSkill(projectWindow: ProjectWindow) {
  writeMessage(projectWindow, (draft) => draft.update({ skillRequest: 'style' }))
}

export function askAgent(projectWindow: ProjectWindow, text: string) {
  writeMessage(projectWindow, (draft) => draft.insertPrompt(text))
}

/** Quotes a text. */
export function quote(projectWindow: ProjectWindow, text: string) {
  writeMessage(projectWindow, (draft) => draft.update({ reference: { text } }))
}

interface DocumentFile {
  source: string
  title: string
}

/** Attaches a design document to the next message, in place of any other. Without one the reference is dropped. */
export function referenceDocument(projectWindow: ProjectWindow, document?: DocumentFile) {
  const designReference = document && designReferenceTo(document)
  writeMessage(projectWindow, (draft) => draft.update({ designReference }))
}

export function designReferenceTo({ source, title }: DocumentFile): DesignReference {
  return {
    references: [{ type: 'workspace-file', path: source }],
    context: {
      kind: 'design-document',
      label: title || t('composer.gameDesign'),
      text: 'Reference the saved game design document for this message.',
    },
  }
}

/** Moves the focus to the composer of the open conversation, or of another that is about to open. */
export function focusComposer(
  { projectId, conversation }: ProjectWindow,
  conversationId = conversation.conversation?.id,
) {
  if (!conversationId) return
  composerDrafts.get({ projectId, conversationId }).update({ focusRequestId: crypto.randomUUID() })
}

function writeMessage(projectWindow: ProjectWindow, write: (draft: ComposerDraftSession) => void) {
  projectWindow.host.showPanel('chat')
  const writeNow = () => {
    const conversationId = projectWindow.conversation.conversation?.id
    if (!conversationId) return false
    write(composerDrafts.get({ projectId: projectWindow.projectId, conversationId }))
    focusComposer(projectWindow)
    return true
  }
  if (writeNow()) return
  const stop = projectWindow.store.subscribe(() => {
    if (writeNow()) stop()
  })
}
