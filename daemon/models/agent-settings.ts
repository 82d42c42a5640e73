import type { AgentReasoningLevel } from '#shared/core/contracts.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import { parseReasoningLevel } from '#shared/models/reasoning.ts'
import { projectAgentSettings } from './project-agent-settings.ts'

/** The agent framework's own settings, as far as the application's defaults live in them. */
export class AgentSettings {
  #dataDirectory: string
  #agentDirectory: string

  constructor(dataDirectory: string, agentDirectory: string) {
    this.#dataDirectory = dataDirectory
    this.#agentDirectory = agentDirectory
  }

  /** The model to begin with; a workspace may have its own. */
  async configuredDefaultModel(folder = this.#dataDirectory): Promise<ModelRef | undefined> {
    const settings = await this.#read(folder)
    const provider = settings.getDefaultProvider()
    const id = settings.getDefaultModel()
    return provider && id ? { provider, id } : undefined
  }

  /** Only when the project's own settings choose a model; what they leave open comes from the application's. */
  async projectDefaultModel(folder: string): Promise<ModelRef | undefined> {
    const { defaultProvider, defaultModel } = (await this.#read(folder)).getProjectSettings()
    return defaultProvider || defaultModel ? this.configuredDefaultModel(folder) : undefined
  }

  async defaultReasoningLevel(folder = this.#dataDirectory): Promise<AgentReasoningLevel> {
    return parseReasoningLevel((await this.#read(folder)).getDefaultThinkingLevel()) ?? 'medium'
  }

  async setDefault(model: ModelRef, reasoningLevel: AgentReasoningLevel): Promise<void> {
    const settings = await this.#open()
    settings.setDefaultModelAndProvider(model.provider, model.id)
    settings.setDefaultThinkingLevel(reasoningLevel)
    await settings.flush()
    const [problem] = settings.drainErrors()
    if (problem) throw problem.error
  }

  /** This computer's id, the same that the framework's command-line tool uses; made at first use. */
  async deviceId(): Promise<string> {
    const settings = await this.#open()
    const id = settings.getOrCreateDeviceId()
    await settings.flush()
    return id
  }

  #read(folder: string) {
    return projectAgentSettings(folder, this.#agentDirectory)
  }

  async #open() {
    const { SettingsManager } = await import('@earendil-works/pi-coding-agent')
    return SettingsManager.create(this.#dataDirectory, this.#agentDirectory)
  }
}
