import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { ServiceUnavailableError } from '../../client/api-error.ts'
import { postTurn } from '../../client/requests/conversations.ts'
import type { InitialPrompt } from '../../navigation/initial-prompts.ts'
import { notifyPromptSent } from '../../shell/notifications/desktop-notifications.ts'
import { composerDrafts } from '../../widgets/composer/drafts/composer-drafts.ts'
import { keepInterruptedPrompt, keepRefusedPrompt } from '../../widgets/composer/drafts/unsent-prompt.ts'
import type { StartedConversation } from './project-creation.ts'

/**
 * Sends the message that a project was made with, whichever page is shown meanwhile. What can't be sent goes into the
 * project's composer, also when the page is left before the answer.
 */
export function sendFirstMessage(project: ProjectRecord, started: StartedConversation): InitialPrompt {
  const { conversationId, ...message } = started
  const place = { projectId: project.id, conversationId }
  composerDrafts.get(place).update({
    planning: started.mode === 'planning',
    focusRequestId: crypto.randomUUID(), // as after each message, since its composer has gone with its page
  })
  const initial = { ...started, ...place }
  const sentAt = Date.now()
  let isLeft = false
  const keep = () => {
    if (!isLeft) keepInterruptedPrompt(initial, sentAt)
    isLeft = true
  }
  const send = async () => {
    window.addEventListener('pagehide', keep)
    try {
      await postTurn(project.id, conversationId, message)
    } catch (error) {
      if (error instanceof ServiceUnavailableError) keep()
      else keepRefusedPrompt(initial)
      throw error
    } finally {
      window.removeEventListener('pagehide', keep)
    }
  }
  notifyPromptSent()
  const answer = send()
  answer.catch(() => {}) // the project's window tells, if it is still shown
  return { ...started, ...place, answer }
}
