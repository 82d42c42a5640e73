import type { Model } from '@earendil-works/pi-ai'
import type { ModelRuntime } from '@earendil-works/pi-coding-agent'
import { isAgentRuntimeId } from '#shared/agent/agent-runtimes.ts'
import type { AgentReasoningLevel } from '#shared/core/contracts.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import { clampReasoningLevel, supportedReasoningLevels } from '#shared/models/reasoning.ts'
import type { AgentSettings } from '../../models/agent-settings.ts'
import type { ProviderModelSettingsStore } from '../../models/provider-settings/index.ts'
import type { OutsideAgents } from './outside-agents.ts'

interface ConversationModelsServices {
  getModelRuntime: () => Promise<ModelRuntime>
  settings: Pick<ProviderModelSettingsStore, 'isVisible' | 'resolveModels'>
  agentSettings: Pick<AgentSettings, 'configuredDefaultModel' | 'defaultReasoningLevel'>
  /** Whether a provider of the built-in agent is on. */
  providerEnabled: (provider: string) => boolean
  outsideAgents: Pick<OutsideAgents, 'isEnabled'>
}

/** The models that conversations can run on, and their reasoning levels. */
export class ConversationModels {
  readonly #services: ConversationModelsServices

  constructor(services: ConversationModelsServices) {
    this.#services = services
  }

  isProviderEnabled(provider: string): boolean {
    const { providerEnabled, outsideAgents } = this.#services
    return isAgentRuntimeId(provider) ? outsideAgents.isEnabled(provider) : providerEnabled(provider)
  }

  /** A model of the built-in agent whose provider is on and signed in. */
  async available({ provider, id }: ModelRef): Promise<Model<string> | undefined> {
    if (!this.#services.providerEnabled(provider)) return undefined
    const runtime = await this.#services.getModelRuntime()
    const model = (await runtime.getAvailable(provider)).find((each) => each.id === id)
    return model && this.#resolve(runtime, model)
  }

  /** A model of the built-in agent as it is described, whether or not it can be used now. */
  async described({ provider, id }: ModelRef): Promise<Model<string> | undefined> {
    const runtime = await this.#services.getModelRuntime()
    const model = runtime.getModel(provider, id)
    return model && this.#resolve(runtime, model)
  }

  /** The models that the person can choose, in the order shown. */
  async visible(): Promise<readonly Model<string>[]> {
    const { getModelRuntime, settings, providerEnabled } = this.#services
    const runtime = await getModelRuntime()
    const models = (await runtime.getAvailable()).filter(
      (model) => providerEnabled(model.provider) && settings.isVisible(model),
    )
    return settings.resolveModels(models, runtime)
  }

  configuredDefault(): Promise<ModelRef | undefined> {
    return this.#services.agentSettings.configuredDefaultModel()
  }

  /** The requested level, else the folder's default, clamped to what the model supports. */
  async reasoningLevel(
    model: Model<string>,
    wanted?: AgentReasoningLevel,
    folder?: string,
  ): Promise<AgentReasoningLevel> {
    const level = wanted ?? (await this.#services.agentSettings.defaultReasoningLevel(folder))
    return clampReasoningLevel(level, supportedReasoningLevels(model))
  }

  #resolve(runtime: ModelRuntime, model: Model<string>): Model<string> {
    return this.#services.settings.resolveModels([model], runtime)[0]!
  }
}
