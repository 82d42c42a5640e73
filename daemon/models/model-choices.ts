/*
 * Merges the runtime's chat models with those of outside coding agents into one list for pickers,
 * and stores which model new conversations begin with. `list` reads both sources and works out the
 * defaults; `setDefault` checks a choice against the matching source before saving it. A default
 * can sit in two places, the chat settings and the coding agents' store, and the agents' one wins
 * when it is found in the list. Choosing a chat model therefore clears the agents' default, while
 * choosing an agent's model leaves the chat default as the one to fall back on.
 */
import type { Api, Model } from '@earendil-works/pi-ai'
import type { ModelRuntime } from '@earendil-works/pi-coding-agent'
import { findAgentModel, preferredAgentModel } from '#shared/agent/agent-models.ts'
import {
  isAgentRuntimeId,
  type AccountProfileIds,
  type AccountRuntimeId,
} from '#shared/agent/agent-runtimes.ts'
import { withCode } from '#shared/core/known-errors.ts'
import type { DefaultModel } from '#shared/models/api.ts'
import { modelRef, type ModelRef } from '#shared/models/model-ref.ts'
import type { ChatModelSummary, CodingAgentModel, ModelList } from '#shared/models/provider-views.ts'
import { supportedReasoningLevels } from '#shared/models/reasoning.ts'
import { RequestError } from '../core/http/error-reply.ts'
import type { AgentSettings } from './agent-settings.ts'
import type { ProviderModelSettingsStore } from './provider-settings/index.ts'
import type { ModelCatalogRefresh } from './runtime/model-catalog-refresh.ts'
import { refusedImages } from './runtime/model-notes.ts'

interface Options {
  getModelRuntime: () => Promise<ModelRuntime>
  settings: ProviderModelSettingsStore
  /**
   * Switches a whole provider on or off, whereas `settings.isVisible` decides for a single model.
   */
  isEnabled: (provider: string) => boolean
  catalogRefresh: Pick<ModelCatalogRefresh, 'schedule'>
  agentSettings: AgentSettings
  codingAgents: CodingAgents
}

/** Outside coding agents: each is the provider of its own models. */
export interface CodingAgents {
  /** `background` answers at once and names the agents whose lists are still loading. */
  models(
    profiles: AccountProfileIds,
    options: { background: boolean },
  ): Promise<{ models: CodingAgentModel[]; loading: string[] }>
  model(runtime: string, id: string): Promise<CodingAgentModel | undefined>
  defaultModel(): AgentDefault | undefined
  setDefaultModel(value: AgentDefault | undefined): Promise<unknown>
  resolveProfileId(runtime: AccountRuntimeId, profileId: string): string
}

interface AgentDefault {
  model: ModelRef
  nativeReasoningLevel?: string
}

interface ListRequest {
  /** Adds the coding agents' models. */
  withAgents?: boolean
  background?: boolean
  profiles?: AccountProfileIds
}

/** The models that pickers offer, and the one that new conversations begin with. */
export class ModelChoices {
  #options: Options

  constructor(options: Options) {
    this.#options = options
  }

  /** Never waits for a provider's catalog: it names those that are loading, so that the interface asks again. */
  async list(request: ListRequest = {}): Promise<ModelList> {
    const { getModelRuntime, catalogRefresh, settings, agentSettings } = this.#options
    const runtime = await getModelRuntime()
    // Not awaited: it gives the providers that are loading, and the list below is built from what
    // the runtime has now.
    const loadingProviders = catalogRefresh.schedule(runtime)
    // These reads do not depend on each other. Without `withAgents` an empty result takes the
    // agents' place, so the code below needs no separate case.
    const [available, configured, defaultReasoningLevel, agents] = await Promise.all([
      this.#available(runtime),
      agentSettings.configuredDefaultModel(),
      agentSettings.defaultReasoningLevel(),
      request.withAgents ? this.#agentModels(request) : { models: [], loading: [] },
    ])
    const summaries = available.map((model) => summary(runtime, model))
    // Only shown models can become a default. Hidden ones still travel in the answer, under
    // `hiddenModels`.
    const shown = summaries.filter((model) => settings.isVisible(model))
    const hidden = summaries.filter((model) => !settings.isVisible(model))

    // Searched among the shown models, so a configured default that is hidden or switched off is
    // not offered as the default.
    const chatDefault = findAgentModel(shown, configured)
    const stored = request.withAgents ? this.#options.codingAgents.defaultModel() : undefined
    // While an agent's list is still loading, its stored default may not be found; the answer then
    // falls back to the chat default until the interface asks again.
    const agentDefault = findAgentModel(agents.models, stored?.model)
    // Tries the agents' default if it is standalone, then a chat model, then the first standalone
    // agent model. With a stored agent default that is not standalone and a shown chat model
    // configured, this can name the chat model while `defaultModel` names the agent's.
    const textDefault =
      (agentDefault?.standalone ? agentDefault : undefined) ??
      preferredAgentModel(shown, undefined, configured) ??
      agents.models.find(({ standalone }) => standalone)
    const defaultModel = agentDefault ?? chatDefault
    // Empty parts are left out of the answer. The native reasoning level goes along only when the
    // agent default it belongs to was found.
    return {
      models: [...shown, ...agents.models],
      ...(loadingProviders.length > 0 && { loadingProviders }),
      ...(agents.loading.length > 0 && { loadingRuntimes: agents.loading }),
      ...(hidden.length > 0 && { hiddenModels: hidden }),
      ...(defaultModel && { defaultModel: modelRef(defaultModel) }),
      ...(agentDefault &&
        stored?.nativeReasoningLevel && { defaultNativeReasoningLevel: stored.nativeReasoningLevel }),
      ...(request.withAgents && textDefault && { textDefaultModel: modelRef(textDefault) }),
      defaultReasoningLevel,
    }
  }

  /**
   * A coding agent's runtime id doubles as the provider of its models, so the provider alone tells
   * which store the choice belongs to.
   */
  setDefault(choice: DefaultModel): Promise<void> {
    return isAgentRuntimeId(choice.model.provider)
      ? this.#setAgentDefault(choice)
      : this.#setChatDefault(choice)
  }

  /** Whether the person can talk to any model at all. */
  async hasLanguageModel(): Promise<boolean> {
    const available = await this.#available(await this.#options.getModelRuntime())
    if (available.some((model) => this.#options.settings.isVisible(model))) return true
    // Agents are asked only when no chat model is visible. The empty request leaves `background`
    // false, so an agent whose list is still loading is not mistaken for one without models.
    return (await this.#agentModels({})).models.length > 0
  }

  async #setAgentDefault({ model, reasoningLevel, nativeReasoningLevel }: DefaultModel) {
    const { codingAgents } = this.#options
    // Agents have reasoning levels of their own, so a level from the chat scale is refused instead
    // of being dropped unnoticed.
    if (reasoningLevel) throw new RequestError(400, "Use nativeReasoningLevel for a coding agent's model")
    const offered = await codingAgents.model(model.provider, model.id)
    if (!offered) throw withCode('model_unavailable', new RequestError(400, 'Model is not available'))
    // The level may be left out, but one that is given must be among those the agent names for
    // this very model.
    if (nativeReasoningLevel && !offered.nativeReasoningLevels.includes(nativeReasoningLevel))
      throw new RequestError(400, 'Reasoning level is not available for this model')
    await codingAgents.setDefaultModel({
      model: modelRef(model),
      ...(nativeReasoningLevel && { nativeReasoningLevel }),
    })
  }

  async #setChatDefault({ model, reasoningLevel, nativeReasoningLevel }: DefaultModel) {
    const { getModelRuntime, isEnabled, agentSettings, codingAgents } = this.#options
    if (nativeReasoningLevel)
      throw new RequestError(400, 'Native reasoning is only available for coding agents')
    // Unlike an agent's default, a chat default cannot be saved without a level.
    if (!reasoningLevel) throw new RequestError(400, 'Invalid agent defaults')
    // Must come before the lookup: `#available` leaves out models of disabled providers, so the
    // person would otherwise read that the model is unavailable.
    if (!isEnabled(model.provider))
      throw withCode('provider_disabled', new RequestError(400, 'Provider is disabled'))
    // Asks the runtime for the models of this one provider instead of the whole list.
    const offered = findAgentModel(await this.#available(await getModelRuntime(), model.provider), model)
    if (!offered) throw withCode('model_unavailable', new RequestError(400, 'Model is not available'))
    if (!supportedReasoningLevels(offered).includes(reasoningLevel))
      throw new RequestError(400, 'Reasoning level is not available for this model')
    await agentSettings.setDefault(modelRef(model), reasoningLevel)
    // Needed because `list` prefers an agent's default over the chat one. It comes last, so if
    // saving the chat default fails, the agent's default stays in force.
    await codingAgents.setDefaultModel(undefined)
  }

  /** Models of connected providers that are on, hidden ones too. */
  async #available(runtime: ModelRuntime, provider?: string): Promise<readonly Model<Api>[]> {
    const { isEnabled, settings } = this.#options
    const models = (await runtime.getAvailable(provider)).filter((model) => isEnabled(model.provider))
    return settings.resolveModels(models, runtime)
  }

  async #agentModels({ profiles = {}, background = false }: ListRequest) {
    const { codingAgents } = this.#options
    // `Object.entries` loses the key type, hence the casts. Each profile id is resolved before the
    // agents see it, and no profiles give an empty object.
    const known = Object.entries(profiles).map(([runtime, profile]) => {
      const id = runtime as AccountRuntimeId
      return [id, codingAgents.resolveProfileId(id, profile)]
    })
    return codingAgents.models(Object.fromEntries(known) as AccountProfileIds, { background })
  }
}

function summary(runtime: ModelRuntime, model: Model<Api>): ChatModelSummary {
  // A model can declare image input and still be on record as having refused images. It then gets
  // both `textOnly` and `refusedImages`, while a model that declares only text gets `textOnly`
  // alone.
  const isBlind = refusedImages.has(runtime, model)
  return {
    provider: model.provider,
    providerName: runtime.getProvider(model.provider)?.name ?? model.provider,
    id: model.id,
    name: model.name,
    reasoningLevels: supportedReasoningLevels(model),
    ...((isBlind || !model.input.includes('image')) && { textOnly: true as const }),
    ...(isBlind && { refusedImages: true as const }),
  }
}
