import { randomUUID } from 'node:crypto'
import {
  isAccountRuntimeId,
  isAgentRuntimeId,
  nativeEffort,
  type AccountRuntimeId,
} from '#shared/agent/agent-runtimes.ts'
import type { ConversationSettings } from '#shared/agent/conversation-view.ts'
import type { RuntimeEventBus } from '#shared/core/events.ts'
import { withCode } from '#shared/core/known-errors.ts'
import { isSameModel, modelRef, type ModelRef } from '#shared/models/model-ref.ts'
import { parseReasoningLevel, supportedReasoningLevels } from '#shared/models/reasoning.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { RequestError } from '../../core/http/error-reply.ts'
import type { AgentManager } from '../agent-manager/index.ts'
import { conversationKey } from '../conversation-key.ts'
import type { ConversationManager, StoredConversation } from '../conversations/index.ts'
import type { ConversationModels } from './conversation-models.ts'
import { NO_LEVEL } from './new-conversation.ts'
import type { OutsideAgentModel, OutsideAgents } from './outside-agents.ts'

type AccountProfiles = Partial<Record<AccountRuntimeId, string>>

/** Runs after the choice is validated and before anything is stored; throws to refuse the change. */
type Authorize = () => Promise<void> | void

interface SettingsServices {
  conversations: ConversationManager
  agents: Pick<AgentManager, 'setModel' | 'setReasoningLevel' | 'replaceSession' | 'sessionRuntime'>
  models: ConversationModels
  events: Pick<RuntimeEventBus, 'publish'>
  outsideAgents: OutsideAgents
}

/** Changes a conversation's model, reasoning level, fast mode and account. */
export class ConversationSettingsService {
  readonly #services: SettingsServices
  readonly #changing = new Set<string>()

  constructor(services: SettingsServices) {
    this.#services = services
  }

  /** The stored choices as far as the model offers them. Starts no agent and waits for no catalog. */
  async read(project: ProjectRecord, conversation: StoredConversation): Promise<ConversationSettings> {
    const { conversations, models, outsideAgents } = this.#services
    const [model, accounts] = await Promise.all([
      conversations.model(project, conversation),
      conversations.accountProfiles(project, conversation),
    ])
    if (!model) return shownAccounts(accounts)
    if (isAgentRuntimeId(model.provider)) {
      const cached = outsideAgents.cachedModel(model, accountOf(accounts, model.provider))
      return this.#nativeSettings(project, conversation, model, cached, accounts)
    }
    const described = await models.described(model)
    const stored = await conversations.reasoningLevel(project, conversation)
    const reasoningLevel =
      described && (await models.reasoningLevel(described, stored, project.workspacePath))
    return { ...shownAccounts(accounts), model, ...(reasoningLevel && { reasoningLevel }) }
  }

  changeModel(
    project: ProjectRecord,
    conversation: StoredConversation,
    selection: ModelRef,
    authorize?: Authorize,
  ): Promise<ConversationSettings> {
    return this.#change(project, conversation, async () => {
      const model = await this.#offered(project, conversation, selection)
      if (!model) throw withCode('model_unavailable', new RequestError(400, 'Model is not available'))
      await authorize?.()
      await this.#switchModel(project, conversation, selection)
      this.#announceModel(project, conversation, selection, model.name)
      const settings = await this.read(project, conversation)
      this.#announce(project, conversation, settings)
      return settings
    })
  }

  /** Returns the level now in effect. `expected` is the model that the choice was made for. */
  changeReasoning(
    project: ProjectRecord,
    conversation: StoredConversation,
    level: string,
    { authorize, expected }: { authorize?: Authorize; expected?: ModelRef } = {},
  ): Promise<{ level: string }> {
    return this.#change(project, conversation, async () => {
      const model = await this.#services.conversations.model(project, conversation)
      if (!model) throw new RequestError(409, 'Select a model before changing reasoning')
      if (expected && !isSameModel(expected, model))
        throw new RequestError(409, 'Model changed; refresh the settings')
      const applied = isAgentRuntimeId(model.provider)
        ? await this.#applyEffort(project, conversation, model, level, authorize)
        : await this.#applyLevel(project, conversation, model, level, authorize)
      const accountProfiles = await this.#services.conversations.accountProfiles(project, conversation)
      this.#announce(project, conversation, {
        ...(await this.read(project, conversation)),
        accountProfiles,
      })
      return { level: applied }
    })
  }

  changeFastMode(
    project: ProjectRecord,
    conversation: StoredConversation,
    enabled: boolean,
  ): Promise<ConversationSettings> {
    return this.#change(project, conversation, async () => {
      const { conversations, agents } = this.#services
      const model = await conversations.model(project, conversation)
      const offered = model && (await this.#outsideModel(project, conversation, model))
      if (!model || !offered?.fastMode)
        throw new RequestError(400, 'Fast mode is not available for this model')
      await agents.replaceSession(project.id, conversation.summary.id, () =>
        conversations.setNativeFastMode(project, conversation, model, enabled),
      )
      const accounts = await conversations.accountProfiles(project, conversation)
      const settings = await this.#nativeSettings(project, conversation, model, offered, accounts)
      this.#announce(project, conversation, settings)
      return settings
    })
  }

  /** Moves the conversation to another account, and to a model that it offers when it lacks the present one. */
  async changeAccount(
    project: ProjectRecord,
    conversation: StoredConversation,
    runtime: AccountRuntimeId,
    profileId: string,
  ) {
    const { conversations, agents, outsideAgents } = this.#services
    if (!outsideAgents.hasProfile(runtime, profileId))
      throw new RequestError(400, 'Account configuration not found')
    const chosen = { runtime, profileId }
    if ((await conversations.accountProfileId(project, conversation, runtime)) === profileId) return chosen

    const model = await conversations.model(project, conversation)
    const offered =
      model?.provider === runtime ? await outsideAgents.offeredModels(runtime, profileId) : undefined
    const replacement = offered?.some(({ id }) => id === model?.id)
      ? undefined
      : replacementModel(offered, runtime, outsideAgents.defaultModel()?.model)
    await agents.replaceSession(project.id, conversation.summary.id, async () => {
      if (replacement) await conversations.setModel(project, conversation, modelRef(replacement))
      await conversations.setAccountProfile(project, conversation, runtime, profileId)
    })
    if (!replacement) return chosen
    this.#announceModel(project, conversation, modelRef(replacement), replacement.name)
    const settings = await this.#nativeSettings(project, conversation, modelRef(replacement), replacement, {})
    return { ...chosen, ...settings }
  }

  /** A second change that arrives meanwhile is refused, not queued. */
  async #change<T>(
    project: ProjectRecord,
    conversation: StoredConversation,
    change: () => Promise<T>,
  ): Promise<T> {
    const key = conversationKey(project.id, conversation.summary.id)
    if (this.#changing.has(key)) throw new RequestError(409, 'Conversation settings are changing; try again')
    this.#changing.add(key)
    try {
      return await change()
    } finally {
      this.#changing.delete(key)
    }
  }

  async #offered(project: ProjectRecord, conversation: StoredConversation, model: ModelRef) {
    return (
      (await this.#outsideModel(project, conversation, model)) ??
      (isAgentRuntimeId(model.provider) ? undefined : await this.#services.models.available(model))
    )
  }

  async #outsideModel(project: ProjectRecord, conversation: StoredConversation, model: ModelRef) {
    if (!isAgentRuntimeId(model.provider)) return undefined
    const accounts = await this.#services.conversations.accountProfiles(project, conversation)
    return this.#services.outsideAgents.model(model, accountOf(accounts, model.provider))
  }

  /** A built-in session goes on with another built-in model; every other change begins a new session. */
  async #switchModel(project: ProjectRecord, conversation: StoredConversation, model: ModelRef) {
    const { agents, conversations, models } = this.#services
    const { id } = conversation.summary
    const store = () => conversations.setModel(project, conversation, model)
    const builtIn = isAgentRuntimeId(model.provider) ? undefined : await models.available(model)
    if (builtIn && !agents.sessionRuntime(project.id, id))
      await agents.setModel(project.id, id, builtIn, store)
    else await agents.replaceSession(project.id, id, store)
  }

  async #applyEffort(
    project: ProjectRecord,
    conversation: StoredConversation,
    model: ModelRef,
    level: string,
    authorize?: Authorize,
  ): Promise<string> {
    const offered = await this.#outsideModel(project, conversation, model)
    if (!offered?.nativeReasoningLevels?.includes(level)) throw new RequestError(400, NO_LEVEL)
    await authorize?.()
    const { agents, conversations } = this.#services
    await agents.replaceSession(project.id, conversation.summary.id, () =>
      conversations.setNativeReasoningLevel(project, conversation, model, level),
    )
    return level
  }

  async #applyLevel(
    project: ProjectRecord,
    conversation: StoredConversation,
    model: ModelRef,
    text: string,
    authorize?: Authorize,
  ): Promise<string> {
    const available = await this.#services.models.available(model)
    const level = parseReasoningLevel(text)
    if (!available || !level || !supportedReasoningLevels(available).includes(level))
      throw new RequestError(400, NO_LEVEL)
    await authorize?.()
    const { agents, conversations } = this.#services
    const taken = await agents.setReasoningLevel(project.id, conversation.summary.id, level, () =>
      conversations.setReasoningLevel(project, conversation, level),
    )
    return taken ?? level
  }

  /** Without a description of the model the stored choices are shown as they are. */
  async #nativeSettings(
    project: ProjectRecord,
    conversation: StoredConversation,
    model: ModelRef,
    offered: OutsideAgentModel | undefined,
    accounts: AccountProfiles,
  ): Promise<ConversationSettings> {
    const { conversations } = this.#services
    const stored = await conversations.nativeReasoningLevel(project, conversation, model)
    const nativeReasoningLevel = offered ? nativeEffort(offered, stored) : stored
    const canBeFast = !offered || offered.fastMode === true
    const fastMode = canBeFast && (await conversations.nativeFastMode(project, conversation, model))
    return {
      ...shownAccounts(accounts),
      model,
      ...(nativeReasoningLevel && { nativeReasoningLevel }),
      ...(fastMode && { fastMode }),
    }
  }

  #announce(project: ProjectRecord, { summary }: StoredConversation, settings: ConversationSettings) {
    const scope = { conversationId: summary.id }
    this.#services.events.publish(project.id, 'conversation.settings.changed', { settings }, scope)
  }

  /** Publishes the model change, except in an empty conversation, which has no turn to show it in. */
  #announceModel(project: ProjectRecord, { summary }: StoredConversation, model: ModelRef, name: string) {
    if (summary.messageCount === 0) return
    const id = randomUUID()
    const item = { id, turnId: id, type: 'modelChange' as const, model, name }
    const scope = { conversationId: summary.id, turnId: id }
    this.#services.events.publish(project.id, 'conversation.model.changed', { item }, scope)
  }
}

function shownAccounts(accountProfiles: AccountProfiles): Pick<ConversationSettings, 'accountProfiles'> {
  return Object.values(accountProfiles).some((id) => id !== 'system') ? { accountProfiles } : {}
}

function accountOf(accounts: AccountProfiles, provider: string): string | undefined {
  return isAccountRuntimeId(provider) ? (accounts[provider] ?? 'system') : undefined
}

function replacementModel(offered: OutsideAgentModel[] | undefined, runtime: string, preferred?: ModelRef) {
  const byDefault = offered?.find(({ id }) => preferred?.provider === runtime && id === preferred.id)
  return byDefault ?? offered?.[0]
}
