import { errorText } from '../../client/api-error.ts'
import { postTurn } from '../../client/requests/conversations.ts'
import { t } from '../../i18n/translate.ts'
import type { InitialPrompt } from '../../navigation/initial-prompts.ts'
import { notifyPromptSent } from '../../shell/notifications/desktop-notifications.ts'
import { composerDrafts } from '../../widgets/composer/drafts/composer-drafts.ts'
import { keepUnsentPrompt } from '../../widgets/composer/drafts/unsent-prompt.ts'
import { type ProjectWindow } from '../window/project-window.ts'
import { refreshSettings, showNeededPanel } from './send-turn.ts'
import '../texts.ts'

/** Sends the message that the project was made with. What can't be sent goes back into the composer. */
export async function sendInitialPrompt(projectWindow: ProjectWindow, initial: InitialPrompt) {
  const { prompt, mode, mentions, attachments, projectId, conversationId } = initial
  projectWindow.set({ sendingInitialPrompt: true })
  notifyPromptSent()
  if (mode === 'planning') composerDrafts.get({ projectId, conversationId }).update({ planning: true })
  try {
    await postTurn(projectId, conversationId, { prompt, mode, mentions, attachments })
    void refreshSettings(projectWindow, conversationId)
    if (attachments.length > 0) projectWindow.raiseWorkspaceRevision()
  } catch (error) {
    const handled = showNeededPanel(projectWindow, error)
    returnPromptToComposer(
      projectWindow,
      initial,
      handled
        ? t('projectShell.promptReturnedBecause', { reason: errorText(error) })
        : t('projectShell.promptReturned'),
    )
    if (!handled) projectWindow.report(error)
  } finally {
    projectWindow.set({ sendingInitialPrompt: false })
  }
}

export function returnPromptToComposer(projectWindow: ProjectWindow, initial: InitialPrompt, status: string) {
  keepUnsentPrompt(initial)
  projectWindow.set({ composerStatus: status })
}
