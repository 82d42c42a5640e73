/*
 * Registers the chat providers that plugins declare with the model runtime, and keeps what the
 * settings need to know of every declared provider. `sync` runs one at a time through a queue: it
 * collects the declarations and keys, unregisters what no longer matches, then registers what is
 * missing. `#items` holds each declared provider and `#signatures` only the registered ones. The
 * lookups read `#items` as the last sync left it, so they find nothing before the first. Model
 * discovery happens later, when the runtime calls `refreshModels`.
 */
import type { ModelRuntime, ProviderConfig } from '@earendil-works/pi-coding-agent'
import type { CustomModelApi } from '#shared/core/contracts.ts'
import type { InterfaceLocale } from '#shared/core/interface-locale.ts'
import { namedNotForChat } from '#shared/models/custom-models/index.ts'
import type { DiscoveredModel } from '#shared/models/custom-provider.ts'
import type { PluginProviderInfo, ProviderCapability } from '#shared/models/provider-views.ts'
import { automaticThinkingLevelMap } from '#shared/models/reasoning.ts'
import {
  anthropicThinkingCompat,
  customModelCatalog,
  customThinkingLevelMap,
  knownCustomModel,
  vendorsOwnModel,
  type CatalogModel,
  type CustomModelCatalog,
} from './custom-providers/custom-model-capabilities.ts'
import {
  DEFAULT_CONTEXT_WINDOW,
  DEFAULT_MAX_TOKENS,
  requestBase,
} from './custom-providers/custom-provider-validation.ts'
import { discoverProviderModels } from './provider-model-discovery/index.ts'
import { NO_KEY, literalConfigValue } from './runtime/literal-key.ts'

/** A provider as a plugin's manifest declares it; one with an interface and an address can chat. */
export interface ProviderDeclaration {
  id: string
  title: string
  /**
   * A path that `iconFile` hands out together with the plugin's root.
   */
  icon?: string
  api?: CustomModelApi
  baseUrl?: string
  /** The plugin's setting that holds the key. */
  apiKey?: string
  models?: { id: string; title?: string }[]
  discoverModels?: boolean
  /**
   * A kind counts as offered when its value is truthy, so `{ image: {} }` is enough to declare
   * images.
   */
  media?: Partial<Record<'image' | 'video' | 'audio', unknown>> & { '3d'?: { balance?: boolean } }
}

export interface ProviderPlugin {
  id: string
  version: string
  root: string
  digest: string
  providers: ProviderDeclaration[]
  isGateway: boolean
  displayName(locale: InterfaceLocale): string
  /** A text of the manifest, which may be a key of the plugin's own dictionary. */
  localize(text: string, locale: InterfaceLocale): string
  settingDescription(name: string, locale: InterfaceLocale): string | undefined
  /** What the person entered, never given to the plugin's own code. */
  secret(name: string): string | undefined
}

export interface ProviderPlugins {
  /** The plugins that are on in every project, once they are known. */
  installed(): Promise<ProviderPlugin[]>
}

interface Item {
  id: string
  plugin: ProviderPlugin
  provider: ProviderDeclaration
  /**
   * True when the key is there or none is needed; `#sync` sets it back to false if the runtime
   * refuses the provider.
   */
  configured: boolean
}

interface Registration {
  id: string
  plugin: ProviderPlugin
  provider: ChatDeclaration
  key: string
  signature: string
}

type ModelConfig = NonNullable<ProviderConfig['models']>[number]
type ChatDeclaration = ProviderDeclaration & { api: CustomModelApi; baseUrl: string }

/**
 * A declaration has no field for prices, so usage of these models is counted as free.
 */
const ZERO_COST = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 }

/** "publisher/name" and "provider" make "plugin.publisher.name.provider". */
export function pluginModelProviderId(pluginId: string, providerId: string): string {
  return `plugin.${pluginId.replace('/', '.')}.${providerId}`
}

/** Makes the chat providers of plugins providers of the model runtime, and knows the others for the settings. */
export class PluginModelProviders {
  #plugins: ProviderPlugins
  #items = new Map<string, Item>()
  /** What each provider was registered with: any change registers it anew. */
  #signatures = new Map<string, string>()
  /**
   * The last models found over the network, which answer a refresh that may not use it.
   */
  #discovered = new Map<string, ModelConfig[]>()
  /**
   * The end of the chain of syncs. Two at once could both find a provider missing and register it
   * twice.
   */
  #queue: Promise<unknown> = Promise.resolve()

  constructor(plugins: ProviderPlugins) {
    this.#plugins = plugins
  }

  has(id: string): boolean {
    return this.#items.has(id)
  }

  list(): Item[] {
    return [...this.#items.values()]
  }

  title(id: string, locale: InterfaceLocale): string | undefined {
    const item = this.#items.get(id)
    return item?.plugin.localize(item.provider.title, locale)
  }

  info(id: string, locale: InterfaceLocale): PluginProviderInfo | undefined {
    const item = this.#items.get(id)
    if (!item) return undefined
    const { plugin, provider } = item
    // Stays undefined without a key setting, so the hint is then left out of the result.
    const keyHint = provider.apiKey && plugin.settingDescription(provider.apiKey, locale)
    return {
      id: plugin.id,
      ...(provider.media?.['3d']?.balance && { model3dBalance: true }),
      name: plugin.displayName(locale),
      ...(provider.baseUrl && { baseUrl: provider.baseUrl }),
      ...(provider.apiKey && { keySetting: provider.apiKey }),
      ...(keyHint && { keyHint }),
      ...(provider.icon && { icon: plugin.digest }),
      ...(plugin.isGateway && { gateway: true }),
    }
  }

  iconFile(id: string): { root: string; path: string } | undefined {
    const item = this.#items.get(id)
    return item?.provider.icon ? { root: item.plugin.root, path: item.provider.icon } : undefined
  }

  capabilities(id: string): ProviderCapability[] {
    const provider = this.#items.get(id)?.provider
    // The fixed list sets the order of the result, whatever the order in the manifest.
    const media = (['image', 'video', 'audio', '3d'] as const).filter((kind) => provider?.media?.[kind])
    return provider?.api ? ['language', ...media] : media
  }

  /** Syncs the runtime with the installed plugins and their keys. Returns the providers that changed. */
  sync(runtime: ModelRuntime | Promise<ModelRuntime>): Promise<string[]> {
    // The runtime is awaited inside the queued step, so one that fails to start fails this sync
    // only.
    const result = this.#queue.then(async () => this.#sync(await runtime))
    // The queue swallows the failure so that later syncs still run; the caller receives it through
    // `result`.
    this.#queue = result.catch(() => {})
    return result
  }

  /**
   * Waits for the syncs queued up to this call and does not reject when one of them failed.
   */
  async settled(): Promise<void> {
    await this.#queue
  }

  async #sync(runtime: ModelRuntime): Promise<string[]> {
    const catalog = customModelCatalog(runtime.getModels())
    const items = new Map<string, Item>()
    const wanted = new Map<string, Registration>()
    for (const plugin of await this.#plugins.installed()) {
      for (const provider of plugin.providers) {
        const id = pluginModelProviderId(plugin.id, provider.id)
        // `NO_KEY` stands for a provider that needs no key, while undefined means that the person
        // has yet to enter one.
        const key = provider.apiKey ? plugin.secret(provider.apiKey) : NO_KEY
        items.set(id, { id, plugin, provider, configured: key !== undefined })
        // Such providers remain in `items` for the settings but are kept out of the runtime.
        if (!key || !canChat(provider)) continue
        // Covers all that the registration depends on: a new plugin version, an edited declaration
        // or another key each gives a different text.
        const signature = JSON.stringify([plugin.id, plugin.version, provider, key])
        wanted.set(id, { id, plugin, provider, key, signature })
      }
    }
    // Replaced in one step once all plugins are read, so lookups see either the old set or the
    // new. It comes before registering, because a refusal below corrects the new items.
    this.#items = items

    const changed = new Set<string>()
    for (const [id, signature] of this.#signatures) {
      if (wanted.get(id)?.signature === signature) continue
      runtime.unregisterProvider(id) // registering over it would keep fields that the new config omits
      this.#signatures.delete(id)
      // These models were found with the old key or address, so they must not answer for the next
      // registration.
      this.#discovered.delete(id)
      changed.add(id)
    }
    for (const [id, registration] of wanted) {
      // What is still in `#signatures` after the loop above is unchanged and stays registered.
      if (this.#signatures.has(id)) continue
      try {
        runtime.registerProvider(id, this.#config(runtime, registration, catalog))
        // Recorded only after the runtime has accepted the provider, so a refused one is tried
        // again at the next sync.
        this.#signatures.set(id, registration.signature)
        changed.add(id)
      } catch {
        items.get(id)!.configured = false // one that the runtime refuses must not keep the others out
      }
    }
    return [...changed]
  }

  #config(runtime: ModelRuntime, registration: Registration, catalog: CustomModelCatalog): ProviderConfig {
    const { id, plugin, provider, key, signature } = registration
    // The runtime holds a single name for each model, so English is used here; `title` translates
    // a provider's name for the interface.
    const listed = (provider.models ?? []).map((model) =>
      listedModel(model.id, plugin.localize(model.title ?? model.id, 'en'), provider.api, catalog),
    )
    const config: ProviderConfig = {
      name: plugin.localize(provider.title, 'en'),
      baseUrl: requestBase(provider.api, provider.baseUrl),
      api: provider.api,
      apiKey: literalConfigValue(key),
      models: listed,
    }
    if (!provider.discoverModels) return config
    // Called by the runtime after registration, so it works with the key and declaration captured
    // here.
    config.refreshModels = async ({ allowNetwork, signal }) => {
      if (!allowNetwork) return this.#discovered.get(id) ?? listed
      const models = await this.#discover(runtime, provider, key, listed)
      // A sync may have replaced or removed the provider during discovery. Comparing signatures
      // keeps models found with an old key from being remembered under the new one; the caller
      // still receives them.
      const isCurrent = !signal.aborted && this.#signatures.get(id) === signature
      if (isCurrent) this.#discovered.set(id, models)
      return models
    }
    return config
  }

  async #discover(runtime: ModelRuntime, provider: ChatDeclaration, key: string, listed: ModelConfig[]) {
    const { api, baseUrl } = provider
    // Built anew, because the runtime's models may have changed since registration.
    const catalog = customModelCatalog(runtime.getModels())
    const authentication = provider.apiKey
      ? { authentication: 'api_key', apiKey: key }
      : { authentication: 'none' }
    const found = await discoverProviderModels({ api, baseUrl, ...authentication }, { catalog })
    // Declared models come first and keep their place. With `listed` declared and `local` found,
    // the result is `listed`, `local`; a found model with a declared id takes over its entry but
    // keeps the declared name.
    const models = new Map(listed.map((model) => [model.id, model]))
    for (const model of found.models.filter((each) => isForChat(each, api)))
      models.set(model.id, discoveredConfig(model, models.get(model.id)?.name, api, catalog))
    return [...models.values()]
  }
}

function canChat(provider: ProviderDeclaration): provider is ChatDeclaration {
  return provider.api !== undefined && provider.baseUrl !== undefined
}

/**
 * A model with stated usages must include language. One that states none is judged by its name, so
 * `text-embedding-1` is left out, except under the Google interface, where silence rules it out.
 */
function isForChat({ id, usages }: DiscoveredModel, api: CustomModelApi): boolean {
  if (usages.language) return true
  const saysNothing = Object.keys(usages).length === 0
  return api !== 'google-generative-ai' && saysNothing && !namedNotForChat(id)
}

/** A model that the manifest names, completed by what is known of its id. */
function listedModel(
  id: string,
  name: string,
  api: CustomModelApi,
  catalog: CustomModelCatalog,
): ModelConfig {
  const known = knownCustomModel(id, api, catalog)
  // `known` supplies reasoning, while limits and image input are taken only from `original`;
  // without it the defaults and plain text apply.
  const original = vendorsOwnModel(id, api, catalog)
  // Also caps the output: a window of 8,000 tokens with a limit of 16,000 gives `maxTokens` 8,000.
  const contextWindow = original?.contextWindow ?? DEFAULT_CONTEXT_WINDOW
  const thinkingLevelMap = customThinkingLevelMap(known, api)
  return {
    id,
    name,
    api,
    reasoning: known?.reasoning ?? false,
    input: original?.input.includes('image') ? ['text', 'image'] : ['text'],
    cost: ZERO_COST,
    contextWindow,
    maxTokens: Math.min(contextWindow, original?.maxTokens ?? DEFAULT_MAX_TOKENS),
    ...(thinkingLevelMap && { thinkingLevelMap }),
    ...chatCompat(api, known),
  }
}

/**
 * Unlike `listedModel`, takes limits, images and reasoning from what discovery found; the catalog
 * serves only for compatibility settings.
 */
function discoveredConfig(
  model: DiscoveredModel,
  listedName: string | undefined,
  api: CustomModelApi,
  catalog: CustomModelCatalog,
): ModelConfig {
  const thinkingLevelMap = automaticThinkingLevelMap(model.reasoningCapabilities)
  return {
    id: model.id,
    name: listedName ?? model.name,
    api,
    reasoning: model.reasoning,
    input: model.supportsImages ? ['text', 'image'] : ['text'],
    cost: ZERO_COST,
    contextWindow: model.contextWindow,
    maxTokens: model.maxTokens,
    ...(thinkingLevelMap && { thinkingLevelMap }),
    ...chatCompat(api, knownCustomModel(model.id, api, catalog), model.reportedAdaptiveThinking),
  }
}

function chatCompat(api: CustomModelApi, known: CatalogModel | undefined, reportedAdaptive?: boolean) {
  // An endpoint may know reasoning and yet not OpenAI's developer role.
  if (api === 'openai-completions') return { compat: { supportsDeveloperRole: false } }
  // May be undefined; the callers spread the result, which then adds no field.
  const compat = anthropicThinkingCompat(api, known, reportedAdaptive)
  return compat && { compat }
}
