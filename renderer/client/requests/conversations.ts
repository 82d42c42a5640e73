import type { AccountRuntimeId } from '#shared/agent/agent-runtimes.ts'
import type {
  BranchPoint,
  NewConversation,
  NewScheduledMessage,
  QuestionnaireAnswers,
  TurnRevision,
} from '#shared/agent/api.ts'
import type { ApprovalDecision } from '#shared/agent/requests.ts'
import type { TurnRequest } from '#shared/agent/turn-request.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import { inOwnLanguage } from '../../i18n/bundled-descriptions.ts'
import { currentLanguage } from '../../i18n/language.ts'
import { request, requestBytes } from '../request.ts'
import { toModelRef } from './models.ts'

export function listConversations(projectId: string) {
  return request('GET /projects/:projectId/conversations', { params: { projectId } })
}

export function createConversation(
  projectId: string,
  { id, model }: Pick<NewConversation, 'id' | 'model'> = {},
) {
  const body = { id, model: model && toModelRef(model) }
  return request('POST /projects/:projectId/conversations', { params: { projectId }, body })
}

export function listArchivedConversations(projectId: string) {
  return request('GET /projects/:projectId/conversations/archived', { params: { projectId } })
}

export function deleteArchivedConversation(projectId: string, conversationId: string) {
  return request('DELETE /projects/:projectId/conversations/archived/:conversationId', {
    params: { projectId, conversationId },
  })
}

/** With `reset`, for a window that lost events and reads everything again. */
export function getConversation(projectId: string, conversationId: string, reset = false) {
  return request('GET /projects/:projectId/conversations/:conversationId', {
    params: { projectId, conversationId },
    query: { reset: reset ? '1' : undefined },
  })
}

export function getTurnItems(projectId: string, conversationId: string, turnId: string) {
  return request('GET /projects/:projectId/conversations/:conversationId/turns/:turnId/items', {
    params: { projectId, conversationId, turnId },
  })
}

export function updateConversation(projectId: string, conversationId: string, title: string) {
  return request('PATCH /projects/:projectId/conversations/:conversationId', {
    params: { projectId, conversationId },
    body: { title },
  })
}

export function branchConversation(projectId: string, conversationId: string, body: BranchPoint) {
  return request('POST /projects/:projectId/conversations/:conversationId/branch', {
    params: { projectId, conversationId },
    body,
  })
}

export function archiveConversation(projectId: string, conversationId: string) {
  return request('POST /projects/:projectId/conversations/:conversationId/archive', {
    params: { projectId, conversationId },
  })
}

export function unarchiveConversation(projectId: string, conversationId: string) {
  return request('POST /projects/:projectId/conversations/:conversationId/unarchive', {
    params: { projectId, conversationId },
  })
}

export function setConversationModel(projectId: string, conversationId: string, model: ModelRef) {
  return request('PUT /projects/:projectId/conversations/:conversationId/model', {
    params: { projectId, conversationId },
    body: toModelRef(model),
  })
}

export function setConversationFastMode(projectId: string, conversationId: string, enabled: boolean) {
  return request('PUT /projects/:projectId/conversations/:conversationId/fast-mode', {
    params: { projectId, conversationId },
    body: { enabled },
  })
}

/** Returns the level now in force. An outside agent's levels are its own. */
export async function setConversationReasoning(projectId: string, conversationId: string, level: string) {
  const chosen = await request('PUT /projects/:projectId/conversations/:conversationId/reasoning', {
    params: { projectId, conversationId },
    body: { level },
  })
  return chosen.level
}

export function setConversationAccountProfile(
  projectId: string,
  conversationId: string,
  runtime: AccountRuntimeId,
  profileId: string,
) {
  return request('PUT /projects/:projectId/conversations/:conversationId/account-profile', {
    params: { projectId, conversationId },
    body: { runtime, profileId },
  })
}

export function getConversationInstructions(projectId: string, conversationId: string) {
  return request('GET /projects/:projectId/conversations/:conversationId/instructions', {
    params: { projectId, conversationId },
  })
}

/** The plugins and skills that a message may name. */
export async function getConversationCapabilities(projectId: string, conversationId: string) {
  const capabilities = await request('GET /projects/:projectId/conversations/:conversationId/capabilities', {
    params: { projectId, conversationId },
    query: { locale: currentLanguage },
  })
  return { ...capabilities, skills: capabilities.skills.map(inOwnLanguage) }
}

/** How full the context is. A passive read loads no agent session. */
export async function getContextUsage(projectId: string, conversationId: string, passive = false) {
  const { contextUsage } = await request(
    'GET /projects/:projectId/conversations/:conversationId/context-usage',
    { params: { projectId, conversationId }, query: { passive: passive ? '1' : undefined } },
  )
  return contextUsage
}

export function compactConversation(projectId: string, conversationId: string, instructions = '') {
  return request('POST /projects/:projectId/conversations/:conversationId/compact', {
    params: { projectId, conversationId },
    body: { instructions: instructions.trim() || undefined },
  })
}

type NewTurn = { [Field in keyof TurnRequest]: Readonly<TurnRequest[Field]> }

/** Sends a prompt. The service starts the turn, or queues it while the agent works. */
export function postTurn(projectId: string, conversationId: string, turn: NewTurn) {
  const body = {
    prompt: turn.prompt,
    mode: turn.mode === 'planning' ? turn.mode : undefined,
    mentions: unlessEmpty(turn.mentions),
    references: unlessEmpty(turn.references),
    images: unlessEmpty(turn.images),
    attachments: unlessEmpty(turn.attachments?.map(({ id, batchId }) => ({ id, batchId }))),
    contexts: unlessEmpty(turn.contexts),
  }
  return request('POST /projects/:projectId/conversations/:conversationId/turns', {
    params: { projectId, conversationId },
    query: { locale: currentLanguage },
    body,
  })
}

/** Edits the message of the last turn and runs it again. */
export function reviseLastTurn(projectId: string, conversationId: string, revision: TurnRevision) {
  return request('POST /projects/:projectId/conversations/:conversationId/revise-last', {
    params: { projectId, conversationId },
    body: revision,
  })
}

export function cancelTurn(projectId: string, conversationId: string, turnId: string) {
  return request('POST /projects/:projectId/conversations/:conversationId/turns/:turnId/cancel', {
    params: { projectId, conversationId, turnId },
  })
}

export function removeQueuedPrompt(projectId: string, conversationId: string, turnId: string) {
  return request('DELETE /projects/:projectId/conversations/:conversationId/queue/:turnId', {
    params: { projectId, conversationId, turnId },
  })
}

/** Gives a waiting message to the running turn, at the agent's next step. */
export function steerQueuedPrompt(projectId: string, conversationId: string, turnId: string) {
  return request('POST /projects/:projectId/conversations/:conversationId/queue/:turnId/steer', {
    params: { projectId, conversationId, turnId },
  })
}

export function scheduleMessage(projectId: string, conversationId: string, message: NewScheduledMessage) {
  return request('POST /projects/:projectId/conversations/:conversationId/scheduled-messages', {
    params: { projectId, conversationId },
    body: message,
  })
}

export function cancelScheduledMessage(projectId: string, conversationId: string, messageId: string) {
  return request('DELETE /projects/:projectId/conversations/:conversationId/scheduled-messages/:messageId', {
    params: { projectId, conversationId, messageId },
  })
}

/** Cancels the automatic continuation after the account's usage limit resets. */
export function skipLimitResume(projectId: string, conversationId: string) {
  return request('POST /projects/:projectId/conversations/:conversationId/limit-resume/skip', {
    params: { projectId, conversationId },
  })
}

export function answerApproval(
  projectId: string,
  conversationId: string,
  requestId: string,
  decision: ApprovalDecision,
) {
  return request('POST /projects/:projectId/conversations/:conversationId/approvals/:requestId', {
    params: { projectId, conversationId, requestId },
    body: { decision },
  })
}

export function answerQuestionnaire(projectId: string, conversationId: string, answer: QuestionnaireAnswers) {
  return request('POST /projects/:projectId/conversations/:conversationId/questionnaire', {
    params: { projectId, conversationId },
    body: answer,
  })
}

/** Stops the countdown to a question's automatic answer. */
export function holdQuestionnaire(projectId: string, conversationId: string, requestId: string) {
  return request('POST /projects/:projectId/conversations/:conversationId/questionnaire/:requestId/hold', {
    params: { projectId, conversationId, requestId },
  })
}

export function cancelNativeTask(projectId: string, conversationId: string, taskId: string) {
  return request('POST /projects/:projectId/conversations/:conversationId/native-tasks/:taskId/cancel', {
    params: { projectId, conversationId, taskId },
  })
}

/** Files of one batch go with the message that names the batch. */
export function uploadAttachment(projectId: string, batchId: string, file: File, relativePath?: string) {
  return request('POST /projects/:projectId/attachments', {
    params: { projectId },
    query: { batchId, name: file.name, relativePath },
    body: file,
    headers: { 'content-type': 'application/vnd.brivalto.attachment' },
  })
}

const IMAGE_REFERENCE = /^\/projects\/([^/]+)\/conversation-images\/([0-9a-f]{64}\.(?:png|jpg|webp|gif))$/

/** An image of a message. The reference comes from the conversation's file, so any other path is refused. */
export async function getConversationImage(reference: string, signal?: AbortSignal) {
  const [, projectId, imageId] = IMAGE_REFERENCE.exec(reference) ?? []
  if (!projectId || !imageId) throw new Error('Invalid conversation image reference')
  return requestBytes('GET /projects/:projectId/conversation-images/:imageId', {
    params: { projectId, imageId },
    signal,
  })
}

function unlessEmpty<Item>(list: readonly Item[] | undefined) {
  return list?.length ? [...list] : undefined
}
