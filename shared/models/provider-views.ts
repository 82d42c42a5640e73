import type { AgentReasoningLevel } from '#shared/core/contracts.ts'
import type { KnownError } from '#shared/core/known-errors.ts'
import type { CloudConnectionState } from '#shared/media/model3d/cloud-models.ts'
import type { NativeModel3D } from '#shared/media/model3d/model3d-presets.ts'
import type { ProviderPreset } from './custom-provider.ts'
import type { ModelRef } from './model-ref.ts'
import type { SignInMethod } from './sign-in.ts'

export type ProviderCapability = 'language' | 'image' | 'video' | 'audio' | '3d'

/** The plugin that a provider comes from, which is where the person sets it up. */
export interface PluginProviderInfo {
  id: string
  name: string
  baseUrl?: string
  keySetting?: string
  keyHint?: string
  /** Changes with the icon. */
  icon?: string
  gateway?: true
  model3dBalance?: true
}

export interface ProviderSummary {
  id: string
  name: string
  configured: boolean
  enabled: boolean
  custom: boolean
  status: 'connected' | 'not_configured' | 'error'
  methods: { type: SignInMethod; label: string }[]
  capabilities: ProviderCapability[]
  /** Where a credential comes from that wasn't entered here. */
  source?: string
  credentialType?: SignInMethod
  /** The provider no longer takes the stored sign-in. */
  signInEnded?: true
  preset?: ProviderPreset
  plugin?: PluginProviderInfo
  /** OpenAI's language and image models can have connections of their own. */
  languageConfigured?: boolean
  imageConfigured?: boolean
  authStatus?: string
  error?: string
  /** An error that the interface words itself. */
  known?: KnownError
  managed?: 'free_cloud'
  cloud?: CloudConnectionState
}

/** One model in a provider's settings. */
export interface ProviderModelEntry extends ModelRef {
  providerName: string
  name: string
  reasoningLevels: AgentReasoningLevel[]
  visible: boolean
  /** Added by the person. */
  custom: boolean
  capabilities?: string[]
  source?: 'preset' | 'custom' | 'cloud'
  model3d?: NativeModel3D
  description?: string
}

export interface ProviderModelsView {
  models: ProviderModelEntry[]
  /** The interface that a model added by hand gets unless it says otherwise. */
  defaultApi: string
  defaultBaseUrl?: string
  canAddCustomModel: boolean
  canRefreshCatalog?: boolean
  refreshingCatalog?: true
  model3DProtocol?: string
  catalogNotice?: string
  catalogDocsUrl?: string
}

/** A language model in the pickers. */
export interface ChatModelSummary extends ModelRef {
  providerName: string
  name: string
  reasoningLevels: AgentReasoningLevel[]
  /** Pictures are left out of what it is sent. */
  textOnly?: true
  /** It was sent some, and refused them. */
  refusedImages?: true
}

/** A model of an outside coding agent, whose provider is the agent itself. */
export interface CodingAgentModel extends ChatModelSummary {
  nativeReasoningLevels: string[]
  fastMode?: boolean
  /** In tokens, where the agent's catalog gives it. */
  contextWindow?: number
  /** Can answer outside a conversation. */
  standalone?: boolean
}

export interface ModelList {
  models: (ChatModelSummary | CodingAgentModel)[]
  loadingProviders?: string[]
  loadingRuntimes?: string[]
  hiddenModels?: ChatModelSummary[]
  defaultModel?: ModelRef
  defaultNativeReasoningLevel?: string
  /** What answers outside a conversation unless another is named. */
  textDefaultModel?: ModelRef
  defaultReasoningLevel: AgentReasoningLevel
}
