import type { CustomModelApi, DISCOVERED_LANGUAGE_FIELDS } from '#shared/core/contracts.ts'
import type { ModelUsages } from './custom-models/index.ts'
import type { ReasoningCapabilities, ThinkingLevelMap } from './reasoning.ts'

export const PROVIDER_PRESETS = [
  'gateway',
  'ollama',
  'lmstudio',
  'google',
  'openrouter',
  'seedance',
  'meshy',
  'tripo',
  'hyper3d',
] as const
export type ProviderPreset = (typeof PROVIDER_PRESETS)[number]
export type ProviderAuthentication = 'api_key' | 'none'
export type DiscoveredLanguageField = (typeof DISCOVERED_LANGUAGE_FIELDS)[number]
export const THINKING_MODES = ['automatic', 'adaptive', 'budget'] as const

export interface CustomProviderModel {
  id: string
  name: string
  api: string
  /** What discovery filled in, and may fill in again. */
  automaticFields?: DiscoveredLanguageField[]
  /** This field and the next apply to Anthropic models only. */
  thinkingMode?: (typeof THINKING_MODES)[number]
  reportedAdaptiveThinking?: boolean
  baseUrl?: string
  contextWindow: number
  maxTokens: number
  reasoning: boolean
  /** The person's own choice of levels. */
  thinkingLevelMap?: ThinkingLevelMap
  reasoningCapabilities?: ReasoningCapabilities
  supportsImages: boolean
  usages?: ModelUsages
}

/** What a person submits for a custom provider. */
export interface CustomProviderInput {
  name: string
  api: CustomModelApi
  baseUrl: string
  authentication: ProviderAuthentication
  preset?: ProviderPreset
  /** With 2 the saved model list is the provider's, uses included; older providers have language models only. */
  modelConfigurationVersion?: 2
  apiKey?: string
  models?: CustomProviderModel[]
  hiddenModelIds?: string[]
}

/** A custom provider as the settings show it; its key is never part of it. */
export interface CustomProviderSettings extends Omit<CustomProviderInput, 'apiKey'> {
  id: string
  models: CustomProviderModel[]
  hiddenModelIds: string[]
}

export interface DiscoveredModel {
  id: string
  name: string
  api: CustomModelApi
  contextWindow: number
  maxTokens: number
  usages: ModelUsages
  /** What the endpoint itself said, rather than the catalog or a usual value. */
  reportedFields?: DiscoveredLanguageField[]
  reasoning: boolean
  supportsImages: boolean
  reasoningCapabilities?: ReasoningCapabilities
  reportedAdaptiveThinking?: boolean
}

export interface ModelDiscoveryResult {
  /** The vendor has no list; these are its documented versions. */
  source?: 'presets'
  models: DiscoveredModel[]
  /** The address that has the models, where it isn't the given one. */
  baseUrl?: string
  /** More models were offered than are listed. */
  truncated?: true
  warnings?: string[]
}
