import type { InitialPrompt } from '../../boot/page-props.ts'
import { ApiError, errorText } from '../../client/api-error.ts'
import { postTurn } from '../../client/requests/conversations.ts'
import { composerDrafts } from '../../composer/drafts/composer-drafts.ts'
import { t } from '../../i18n/translate.ts'
import { notifyPromptSent } from '../../notifications/desktop-notifications.ts'
import { type ProjectWindow } from '../window/project-window.ts'
import { refreshSettings, showNeededPanel } from './send-turn.ts'

/** Sends the message that the project was made with. What can't be sent goes back into the composer. */
export async function sendInitialPrompt(window: ProjectWindow, initial: InitialPrompt) {
  const { prompt, images, mode, mentions, attachments, conversationId } = initial
  window.set({ sendingInitialPrompt: true })
  notifyPromptSent()
  if (mode === 'planning') draftOf(window, conversationId).update({ planning: true })
  try {
    await postTurn(window.projectId, conversationId, prompt, [], images, mode, mentions, attachments)
    void refreshSettings(window, conversationId)
    if (images.length > 0 || attachments.length > 0) window.raiseWorkspaceRevision()
  } catch (error) {
    if (!(error instanceof ApiError)) return window.report(error)
    const handled = showNeededPanel(window, error)
    returnPromptToComposer(
      window,
      initial,
      handled
        ? t('projectShell.promptReturnedBecause', { reason: errorText(error) })
        : t('projectShell.promptReturned'),
    )
    if (!handled) window.report(error)
  } finally {
    window.set({ sendingInitialPrompt: false })
  }
}

export function returnPromptToComposer(window: ProjectWindow, initial: InitialPrompt, status: string) {
  const { prompt, mentions, mode, attachments, conversationId } = initial
  draftOf(window, conversationId).update((draft) => ({
    prompt: draft.prompt.trim() ? `${prompt}\n${draft.prompt}` : prompt,
    mentions: [...mentions, ...draft.mentions],
    planning: draft.planning || mode === 'planning',
    uploaded: [...(draft.uploaded ?? []), ...attachments],
    focusRequestId: crypto.randomUUID(),
  }))
  window.set({ composerStatus: status })
}

function draftOf({ projectId }: ProjectWindow, conversationId: string) {
  return composerDrafts.get({ projectId, conversationId })
}
