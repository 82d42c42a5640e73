import { isPassingFailure } from '#shared/agent/agent-error.ts'
import { isAgentRuntimeId } from '#shared/agent/agent-runtimes.ts'
import type { QuestionnaireAnswers } from '#shared/agent/api.ts'
import type { ApprovalDecision } from '#shared/agent/requests.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import { ServiceUnavailableError } from '../../client/api-error.ts'
import {
  answerApproval,
  answerQuestionnaire,
  cancelNativeTask,
  cancelScheduledMessage,
  cancelTurn,
  compactConversation,
  holdQuestionnaire,
  postTurn,
  removeQueuedPrompt,
  reviseLastTurn,
  scheduleMessage,
  steerQueuedPrompt,
} from '../../client/requests/conversations.ts'
import { t } from '../../i18n/translate.ts'
import { composerDrafts } from '../../widgets/composer/drafts/composer-drafts.ts'
import type { ShownTurn } from '../conversation/conversation-state.ts'
import type { ProjectWindow } from '../window/project-window.ts'
import { isBusy, isConnected, isRevisionDisabled, runningTurn } from '../window/window-values.ts'
import '../timeline/texts.ts'
import { changeModel } from './model-settings.ts'

// The person's actions on a conversation besides new messages. Each resolves to true when the service accepted it; the
// composer shows a refusal.

export function stopTurn(projectWindow: ProjectWindow) {
  const turn = runningTurn(projectWindow.state)
  return turn
    ? ask(projectWindow, (project, conversation) => cancelTurn(project, conversation, turn.id))
    : false
}

/** Takes a waiting message out of the queue. Editing one begins so, too. */
export function removeQueued(projectWindow: ProjectWindow, turnId: string) {
  return ask(projectWindow, (project, conversation) => removeQueuedPrompt(project, conversation, turnId))
}

export function steerQueued(projectWindow: ProjectWindow, turnId: string) {
  return ask(projectWindow, (project, conversation) => steerQueuedPrompt(project, conversation, turnId))
}

/** `undefined` when the service's answer never came. */
export async function schedule(
  projectWindow: ProjectWindow,
  conversationId: string,
  message: { prompt: string; at: number },
): Promise<boolean | undefined> {
  try {
    await scheduleMessage(projectWindow.projectId, conversationId, message)
    return true
  } catch (error) {
    projectWindow.report(error)
    return error instanceof ServiceUnavailableError ? undefined : false
  }
}

export function removeScheduled(projectWindow: ProjectWindow, messageId: string) {
  return ask(projectWindow, (project, conversation) =>
    cancelScheduledMessage(project, conversation, messageId),
  )
}

export function compact(projectWindow: ProjectWindow, instructions?: string) {
  if (isBusy(projectWindow.state) || !isConnected(projectWindow.state)) return false
  projectWindow.notice()
  return ask(projectWindow, (project, conversation) =>
    compactConversation(project, conversation, instructions),
  )
}

export function cancelTask(projectWindow: ProjectWindow, taskId: string) {
  return ask(projectWindow, (project, conversation) => cancelNativeTask(project, conversation, taskId))
}

export function decideApproval(projectWindow: ProjectWindow, requestId: string, decision: ApprovalDecision) {
  return ask(projectWindow, (project, conversation) =>
    answerApproval(project, conversation, requestId, decision),
  )
}

export function answerQuestions(projectWindow: ProjectWindow, answers: QuestionnaireAnswers) {
  return ask(projectWindow, (project, conversation) => answerQuestionnaire(project, conversation, answers))
}

export function holdQuestions(projectWindow: ProjectWindow, requestId: string) {
  return ask(projectWindow, (project, conversation) => holdQuestionnaire(project, conversation, requestId))
}

/** Edits the message of the last turn and runs it again. */
export function reviseLast(projectWindow: ProjectWindow, turnId: string, prompt: string) {
  return runAgain(projectWindow, (projectId, conversationId, mode) =>
    reviseLastTurn(projectId, conversationId, { turnId, prompt, mode }),
  )
}

/** Tries a failed turn again. What it has done stays, since some of it was paid for: the agent goes on from there. */
export function retryTurn(projectWindow: ProjectWindow, turn: ShownTurn) {
  if (!hasWorked(turn) && !isKeptByAgent(turn)) return reviseLast(projectWindow, turn.id, messageText(turn))
  return runAgain(projectWindow, (projectId, conversationId, mode) =>
    postTurn(projectId, conversationId, { prompt: t('timeline.goOn'), mode }),
  )
}

export async function retryWithModel(projectWindow: ProjectWindow, turn: ShownTurn, model: ModelRef) {
  return (await changeModel(projectWindow, model)) && retryTurn(projectWindow, turn)
}

export function canRetry(turn: ShownTurn): boolean {
  return hasWorked(turn) || messageText(turn).trim() !== ''
}

function hasWorked({ items }: ShownTurn) {
  return items.some(({ type }) => ['dynamicToolCall', 'mcpToolCall', 'userInputRequest'].includes(type))
}

/** An outside agent has the message in a context of its own, which a revision would make it forget. */
function isKeptByAgent({ items }: ShownTurn) {
  const error = items.findLast((item) => item.type === 'agentMessage')?.error
  return error !== undefined && isAgentRuntimeId(error.diagnostics?.provider) && isPassingFailure(error)
}

function messageText({ items }: ShownTurn) {
  return items.find((item) => item.type === 'userMessage')?.text ?? ''
}

function runAgain(
  projectWindow: ProjectWindow,
  request: (projectId: string, conversationId: string, mode?: 'planning') => Promise<unknown>,
) {
  if (isRevisionDisabled(projectWindow.state)) return false
  projectWindow.host.followLatest()
  projectWindow.notice()
  return ask(projectWindow, (projectId, conversationId) => {
    const draft = composerDrafts.peek({ projectId, conversationId })
    return request(projectId, conversationId, draft?.planning ? 'planning' : undefined)
  })
}

async function ask(
  projectWindow: ProjectWindow,
  request: (projectId: string, conversationId: string) => Promise<unknown>,
): Promise<boolean> {
  const conversationId = projectWindow.conversation.conversation?.id
  if (!conversationId) return false
  try {
    await request(projectWindow.projectId, conversationId)
    return true
  } catch (error) {
    projectWindow.report(error)
    return false
  }
}
