import { preferredAgentModel } from '#shared/agent/agent-models.ts'
import { isAccountRuntimeId, type AccountRuntimeId } from '#shared/agent/agent-runtimes.ts'
import type { AgentReasoningLevel } from '#shared/core/contracts.ts'
import { modelRef, type ModelRef } from '#shared/models/model-ref.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { ConversationManager, StoredConversation } from '../conversations/index.ts'
import type { OutsideAgents } from './outside-agents.ts'

interface BuiltInModels<Model extends ModelRef> {
  /** The models that the person can choose, in the order shown. */
  visible(): Promise<readonly Model[]>
  configuredDefault(): Promise<ModelRef | undefined>
  /** The default level, clamped to what the model supports. */
  reasoningLevel(model: Model): Promise<AgentReasoningLevel>
}

export type CodingAgents = Pick<OutsideAgents, 'defaultModel' | 'model' | 'models' | 'defaultProfileId'>

type StartingModel = {
  model: ModelRef
  reasoningLevel?: AgentReasoningLevel
  nativeReasoningLevel?: string
  accountProfile?: { runtime: AccountRuntimeId; profileId: string }
}

/** Chooses what a conversation without a model starts with, in the order that the model picker shows. */
export class StartingModels<Model extends ModelRef> {
  readonly #builtIn: BuiltInModels<Model>
  readonly #agents: CodingAgents

  constructor(builtIn: BuiltInModels<Model>, agents: CodingAgents) {
    this.#builtIn = builtIn
    this.#agents = agents
  }

  async defaultPiModel(): Promise<Model | undefined> {
    const [models, configured] = await Promise.all([
      this.#builtIn.visible(),
      this.#builtIn.configuredDefault(),
    ])
    return preferredAgentModel(models, undefined, configured)
  }

  async firstAgentModel(): Promise<ModelRef | undefined> {
    const [first] = await this.#agents.models()
    return first && modelRef(first)
  }

  /** `undefined` when no model is available anywhere. */
  async choose(): Promise<StartingModel | undefined> {
    const chosen = this.#agents.defaultModel()
    const offered = chosen && (await this.#agents.model(chosen.model))
    if (chosen && offered) {
      const { model, nativeReasoningLevel: level } = chosen
      const keepsLevel = level !== undefined && offered.nativeReasoningLevels?.includes(level)
      return { model, ...(keepsLevel && { nativeReasoningLevel: level }), ...this.#account(model) }
    }
    const builtIn = await this.defaultPiModel()
    if (builtIn) {
      return { model: modelRef(builtIn), reasoningLevel: await this.#builtIn.reasoningLevel(builtIn) }
    }
    const first = await this.firstAgentModel()
    return first && { model: first, ...this.#account(first) }
  }

  #account({ provider }: ModelRef): Pick<StartingModel, 'accountProfile'> {
    if (!isAccountRuntimeId(provider)) return {}
    const profileId = this.#agents.defaultProfileId(provider) ?? 'system'
    return { accountProfile: { runtime: provider, profileId } }
  }
}

/** Gives an existing conversation without a model the one that a new conversation would start with. */
export async function startConversationOnDefault(
  models: Pick<StartingModels<ModelRef>, 'choose'>,
  conversations: ConversationManager,
  project: ProjectRecord,
  conversation: StoredConversation,
): Promise<ModelRef | undefined> {
  const start = await models.choose()
  if (!start) return undefined
  const { model, reasoningLevel, nativeReasoningLevel, accountProfile } = start
  await conversations.setModel(project, conversation, model)
  if (reasoningLevel) await conversations.setReasoningLevel(project, conversation, reasoningLevel)
  if (accountProfile) {
    const { runtime, profileId } = accountProfile
    await conversations.setAccountProfile(project, conversation, runtime, profileId)
  }
  if (nativeReasoningLevel)
    await conversations.setNativeReasoningLevel(project, conversation, model, nativeReasoningLevel)
  return model
}
