/*
 * Awaits the `answer` to a project's first message, with `sendingInitialPrompt` set until it
 * settles. Success rereads the conversation's settings; failure sets the composer's status.
 */
import { errorText } from '../../client/api-error.ts'
import { t } from '../../i18n/translate.ts'
import type { InitialPrompt } from '../../navigation/initial-prompts.ts'
import { type ProjectWindow } from '../window/project-window.ts'
import { refreshSettings, showNeededPanel } from './send-turn.ts'
import '../texts.ts'

/** Shows how the message fares that the project was made with. One that was refused is in the composer by then. */
export async function followInitialPrompt(projectWindow: ProjectWindow, initial: InitialPrompt) {
  const { attachments, conversationId, answer } = initial
  projectWindow.set({ sendingInitialPrompt: true })
  try {
    await answer
    void refreshSettings(projectWindow, conversationId)
    if (attachments.length > 0) projectWindow.raiseWorkspaceRevision()
  } catch (error) {
    // When `showNeededPanel` has dealt with the error, the status line gives the reason. Otherwise
    // the line stays general and the error goes to `report`.
    const handled = showNeededPanel(projectWindow, error)
    projectWindow.set({
      composerStatus: handled
        ? t('projectShell.promptReturnedBecause', { reason: errorText(error) })
        : t('projectShell.promptReturned'),
    })
    if (!handled) projectWindow.report(error)
  } finally {
    projectWindow.set({ sendingInitialPrompt: false })
  }
}
