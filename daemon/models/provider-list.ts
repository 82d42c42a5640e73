import { CUSTOM_IMAGE_MODEL_APIS } from '#shared/core/contracts.ts'
import type { InterfaceLocale } from '#shared/core/interface-locale.ts'
import type { OpenAIImageMode } from '#shared/media/openai-images.ts'
import { modelUsageList } from '#shared/models/custom-models/index.ts'
import type { CustomProviderSettings } from '#shared/models/custom-provider.ts'
import type {
  PluginProviderInfo,
  ProviderCapability,
  ProviderSummary,
} from '#shared/models/provider-views.ts'
import type { AuthProvider, ModelAuthManager } from './model-auth.ts'
import type { ProviderModelSettingsStore } from './provider-settings/index.ts'
import type { VendorConnection } from './vendors/vendor-connections.ts'

interface ProviderSources {
  modelAuth: Pick<ModelAuthManager, 'providers'>
  settings: Pick<ProviderModelSettingsStore, 'customProviderCatalog'>
  isEnabled: (provider: string) => boolean
  plugins: PluginProviders
  /** Whether a plugin's provider is hidden until the built-in connection's key has moved to it. */
  isWaiting: (provider: string) => boolean
  vendors: readonly VendorConnection[]
  openAIImages: Pick<OpenAIImages, 'get'>
  codexImages: Pick<CodexImageStatus, 'summarySnapshot'>
  cloudModels: CloudProviders
}

/** Whether the installed Codex can make pictures. */
export interface CodexImageStatus {
  /** The last known state; asks for a new one in the background. */
  summarySnapshot(isEnabled: boolean): ProviderSummary
  recheck(isEnabled: boolean): Promise<ProviderSummary>
}

/** The account's cloud, as far as it was last verified. */
export interface CloudProviders {
  /** Never fails: the summaries say what went wrong. */
  refresh(): Promise<void>
  providersSnapshot(isEnabled: (provider: string) => boolean): ProviderSummary[]
}

/** The settings of OpenAI's image connection. */
export interface OpenAIImages {
  get(): { mode: OpenAIImageMode; configured: boolean }
  /** Deletes them, and gives the step that puts them back. */
  clear(): Promise<() => Promise<void>>
}

interface PluginProviders {
  /** After the providers of a plugin that was just installed or removed are known. */
  settled(): Promise<void>
  list(): { id: string; configured: boolean }[]
  has(id: string): boolean
  title(id: string, locale: InterfaceLocale): string | undefined
  info(id: string, locale: InterfaceLocale): PluginProviderInfo | undefined
  capabilities(id: string): ProviderCapability[]
}

/** Every provider there is, whether it is connected and on, and what it makes. Never waits for the network. */
export async function providerSummaries(
  sources: ProviderSources,
  locale: InterfaceLocale = 'en',
): Promise<ProviderSummary[]> {
  const { modelAuth, settings, isEnabled, plugins, vendors, codexImages, cloudModels } = sources
  await plugins.settled()
  const [providers, customProviders] = await Promise.all([
    modelAuth.providers(),
    settings.customProviderCatalog(),
  ])
  const custom = new Map(customProviders.map((provider) => [provider.id, provider]))
  const known = new Set(providers.map(({ id }) => id))
  const pluginsOnly = plugins.list().filter(({ id }) => !known.has(id) && !sources.isWaiting(id))
  void cloudModels.refresh()

  const summaries = [
    ...providers.map((provider) => runtimeProvider(provider, custom.get(provider.id), sources, locale)),
    ...pluginsOnly.map(({ id, configured }) =>
      runtimeProvider({ id, name: id, configured, methods: [] }, undefined, sources, locale),
    ),
    ...vendors.filter(({ retired }) => !retired).map((vendor) => vendorProvider(vendor, isEnabled)),
    codexImages.summarySnapshot(isEnabled('codex-cli')),
    ...cloudModels.providersSnapshot(isEnabled),
  ]
  return summaries.toSorted((one, other) => one.name.localeCompare(other.name))
}

function runtimeProvider(
  provider: AuthProvider,
  custom: CustomProviderSettings | undefined,
  { isEnabled, plugins, openAIImages }: ProviderSources,
  locale: InterfaceLocale,
): ProviderSummary {
  const { id } = provider
  const plugin = plugins.info(id, locale)
  const openAI = id === 'openai' ? openAIConnections(provider, openAIImages.get()) : undefined
  const configured = openAI ? openAI.languageConfigured || openAI.imageConfigured : provider.configured
  return {
    ...provider,
    ...(plugin && { name: plugins.title(id, locale) ?? provider.name, methods: [], plugin }),
    ...openAI,
    configured,
    enabled: isEnabled(id),
    custom: custom !== undefined,
    ...(custom?.preset && { preset: custom.preset }),
    status: configured ? 'connected' : 'not_configured',
    capabilities: plugins.has(id) ? plugins.capabilities(id) : capabilities(id, custom),
  }
}

/** An account's sign-in doesn't make images; a key does, the same one or a separate one. */
function openAIConnections(
  { configured, credentialType }: AuthProvider,
  { mode, configured: hasImageKey }: ReturnType<OpenAIImages['get']>,
) {
  const byConnection = configured && credentialType !== 'oauth'
  const imageConfigured = mode === 'separate' ? hasImageKey : mode === 'connection' && byConnection
  return { languageConfigured: configured, imageConfigured }
}

function capabilities(id: string, custom: CustomProviderSettings | undefined): ProviderCapability[] {
  if (custom?.modelConfigurationVersion === 2) return [...new Set(custom.models.flatMap(modelUsageList))]
  if (id === 'openrouter') return ['language', 'image', 'video']
  const returnsImages = CUSTOM_IMAGE_MODEL_APIS.some((api) => api === custom?.api)
  return id === 'openai' || returnsImages ? ['language', 'image'] : ['language']
}

function vendorProvider(
  { id, name, keys, capabilities: made }: VendorConnection,
  isEnabled: (provider: string) => boolean,
): ProviderSummary {
  const { configured } = keys.get()
  return {
    id,
    name,
    configured,
    enabled: isEnabled(id),
    custom: false,
    status: configured ? 'connected' : 'not_configured',
    credentialType: 'api_key',
    methods: [{ type: 'api_key', label: `${name} API key` }],
    capabilities: made,
  }
}
