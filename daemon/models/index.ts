/*
 * Builds the services around model providers, wires them together and offers the daemon one object
 * to load, route and close them. Settings and vendor connections come first, then the switch that
 * tells whether a provider is enabled, the catalog refresh and the runtime, and last the services
 * that use them all. The runtime is reached through getModelRuntime, which starts adding the
 * plugins' providers at its first call. Provider IDs have to be migrated before models are looked
 * up. Services that depend on media get functions, because media doesn't exist yet during
 * construction.
 */
import type { InterfaceLocale } from '#shared/core/interface-locale.ts'
import { OPENAI_DEFAULT_BASE_URL } from '#shared/media/openai-images.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { EventStreams } from '../core/http/event-stream.ts'
import type { HttpServer } from '../core/http/http-server.ts'
import type { KeyProtection } from '../core/settings/key-protection.ts'
import type { OnboardingStore } from '../core/settings/onboarding-store.ts'
import type { SettingsWrites } from '../core/settings/settings-writes.ts'
import { AgentSettings } from './agent-settings.ts'
import { migrateAzureProviderId } from './azure-provider-migration.ts'
import { ModelAuthManager } from './model-auth.ts'
import { ModelChoices, type CodingAgents } from './model-choices.ts'
import { modelRoutes } from './model-routes.ts'
import { PluginModelProviders, type ProviderPlugins } from './plugin-model-providers.ts'
import { ProviderConnections } from './provider-connections.ts'
import {
  providerSummaries,
  type CloudProviders,
  type CodexImageStatus,
  type OpenAIImages,
} from './provider-list.ts'
import type { OpenRouterCatalogs } from './provider-model-discovery/index.ts'
import { ProviderModels, type CloudModels } from './provider-models.ts'
import { providerRoutes } from './provider-routes.ts'
import { ProviderModelSettingsStore } from './provider-settings/index.ts'
import { removeLeftLocks } from './runtime/left-locks.ts'
import { ModelCatalogRefresh } from './runtime/model-catalog-refresh.ts'
import { ModelEndpointSettingsStore } from './runtime/model-endpoint-settings.ts'
import { ModelRuntimeHolder } from './runtime/model-runtime.ts'
import { registerUsageRoutes, UsageIndex } from './usage/index.ts'
import { createVendorKeyStores } from './vendors/keys/index.ts'
import { findVendor, providerSwitch, vendorConnections } from './vendors/vendor-connections.ts'
import { vendorRoutes } from './vendors/vendor-routes.ts'

interface Needs {
  dataDirectory: string
  agentDirectory: string
  settingsWrites: SettingsWrites
  keyProtection: KeyProtection
  streams: EventStreams
  onboarding: OnboardingStore
  projects: { list(): readonly ProjectRecord[] }
  conversationFolder: (project: ProjectRecord) => string
  /** `PI_OFFLINE` is set. */
  isOffline: boolean
  /** Makes every conversation's next turn use the changed providers. */
  invalidateSessions: () => void
  /** What media adds to the providers. It is built later, so this is never called during construction. */
  media: () => {
    openAIImages: OpenAIImages
    openRouterCatalogs: OpenRouterCatalogs
    cloudModels: CloudProviders & CloudModels
  }
  codingAgents: CodingAgents
  codexImages: CodexImageStatus
  plugins: ProviderPlugins
  /** `retired` is the refusal of a built-in vendor that has moved to its plugin. */
  mediaMigrations: { retired(provider: string): string | undefined }
  /** Whether a plugin's provider is hidden until the built-in connection's key has moved to it. */
  isWaiting: (provider: string) => boolean
  warn: (message: string, error: unknown) => void
}

/**
 * Derived from the factory, so the object returned there is the one place that defines the
 * services.
 */
export type ModelServices = ReturnType<typeof createModelServices>

/** Everything about model providers, in the order in which its parts need each other. */
export function createModelServices(needs: Needs) {
  const { dataDirectory, agentDirectory, settingsWrites, isOffline, invalidateSessions } = needs
  const { streams, onboarding, projects, keyProtection, codexImages } = needs
  const settings = new ProviderModelSettingsStore(dataDirectory, agentDirectory, settingsWrites)
  const agentSettings = new AgentSettings(dataDirectory, agentDirectory)
  const openAIEndpoint = new ModelEndpointSettingsStore(
    dataDirectory,
    'openai-endpoint.json',
    OPENAI_DEFAULT_BASE_URL,
    'OpenAI',
  )
  const vendorKeys = createVendorKeyStores({ dataDirectory, keyProtection }, settingsWrites)
  const vendors = vendorConnections(vendorKeys, (id) => needs.mediaMigrations.retired(id))
  const providerEnabled = providerSwitch({ settings, vendors, isWaiting: needs.isWaiting })
  const catalogRefresh = new ModelCatalogRefresh({
    // Custom providers are left out of the catalog refresh even when they are enabled.
    isEnabled: (provider) => providerEnabled(provider) && !settings.isCustom(provider),
    isOffline,
  })
  const runtime = new ModelRuntimeHolder({ agentDirectory, openAIEndpoint, catalogRefresh })
  const pluginProviders = new PluginModelProviders(needs.plugins)
  const isPluginProvider = (provider: string) => pluginProviders.has(provider)
  // Tells that the first sync has been started, not that it has finished or succeeded.
  let hasPluginProviders = false

  /** The runtime is slow to load, so the plugins' providers join it at its first use instead of at the start. */
  async function getModelRuntime() {
    if (!hasPluginProviders) {
      // Set before the sync starts, so that calls arriving meanwhile don't start a second one. A
      // failure is only logged and doesn't reset it, so the built-in providers stay usable and the
      // next sync comes with a plugin change.
      hasPluginProviders = true
      syncPluginProviders().catch((error: unknown) =>
        needs.warn("Could not add the plugins' model providers", error),
      )
    }
    // The call above runs synchronously as far as pluginProviders.sync, so the sync is already
    // under way when this waits for it.
    await pluginProviders.settled()
    return runtime.get()
  }

  /** Returns whether any provider changed. */
  async function syncPluginProviders() {
    // This takes the runtime straight from its holder. Going through getModelRuntime would wait
    // for the plugin providers to settle, and so for this very sync.
    const changed = await pluginProviders.sync(runtime.get())
    for (const provider of changed) {
      // The old catalog state is invalidated before the refresh is requested, one changed provider
      // after the other. The refresh itself runs in the background and doesn't hold up the sync.
      catalogRefresh.invalidate(provider)
      catalogRefresh.refreshInBackground(await runtime.get(), provider, true)
    }
    return changed.length > 0
  }

  // The manager gets the function, not a runtime, so creating it loads nothing. credentialsChanged
  // here and syncOpenAIEndpoint below are passed without their object, so neither may rely on a
  // "this" from its caller.
  const modelAuth = new ModelAuthManager(getModelRuntime, {
    getDeviceId: () => agentSettings.deviceId(),
    onCredentialsChanged: runtime.credentialsChanged,
  })
  const summaries = (locale?: InterfaceLocale) => {
    // Media is asked for on every call and not once outside, since it is not available until
    // construction is over.
    const { openAIImages, cloudModels } = needs.media()
    return providerSummaries(
      {
        modelAuth,
        settings,
        isEnabled: providerEnabled,
        plugins: pluginProviders,
        isWaiting: needs.isWaiting,
        vendors,
        openAIImages,
        codexImages,
        cloudModels,
      },
      locale,
    )
  }
  const connections = new ProviderConnections({
    getModelRuntime,
    settings,
    catalogRefresh,
    openAIEndpoint,
    syncOpenAIEndpoint: runtime.syncOpenAIEndpoint,
    providerSummaries: summaries,
    invalidateSessions,
    vendors,
    // Wrapped in functions for the same reason: reading needs.media() here directly would call it
    // too early.
    openRouter: () => needs.media().openRouterCatalogs,
    cancelSignIns: (provider) => modelAuth.cancelSignIns(provider),
    clearOpenAIImages: () => needs.media().openAIImages.clear(),
  })
  const providerModels = new ProviderModels({
    getModelRuntime,
    settings,
    catalogRefresh,
    vendors,
    isPluginProvider,
    cloudModels: () => needs.media().cloudModels,
  })
  const choices = new ModelChoices({
    getModelRuntime,
    settings,
    isEnabled: providerEnabled,
    catalogRefresh,
    agentSettings,
    codingAgents: needs.codingAgents,
  })

  // The project list is read through a function, so projects added later are seen as well.
  const usage = new UsageIndex(() => projects.list(), needs.conversationFolder)

  return {
    usage,
    settings,
    agentSettings,
    openAIEndpoint,
    vendorKeys,
    providerEnabled,
    catalogRefresh,
    getModelRuntime,
    modelAuth,
    providerSummaries: summaries,
    connections,
    providerModels,
    choices,

    /** Whether a vendor's own connection has a key and hasn't moved to its plugin. */
    usesBuiltInKey(provider: string) {
      const vendor = findVendor(vendors, provider)
      // An unknown provider gives false, and so does a retired vendor even if its old key is still
      // stored.
      return vendor !== undefined && !vendor.retired && vendor.keys.get().configured
    },

    /** For a change of the installed plugins or their keys. */
    syncPluginProviders() {
      // Before the runtime's first use there is nothing to update: the first getModelRuntime call
      // will sync with whatever plugins exist by then. Returning here also keeps a plugin change
      // from loading the slow runtime.
      if (!hasPluginProviders) return
      // Inside a shorthand method this name means the function above, not the method itself, so it
      // doesn't recurse. Sessions are invalidated only if a provider really changed.
      syncPluginProviders().then(
        (hasChanged) => hasChanged && invalidateSessions(),
        (error: unknown) => needs.warn("Could not update the plugins' model providers", error),
      )
    },

    async pluginProviderIcon(provider: string) {
      // Waits for the plugins' providers to join; otherwise an icon asked for early could be
      // missed.
      await getModelRuntime()
      return pluginProviders.iconFile(provider)
    },

    /** Must run before any model is looked up. */
    migrateProviderIds: () => migrateAzureProviderId(agentDirectory, dataDirectory),

    /** A damaged file is logged and left as it is: it must not keep the projects from opening. */
    async load(warn: (error: unknown, message: string) => void) {
      await removeLeftLocks(agentDirectory).catch((error: unknown) =>
        warn(error, "Could not remove old locks of the agent's folder"),
      )
      // Each load catches its own error, so one damaged file can't reject the whole and the others
      // still load. Key stores of retired vendors are skipped; a store's name may match either the
      // vendor's id or its kind.
      await Promise.all([
        settings.load().catch((error: unknown) => warn(error, 'Could not load model preferences')),
        openAIEndpoint.load().catch((error: unknown) => warn(error, 'Could not load the OpenAI endpoint')),
        ...Object.entries(vendorKeys)
          .filter(([name]) => !vendors.find(({ id, kind }) => id === name || kind === name)?.retired)
          .map(([name, store]) =>
            store.load().catch((error: unknown) => warn(error, `Could not load the ${name} key file`)),
          ),
      ])
    },

    routes(server: HttpServer) {
      providerRoutes(server, {
        providerSummaries: summaries,
        connections,
        providerModels,
        openAIEndpoint,
        modelAuth,
        streams,
        // The switch is read when a recheck is requested, so it reflects the current setting and
        // not the one at start-up.
        recheckCodexImages: () => codexImages.recheck(providerEnabled('codex-cli')),
        isPluginProvider,
      })
      vendorRoutes(server, { vendors, vendorKeys, catalogRefresh })
      modelRoutes(server, { choices, onboarding, providerSummaries: summaries, projects })
      registerUsageRoutes(server, usage, summaries)
    },

    async close() {
      // The refresh and the sign-ins both work on the runtime, so they are stopped before it is
      // closed.
      catalogRefresh.close()
      modelAuth.close()
      await runtime.close()
    },
  }
}
