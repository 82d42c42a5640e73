/*
 * Carries out requests to connect, switch, change or remove a provider as ordered writes to the
 * settings store and the model runtime. Methods that take a provider's id refuse an unsuitable one
 * with a RequestError before they write. Saving and removing pass the settings store a callback
 * that reloads the runtime and changes the key, so a failure in it reaches their catch block,
 * which reloads the runtime again and rethrows. When they succeed, both invalidate the sessions.
 * The class holds nothing but its options and asks for the runtime again in each method that needs
 * it.
 */
import { randomUUID } from 'node:crypto'
import type { ModelRuntime } from '@earendil-works/pi-coding-agent'
import type { ResponsesTransportMode } from '#shared/core/contracts.ts'
import { withCode } from '#shared/core/known-errors.ts'
import { isRecord } from '#shared/core/record.ts'
import { OPENAI_DEFAULT_BASE_URL } from '#shared/media/openai-images.ts'
import type { CustomProviderSettings, ModelDiscoveryResult } from '#shared/models/custom-provider.ts'
import type { ProviderSummary } from '#shared/models/provider-views.ts'
import { RequestError } from '../core/http/error-reply.ts'
import { customModelCatalog } from './custom-providers/custom-model-capabilities.ts'
import { normalizeCustomProvider, withVendorsLimits } from './custom-providers/custom-provider-validation.ts'
import { discoverProviderModels, type OpenRouterCatalogs } from './provider-model-discovery/index.ts'
import type { ProviderModelSettingsStore } from './provider-settings/index.ts'
import { NO_KEY, literalConfigValue } from './runtime/literal-key.ts'
import type { ModelCatalogRefresh } from './runtime/model-catalog-refresh.ts'
import type { ModelEndpointSettingsStore } from './runtime/model-endpoint-settings.ts'
import { findVendor, switchedTogether, type VendorConnection } from './vendors/vendor-connections.ts'

interface ProviderConnectionsOptions {
  getModelRuntime: () => Promise<ModelRuntime>
  settings: ProviderModelSettingsStore
  catalogRefresh: Pick<ModelCatalogRefresh, 'invalidate'>
  openAIEndpoint: ModelEndpointSettingsStore
  /**
   * Each endpoint update in this class is followed by this call; in a rollback, a reload comes
   * between the two.
   */
  syncOpenAIEndpoint: (runtime: ModelRuntime) => Promise<void>
  providerSummaries: () => Promise<ProviderSummary[]>
  /** Lets the next turn of every conversation begin with the new settings. */
  invalidateSessions: () => void
  openRouter: () => OpenRouterCatalogs
  vendors: readonly VendorConnection[]
  cancelSignIns: (provider: string) => void
  /** Returns a function that rolls the image settings back. */
  clearOpenAIImages: () => Promise<() => Promise<void>>
}

/** Connects, changes and removes providers, in the model runtime and in the settings beside it. */
export class ProviderConnections {
  #options: ProviderConnectionsOptions

  constructor(options: ProviderConnectionsOptions) {
    this.#options = options
  }

  async setEnabled(id: string, enabled: boolean): Promise<ProviderSummary> {
    const { providerSummaries, settings, catalogRefresh, vendors } = this.#options
    const provider = (await providerSummaries()).find((each) => each.id === id)
    if (!provider) throw new RequestError(404, 'Provider not found')
    // These ids and managed providers skip the connection check below, so they can be switched
    // while `configured` is false.
    const needsNoConnection = ['codex-cli', 'hyper3d', 'cloud-hyper3d'].includes(id) || provider.managed
    if (!provider.configured && !needsNoConnection)
      throw withCode(
        'provider_not_connected',
        new RequestError(400, 'Connect the provider before enabling it'),
      )
    await settings.setEnabled(switchedTogether(id, vendors), enabled)
    catalogRefresh.invalidate(id)
    // The summary was read before the write, so `enabled` is replaced by hand; the other fields
    // are as they stood then.
    return { ...provider, enabled }
  }

  async customProvider(id: string): Promise<CustomProviderSettings> {
    const { settings } = this.#options
    // Building the catalog needs the model runtime, so the settings are asked first whether the id
    // is a custom one.
    const provider = settings.isCustom(id)
      ? await settings.customProvider(id, await this.#catalog())
      : undefined
    if (!provider) throw new RequestError(404, 'Custom provider not found')
    return provider
  }

  createCustomProvider(value: unknown): Promise<CustomProviderSettings> {
    // The id is made here and not taken from the value, so creating a provider can't overwrite a
    // saved one.
    return this.#saveCustomProvider(`custom-${randomUUID()}`, value)
  }

  async updateCustomProvider(id: string, value: unknown): Promise<CustomProviderSettings> {
    this.#requireCustom(id)
    return this.#saveCustomProvider(id, value)
  }

  /** A saved provider's own key serves to list its models; it never leaves the service for another host. */
  async discover(value: unknown): Promise<ModelDiscoveryResult> {
    // Only a value with a `providerId` can borrow a saved key. Anything else, even a value that
    // isn't a record, goes to discovery as it came.
    const connection = isRecord(value) && value.providerId !== undefined ? await this.#withKey(value) : value
    return discoverProviderModels(connection, {
      catalog: await this.#catalog(),
      openRouter: this.#options.openRouter(),
    })
  }

  async removeCustomProvider(id: string): Promise<void> {
    this.#requireCustom(id)
    await this.remove(id)
  }

  /** Removes a provider. Its key is cleared last, so that an earlier failure can be rolled back completely. */
  async remove(id: string): Promise<void> {
    const { settings, catalogRefresh, openAIEndpoint, syncOpenAIEndpoint, vendors } = this.#options
    const runtime = await this.#options.getModelRuntime()
    const vendor = findVendor(vendors, id)
    if (vendor?.retired) throw new RequestError(409, vendor.retired)
    // The runtime forgets a custom provider that the person took out of its file; the key is still there.
    const isKnown = runtime.getProvider(id) !== undefined || settings.isCustom(id)
    // An `elevenlabs` vendor, like an id without a vendor, must be known to the runtime or the
    // settings. Other vendors pass without that.
    if ((!vendor || vendor.kind === 'elevenlabs') && !isKnown)
      throw new RequestError(404, 'Model provider not found')

    // From here on state changes, so the checks that can refuse the request have to stay above.
    this.#options.cancelSignIns(id)
    catalogRefresh.invalidate(id)
    // Holds the address that a rollback puts back. It is undefined for other ids, and then both
    // endpoint updates below are skipped.
    const endpoint = id === 'openai' ? openAIEndpoint.override() : undefined
    let restoreImages: (() => Promise<void>) | undefined
    try {
      await settings.removeProviderSettings(id, async () => {
        await reload(runtime)
        if (endpoint) await openAIEndpoint.update(OPENAI_DEFAULT_BASE_URL)
        await syncOpenAIEndpoint(runtime)
        // The undo function exists only once this step has finished. After an earlier failure
        // `restoreImages` is still undefined, and the catch block leaves the images alone.
        if (id === 'openai') restoreImages = await this.#options.clearOpenAIImages()
        await (vendor ? vendor.keys.clear() : runtime.logout(id))
      })
    } catch (error) {
      await restoreImages?.()
      if (endpoint) await openAIEndpoint.update(endpoint)
      // No provider is named, so errors that the runtime lists for single providers are ignored
      // and the original error is the one rethrown. The sync follows the reload, as it does in the
      // callback.
      await reload(runtime)
      await syncOpenAIEndpoint(runtime)
      throw error
    }
    this.#options.invalidateSessions()
  }

  async setOpenAIEndpoint(baseUrl: string): Promise<{ baseUrl: string }> {
    // Fetched before the update, so that a runtime that can't be had leaves the saved endpoint
    // unchanged.
    const runtime = await this.#options.getModelRuntime()
    const endpoint = await this.#options.openAIEndpoint.update(baseUrl)
    await this.#options.syncOpenAIEndpoint(runtime)
    return endpoint
  }

  async responsesTransport(id: string): Promise<{ mode: ResponsesTransportMode }> {
    const { getModelRuntime, settings } = this.#options
    const models = (await getModelRuntime()).getModels(id)
    // One model with the Responses API is enough. The saved settings are read last, for a custom
    // provider whose models the runtime doesn't list.
    const isSupported =
      id === 'openai' ||
      models.some(({ api }) => api === 'openai-responses') ||
      (await settings.customProvider(id))?.api === 'openai-responses'
    if (!isSupported) throw new RequestError(404, 'Responses provider not found')
    return { mode: settings.responsesTransport(id) }
  }

  async setResponsesTransport(id: string, mode: ResponsesTransportMode) {
    // Called for its 404 alone; the mode it returns is dropped, and the new one is read back after
    // the write.
    await this.responsesTransport(id)
    await this.#options.settings.setResponsesTransport(id, mode)
    return { mode: this.#options.settings.responsesTransport(id) }
  }

  async #saveCustomProvider(id: string, value: unknown): Promise<CustomProviderSettings> {
    const { getModelRuntime, settings } = this.#options
    const runtime = await getModelRuntime()
    const catalog = await this.#catalog()
    const input = normalizeCustomProvider(value, catalog)
    const current = await settings.customProvider(id, catalog)
    // A missing key is accepted only when the saved provider already used a key and the runtime
    // still has it. A new provider has no saved entry, so it must bring one.
    if (input.authentication === 'api_key' && !input.apiKey) {
      if (current?.authentication !== 'api_key' || !runtime.hasConfiguredAuth(id))
        throw withCode('api_key_required', new Error('API key is required'))
    }
    const saved = new Set(current?.models.map((model) => model.id))
    // Vendor limits are applied only to models that are new to this provider, so limits a person
    // changed on a saved model survive. With `a` saved and `a` and `b` sent, only `b` is adjusted.
    input.models = input.models?.map((model) =>
      saved.has(model.id) ? model : withVendorsLimits(model, catalog),
    )
    // Stays undefined when the stored key is to be kept, and the sign-in below is then skipped.
    // Without authentication, NO_KEY is signed in instead.
    const key = input.authentication === 'none' ? NO_KEY : input.apiKey
    try {
      await settings.saveCustomProvider(id, input, async () => {
        // Naming the provider makes `reload` throw that provider's own error, which fails the save
        // before the key is touched.
        await reload(runtime, id)
        if (key) await signInWithKey(runtime, id, key)
      })
    } catch (error) {
      await reload(runtime)
      throw error
    }
    this.#options.invalidateSessions()
    return this.customProvider(id)
  }

  async #withKey(connection: Record<string, unknown>) {
    const { settings, getModelRuntime } = this.#options
    const id = typeof connection.providerId === 'string' ? connection.providerId : ''
    const saved = await settings.customProvider(id)
    if (!saved) throw new RequestError(404, 'Custom provider not found')
    const { authentication, apiKey, baseUrl } = connection
    const hasKey = typeof apiKey === 'string' && apiKey.trim() !== ''
    // An origin is scheme, host and port: another path still matches, another port doesn't. An
    // address that can't be parsed gives undefined and never matches.
    const isSameHost = URL.parse(String(baseUrl))?.origin === new URL(saved.baseUrl).origin
    // The connection goes back unchanged unless it asks for a key, brings none, the saved provider
    // uses one and the origin is the same.
    if (authentication !== 'api_key' || hasKey || saved.authentication !== 'api_key' || !isSameHost)
      return connection
    return { ...connection, apiKey: (await (await getModelRuntime()).getAuth(id))?.auth.apiKey }
  }

  #requireCustom(id: string) {
    if (!this.#options.settings.isCustom(id)) throw new RequestError(404, 'Custom provider not found')
  }

  async #catalog() {
    return customModelCatalog((await this.#options.getModelRuntime()).getModels())
  }
}

/** Makes the runtime reload its files, without network requests. */
export async function reload(runtime: ModelRuntime, provider?: string): Promise<void> {
  const { errors } = await runtime.refresh({
    ...(provider && { providers: [provider] }),
    allowNetwork: false,
  })
  // Without a provider the listed errors are dropped, so callers that need to notice a failure
  // must pass its id.
  const error = provider && errors.get(provider)
  if (error) throw error
}

async function signInWithKey(runtime: ModelRuntime, provider: string, key: string) {
  // The runtime's login is interactive; answering its prompt with the key at hand lets it finish
  // without a person.
  await runtime.login(provider, 'api_key', { prompt: async () => literalConfigValue(key), notify: () => {} })
}
