import type { AccountRuntimeId } from '#shared/agent/agent-runtimes.ts'
import type { ContextUsage, ConversationSettings, ConversationView } from '#shared/agent/conversation-view.ts'
import type { ApprovalDecision } from '#shared/agent/requests.ts'
import type { ConversationAttachment, ConversationSummary } from '#shared/agent/turns.ts'
import type { AgentReasoningLevel } from '#shared/core/contracts.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import { currentLanguage } from '../../i18n/language.ts'
import { apiRequest } from '../api-request.ts'
import { getBytes, json, query, requestDirect, route } from '../route.ts'
import { workspaceWriteHeaders } from '../service-connection.ts'
import { toModelRef } from './models.ts'

export function listConversations(projectId: string): Promise<ConversationSummary[]> {
  return apiRequest(route`/projects/${projectId}/conversations`)
}

export function createConversation(
  projectId: string,
  model?: ModelRef,
  reasoningLevel?: AgentReasoningLevel,
): Promise<ConversationSummary> {
  const body = { model: model && toModelRef(model), reasoningLevel }
  return apiRequest(route`/projects/${projectId}/conversations`, json('POST', body))
}

export function listArchivedConversations(projectId: string): Promise<ConversationSummary[]> {
  return apiRequest(route`/projects/${projectId}/conversations/archived`)
}

export function deleteArchivedConversation(projectId: string, conversationId: string): Promise<void> {
  return apiRequest(route`/projects/${projectId}/conversations/archived/${conversationId}`, {
    method: 'DELETE',
  })
}

/** With `reset`, for a window that lost events and reads everything again. */
export function getConversation(
  projectId: string,
  conversationId: string,
  reset = false,
): Promise<ConversationView> {
  return apiRequest(conversation(projectId, conversationId) + query({ reset: reset && '1' }))
}

export function updateConversation(
  projectId: string,
  conversationId: string,
  title: string,
): Promise<ConversationSummary> {
  return apiRequest(conversation(projectId, conversationId), json('PATCH', { title }))
}

export function branchConversation(
  projectId: string,
  conversationId: string,
  entryId: string,
): Promise<ConversationSummary> {
  return apiRequest(`${conversation(projectId, conversationId)}/branch`, json('POST', { entryId }))
}

export function archiveConversation(projectId: string, conversationId: string): Promise<void> {
  return apiRequest(`${conversation(projectId, conversationId)}/archive`, { method: 'POST' })
}

export function unarchiveConversation(
  projectId: string,
  conversationId: string,
): Promise<ConversationSummary> {
  return apiRequest(`${conversation(projectId, conversationId)}/unarchive`, { method: 'POST' })
}

export function setConversationModel(
  projectId: string,
  conversationId: string,
  model: ModelRef,
): Promise<ConversationSettings> {
  return apiRequest(`${conversation(projectId, conversationId)}/model`, json('PUT', toModelRef(model)))
}

export function setConversationFastMode(
  projectId: string,
  conversationId: string,
  enabled: boolean,
): Promise<ConversationSettings> {
  return apiRequest(`${conversation(projectId, conversationId)}/fast-mode`, json('PUT', { enabled }))
}

/** Gives the level now in force. An outside agent's levels are its own. */
export async function setConversationReasoning(
  projectId: string,
  conversationId: string,
  level: string,
): Promise<string> {
  const path = `${conversation(projectId, conversationId)}/reasoning`
  return (await apiRequest<{ level: string }>(path, json('PUT', { level }))).level
}

export function setConversationAccountProfile(
  projectId: string,
  conversationId: string,
  runtime: AccountRuntimeId,
  profileId: string,
): Promise<ConversationSettings> {
  const path = `${conversation(projectId, conversationId)}/account-profile`
  return apiRequest(path, json('PUT', { runtime, profileId }))
}

/** What a conversation's agent is told besides the messages. */
export type ConversationInstructions =
  | {
      kind: 'brivalto'
      /** They are put together with the first message. */
      started: boolean
      sections: { name: string; text: string }[]
      tools: { name: string; description: string }[]
    }
  | { kind: 'coding-agent'; runtime: string; text: string }

export function getConversationInstructions(
  projectId: string,
  conversationId: string,
): Promise<ConversationInstructions> {
  return apiRequest(`${conversation(projectId, conversationId)}/instructions`)
}

/** The plugins and skills that a message may name. */
export function getConversationCapabilities(projectId: string, conversationId: string): Promise<unknown> {
  const path = `${conversation(projectId, conversationId)}/capabilities`
  return apiRequest(path + query({ locale: currentLanguage }))
}

/** How full the context is. A passive look loads no agent session. */
export async function getContextUsage(
  projectId: string,
  conversationId: string,
  passive = false,
): Promise<ContextUsage | undefined> {
  const path = `${conversation(projectId, conversationId)}/context-usage${query({ passive: passive && '1' })}`
  return (await apiRequest<{ contextUsage?: ContextUsage }>(path)).contextUsage
}

export function compactConversation(
  projectId: string,
  conversationId: string,
  instructions = '',
): Promise<void> {
  const body = { instructions: instructions.trim() || undefined }
  return apiRequest(`${conversation(projectId, conversationId)}/compact`, json('POST', body))
}

/** Sends a prompt. The service starts the turn, or queues it while the agent works. */
export function postTurn(
  projectId: string,
  conversationId: string,
  prompt: string,
  references: readonly unknown[] = [],
  images: readonly unknown[] = [],
  mode: 'normal' | 'planning' = 'normal',
  mentions: readonly unknown[] = [],
  attachments: readonly Pick<UploadedAttachment, 'id' | 'batchId'>[] = [],
  contexts: readonly unknown[] = [],
): Promise<{ turnId: string; queued: boolean }> {
  const body = {
    prompt,
    mode: mode === 'planning' ? mode : undefined,
    mentions: given(mentions),
    references: given(references),
    images: given(images),
    attachments: given(attachments.map(({ id, batchId }) => ({ id, batchId }))),
    contexts: given(contexts),
  }
  const path = `${conversation(projectId, conversationId)}/turns${query({ locale: currentLanguage })}`
  return apiRequest(path, json('POST', body))
}

/** Sends the last message again in other words. */
export function reviseLastTurn(
  projectId: string,
  conversationId: string,
  prompt: string,
  mode: 'normal' | 'planning' = 'normal',
): Promise<{ turnId: string }> {
  const body = { prompt, mode: mode === 'planning' ? mode : undefined }
  return apiRequest(`${conversation(projectId, conversationId)}/revise-last`, json('POST', body))
}

export function cancelTurn(projectId: string, conversationId: string, turnId: string): Promise<void> {
  return apiRequest(conversation(projectId, conversationId) + route`/turns/${turnId}/cancel`, {
    method: 'POST',
  })
}

export function removeQueuedPrompt(projectId: string, conversationId: string, turnId: string): Promise<void> {
  return apiRequest(conversation(projectId, conversationId) + route`/queue/${turnId}`, { method: 'DELETE' })
}

/** Gives a waiting message to the running turn, at the agent's next step. */
export function steerQueuedPrompt(projectId: string, conversationId: string, turnId: string): Promise<void> {
  return apiRequest(conversation(projectId, conversationId) + route`/queue/${turnId}/steer`, {
    method: 'POST',
  })
}

/** `at` is the time to send it. */
export function scheduleMessage(
  projectId: string,
  conversationId: string,
  message: { prompt: string; at: number },
): Promise<void> {
  return apiRequest(`${conversation(projectId, conversationId)}/scheduled-messages`, json('POST', message))
}

export function cancelScheduledMessage(
  projectId: string,
  conversationId: string,
  messageId: string,
): Promise<void> {
  return apiRequest(conversation(projectId, conversationId) + route`/scheduled-messages/${messageId}`, {
    method: 'DELETE',
  })
}

/** Doesn't go on by itself once the account's usage limit resets. */
export function skipLimitResume(projectId: string, conversationId: string): Promise<void> {
  return apiRequest(`${conversation(projectId, conversationId)}/limit-resume/skip`, { method: 'POST' })
}

export function answerApproval(
  projectId: string,
  conversationId: string,
  requestId: string,
  decision: ApprovalDecision,
): Promise<void> {
  const path = conversation(projectId, conversationId) + route`/approvals/${requestId}`
  return apiRequest(path, json('POST', { decision }))
}

export interface QuestionnaireAnswers {
  requestId: string
  cancelled?: boolean
  answers?: { questionId: string; value: string; values?: string[] }[]
}

export function answerQuestionnaire(
  projectId: string,
  conversationId: string,
  answer: QuestionnaireAnswers,
): Promise<void> {
  return apiRequest(`${conversation(projectId, conversationId)}/questionnaire`, json('POST', answer))
}

/** Keeps a question from answering itself while the person thinks. */
export function holdQuestionnaire(
  projectId: string,
  conversationId: string,
  requestId: string,
): Promise<void> {
  return apiRequest(conversation(projectId, conversationId) + route`/questionnaire/${requestId}/hold`, {
    method: 'POST',
  })
}

export function cancelNativeTask(projectId: string, conversationId: string, taskId: string): Promise<void> {
  return apiRequest(conversation(projectId, conversationId) + route`/native-tasks/${taskId}/cancel`, {
    method: 'POST',
  })
}

export interface UploadedAttachment extends ConversationAttachment {
  id: string
  batchId: string
}

/** Files of one batch go with the message that names the batch. */
export async function uploadAttachment(
  projectId: string,
  batchId: string,
  file: File,
  relativePath?: string,
): Promise<UploadedAttachment> {
  const path = route`/projects/${projectId}/attachments` + query({ batchId, name: file.name, relativePath })
  const headers = {
    'content-type': 'application/vnd.brivalto.attachment',
    ...workspaceWriteHeaders(projectId),
  }
  return (await requestDirect(path, { method: 'POST', body: file, headers })).json()
}

const IMAGE_REFERENCE = /^\/projects\/[^/]+\/conversation-images\/[0-9a-f]{64}\.(?:png|jpg|webp|gif)$/

/** An image of a message. Its reference comes from the conversation, so it must be one of an image. */
export async function getConversationImage(reference: string, signal?: AbortSignal): Promise<Blob> {
  if (!IMAGE_REFERENCE.test(reference)) throw new Error('Invalid conversation image reference')
  return getBytes(reference, signal)
}

function conversation(projectId: string, conversationId: string) {
  return route`/projects/${projectId}/conversations/${conversationId}`
}

/** JSON leaves out what is undefined. */
function given<Item>(list: readonly Item[]) {
  return list.length > 0 ? list : undefined
}
