import { isAccountRuntimeId, isAgentRuntimeId } from '#shared/agent/agent-runtimes.ts'
import { NewConversation } from '#shared/agent/api.ts'
import { jsonCheck } from '#shared/core/json-check.ts'
import { withCode } from '#shared/core/known-errors.ts'
import { ModelRef } from '#shared/models/model-ref-schema.ts'
import { isSameModel, modelRef } from '#shared/models/model-ref.ts'
import { supportedReasoningLevels } from '#shared/models/reasoning.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { RequestError } from '../../core/http/error-reply.ts'
import { SettingsFileError } from '../../core/settings/settings-file.ts'
import type { ConversationManager, StoredConversation } from '../conversations/index.ts'
import type { ConversationModels } from './conversation-models.ts'
import type { OutsideAgents } from './outside-agents.ts'
import type { StartingModels } from './starting-model.ts'

const checkRequest = jsonCheck(NewConversation)
export const NO_LEVEL = 'Reasoning level is not available for this model'

interface NewConversationServices {
  conversations: ConversationManager
  models: ConversationModels
  startingModels: StartingModels<ModelRef>
  outsideAgents: OutsideAgents
}

/** Creates a conversation on the model asked for, else on the one that the person would expect to start with. */
export async function createConversation(
  services: NewConversationServices,
  project: ProjectRecord,
  body: unknown,
): Promise<StoredConversation> {
  const { value: request } = body === undefined ? { value: {} satisfies NewConversation } : checkRequest(body)
  if (!request) throw new RequestError(400, 'Invalid conversation request')
  const model = request.model ?? (await expectedAgentModel(services))
  return model && isAgentRuntimeId(model.provider)
    ? createForOutsideAgent(services, project, model, request)
    : createForBuiltInAgent(services, project, { ...request, model })
}

/** The outside agent's model that a new conversation starts with, unless it starts on the built-in agent. */
async function expectedAgentModel({ outsideAgents, startingModels }: NewConversationServices) {
  const chosen = outsideAgents.defaultModel()?.model
  if (chosen && (await outsideAgents.model(chosen))) return chosen
  return (await defaultPiModel(startingModels)) ? undefined : startingModels.firstAgentModel()
}

/** Damaged credentials must not keep a project from opening; the first message reports them. */
function defaultPiModel(startingModels: StartingModels<ModelRef>) {
  return startingModels.defaultPiModel().catch((error: unknown) => {
    if (error instanceof SettingsFileError) return undefined
    throw error
  })
}

async function createForOutsideAgent(
  { conversations, outsideAgents }: NewConversationServices,
  project: ProjectRecord,
  model: ModelRef,
  { id, reasoningLevel, nativeReasoningLevel }: NewConversation,
): Promise<StoredConversation> {
  const offered = await outsideAgents.model(model)
  if (!offered) throw withCode('model_unavailable', new RequestError(400, 'Model is not available'))
  if (reasoningLevel) throw new RequestError(400, "Use nativeReasoningLevel for a coding agent's model")
  const preferred = outsideAgents.defaultModel()
  const isPreferred = preferred && isSameModel(preferred.model, model)
  const effort = nativeReasoningLevel ?? (isPreferred ? preferred.nativeReasoningLevel : undefined)
  if (effort && !offered.nativeReasoningLevels?.includes(effort)) throw new RequestError(400, NO_LEVEL)

  const conversation = await conversations.create(project, { id, model })
  if (isAccountRuntimeId(model.provider)) {
    const profileId = outsideAgents.defaultProfileId(model.provider) ?? 'system'
    await conversations.setAccountProfile(project, conversation, model.provider, profileId)
  }
  if (effort) await conversations.setNativeReasoningLevel(project, conversation, model, effort)
  return conversation
}

async function createForBuiltInAgent(
  { conversations, models, startingModels }: NewConversationServices,
  project: ProjectRecord,
  { id, model: requested, reasoningLevel, nativeReasoningLevel }: NewConversation,
): Promise<StoredConversation> {
  if (nativeReasoningLevel)
    throw new RequestError(400, 'Native reasoning is only available for coding agents')
  const reference = requested ?? (await defaultPiModel(startingModels))
  const model = reference && (await models.available(reference))
  if (requested && !model)
    throw withCode('model_unavailable', new RequestError(400, 'Model is not available'))
  if (model && reasoningLevel && !supportedReasoningLevels(model).includes(reasoningLevel))
    throw new RequestError(400, NO_LEVEL)
  // A model that was named keeps following the default level.
  const level = reasoningLevel ?? (model && !requested ? await models.reasoningLevel(model) : undefined)
  return conversations.create(project, { id, model: model && modelRef(model), reasoningLevel: level })
}
