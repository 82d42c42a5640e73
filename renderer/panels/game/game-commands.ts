import { ApiError } from '../../client/api-error.ts'
import { startPreview, stopPreview } from '../../client/requests/preview.ts'
import { composerDrafts } from '../../composer/drafts/composer-drafts.ts'
import type { ProjectWindow } from '../../project/window/project-window.ts'

/** Starts the project's game anew. */
export async function restartGame(window: ProjectWindow, reinstall = false) {
  if (window.conversation.project?.preview.status === 'starting') return
  window.notice()
  try {
    await startPreview(window.projectId, reinstall)
  } catch (error) {
    // Someone else stopped it or started it again.
    if (!(error instanceof ApiError) || error.code !== 'PREVIEW_CANCELLED') window.report(error)
  }
}

export async function stopGame(window: ProjectWindow) {
  await stopPreview(window.projectId).catch((error) => window.report(error))
}

/** Puts a text into the open conversation's composer, for the person to send. */
export function askAgent(window: ProjectWindow, text: string) {
  const { projectId, conversation } = window
  const conversationId = conversation.conversation?.id
  window.host.showPanel('chat')
  if (conversationId) composerDrafts.get({ projectId, conversationId }).insertPrompt(text)
}
