import type { ApprovalDecision } from '#shared/agent/requests.ts'
import {
  answerApproval,
  answerQuestionnaire,
  cancelNativeTask,
  cancelScheduledMessage,
  cancelTurn,
  compactConversation,
  holdQuestionnaire,
  removeQueuedPrompt,
  reviseLastTurn,
  scheduleMessage,
  steerQueuedPrompt,
  type QuestionnaireAnswers,
} from '../../client/requests/conversations.ts'
import { composerDrafts } from '../../composer/drafts/composer-drafts.ts'
import type { ProjectWindow } from '../window/project-window.ts'
import { isBusy, isConnected, isRevisionDisabled, runningTurn } from '../window/window-values.ts'

// What the person tells a conversation's agent besides new messages. Each is true when the service agreed;
// a refusal is shown by the composer.

export function stopTurn(window: ProjectWindow) {
  const turn = runningTurn(window.state)
  return turn ? ask(window, (project, conversation) => cancelTurn(project, conversation, turn.id)) : false
}

/** Takes a waiting message out of the queue. Editing one begins so, too. */
export function removeQueued(window: ProjectWindow, turnId: string) {
  return ask(window, (project, conversation) => removeQueuedPrompt(project, conversation, turnId))
}

export function steerQueued(window: ProjectWindow, turnId: string) {
  return ask(window, (project, conversation) => steerQueuedPrompt(project, conversation, turnId))
}

export function schedule(window: ProjectWindow, message: { prompt: string; at: number }) {
  return ask(window, (project, conversation) => scheduleMessage(project, conversation, message))
}

export function removeScheduled(window: ProjectWindow, messageId: string) {
  return ask(window, (project, conversation) => cancelScheduledMessage(project, conversation, messageId))
}

export function compact(window: ProjectWindow, instructions?: string) {
  if (isBusy(window.state) || !isConnected(window.state)) return false
  window.notice()
  return ask(window, (project, conversation) => compactConversation(project, conversation, instructions))
}

export function cancelTask(window: ProjectWindow, taskId: string) {
  return ask(window, (project, conversation) => cancelNativeTask(project, conversation, taskId))
}

export function decideApproval(window: ProjectWindow, requestId: string, decision: ApprovalDecision) {
  return ask(window, (project, conversation) => answerApproval(project, conversation, requestId, decision))
}

export function answerQuestions(window: ProjectWindow, answers: QuestionnaireAnswers) {
  return ask(window, (project, conversation) => answerQuestionnaire(project, conversation, answers))
}

export function holdQuestions(window: ProjectWindow, requestId: string) {
  return ask(window, (project, conversation) => holdQuestionnaire(project, conversation, requestId))
}

/** Sends the last message again in other words. */
export function reviseLast(window: ProjectWindow, prompt: string) {
  if (isRevisionDisabled(window.state)) return false
  window.host.followLatest()
  window.notice()
  return ask(window, (projectId, conversationId) => {
    const draft = composerDrafts.peek({ projectId, conversationId })
    return reviseLastTurn(projectId, conversationId, prompt, draft?.planning ? 'planning' : 'normal')
  })
}

async function ask(
  window: ProjectWindow,
  request: (projectId: string, conversationId: string) => Promise<unknown>,
): Promise<boolean> {
  const conversationId = window.conversation.conversation?.id
  if (!conversationId) return false
  try {
    await request(window.projectId, conversationId)
    return true
  } catch (error) {
    window.report(error)
    return false
  }
}
