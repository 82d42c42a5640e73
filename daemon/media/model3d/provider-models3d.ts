import { resolveModel3D, resolveModel3DConnection } from '#shared/media/generation-config.ts'
import type { MediaProviderStatus } from '#shared/media/media-catalog.ts'
import type {
  Model3DBalance,
  Model3DCatalog,
  Model3DCatalogEntry,
  Model3DRig,
} from '#shared/media/model3d/model3d-catalog.ts'
import {
  MODEL3D_CONNECTION_ID,
  MODEL3D_PROTOCOLS,
  type AnimationAction,
  type Model3DOperation,
  type Model3DProtocol,
} from '#shared/media/model3d/model3d-operations.ts'
import {
  isNative3DProvider,
  MODEL_3D_PRESETS,
  NATIVE_3D_PROVIDER_NAMES,
  type Native3DProvider,
  type NativeModel3D,
} from '#shared/media/model3d/model3d-presets.ts'
import { customModel3D, model3DModel, type Model3DUsageSettings } from '#shared/models/custom-models/index.ts'
import type { CustomProviderSettings } from '#shared/models/custom-provider.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import {
  customMediaSource,
  type CustomMediaSource,
} from '../../models/custom-providers/custom-media-source.ts'
import { emptyStatus, pluginSource, type PluginProviderListing } from '../media-catalog.ts'
import { Model3DGenerationError } from '../media-error.ts'
import type { CloudModelsClient } from './cloud-models/index.ts'
import type {
  GeneratedModel3D,
  Model3DAnimationInput,
  Model3DClient,
  Model3DGenerationInput,
} from './model3d.ts'

const ALL_HIDDEN = 'Enable 3D models in Models.'
/** Tells the person's own key from the account's free allowance with the same vendor. */
const CATALOG_NAMES = { ...NATIVE_3D_PROVIDER_NAMES, hyper3d: 'Hyper3D · API key' }

/** The built-in clients of Meshy, Tripo and Hyper3D. */
export interface Model3DVendors {
  /** The client that runs on the vendor's own stored key, and whether there is one. */
  native(provider: Native3DProvider): { generator: Model3DClient; configured: boolean }
  /** A new client of the protocol, for one model of a custom provider. */
  custom(
    protocol: Model3DProtocol,
    connection: CustomModel3DConnection,
    isEnabled: () => boolean,
  ): Model3DClient
}

export interface CustomModel3DConnection extends CustomMediaSource {
  settings: Model3DUsageSettings
}

export interface Plugin3DProvider extends PluginProviderListing<Model3DCatalogEntry> {
  /** The one entry that retextures, remeshes or animates. */
  processing?: Model3DCatalogEntry
}

/** Plugins' 3D providers. Their ids begin with "plugin.". */
export interface Model3DPlugins {
  model3DProviders(): Promise<Plugin3DProvider[]>
  waitingForKey(kind: '3d'): Promise<MediaProviderStatus[]>
  generate3D(
    model: Model3DCatalogEntry,
    input: Model3DGenerationInput,
    signal?: AbortSignal,
  ): Promise<GeneratedModel3D>
  animate3D(
    model: Model3DCatalogEntry,
    input: Model3DAnimationInput,
    signal?: AbortSignal,
  ): Promise<GeneratedModel3D>
  animationActions(
    model: Model3DCatalogEntry,
    rig?: Model3DRig,
    signal?: AbortSignal,
  ): Promise<AnimationAction[]>
  balance3D(provider: string, signal?: AbortSignal): Promise<Model3DBalance>
}

type Runtime = Parameters<typeof customMediaSource>[0] & { hasConfiguredAuth(provider: string): boolean }

export interface ProviderModels3DOptions {
  runtime: () => Promise<Runtime>
  settings: {
    customProviderCatalog(): Promise<CustomProviderSettings[]>
    /** A vendor's presets and the person's own versions, hidden ones included. */
    models3D(provider: Native3DProvider): NativeModel3D[]
    isVisible(model: ModelRef): boolean
    defaultModel3D(): ModelRef | undefined
  }
  isEnabled: (provider: string) => boolean
  cloud: Pick<CloudModelsClient, 'catalog' | 'generate'>
  vendors: Model3DVendors
  plugins: Model3DPlugins
}

/** Lists the 3D models of every source, and sends each request to the client that serves its model. */
export class ProviderModels3D {
  #options: ProviderModels3DOptions
  /** A client lives as long as its connection stays the same, so that it can reuse the rigs that it paid for. */
  #customClients = new Map<string, { fingerprint: string; client: Model3DClient }>()

  constructor(options: ProviderModels3DOptions) {
    this.#options = options
  }

  async catalog(): Promise<Model3DCatalog> {
    const { settings, isEnabled, plugins } = this.#options
    const [customProviders, cloud, pluginProviders, waiting] = await Promise.all([
      this.#customProviders(),
      this.#cloudCatalog(),
      this.#pluginProviders(),
      plugins.waitingForKey('3d'),
    ])
    const sources = [
      ...this.#nativeProviders().map((id) => source({ id, name: CATALOG_NAMES[id] }, this.nativeModels(id))),
      ...customProviders.map((provider) =>
        source(
          provider,
          customEntries(provider).filter(({ id }) => !provider.hiddenModelIds.includes(id)),
        ),
      ),
      ...pluginProviders.map((provider) =>
        provider.problem ? pluginSource(provider) : source(provider, this.#visible(provider.models)),
      ),
    ]
    const models = [...sources.flatMap(({ models }) => models), ...cloud.models]
    const defaultModel = settings.defaultModel3D()
    const first = defaultModel && resolveModel3D(defaultModel, models)
    return {
      models: first ? [first, ...models.filter((model) => model !== first)] : models,
      providers: [
        ...sources.map(({ status }) => status),
        ...waiting.filter(({ provider }) => isEnabled(provider)),
        ...cloud.providers,
      ],
      ...(defaultModel && { defaultModel }),
    }
  }

  /** Without a reference the saved default, and only when none is saved the first entry. */
  async resolveModel(model?: ModelRef): Promise<Model3DCatalogEntry | undefined> {
    const { models, defaultModel } = await this.catalog()
    return resolveModel3D(model ?? defaultModel, models)
  }

  nativeModels(provider: Native3DProvider): Model3DCatalogEntry[] {
    const definitions = this.#options.settings.models3D(provider)
    return this.#visible(definitions.map((model) => model3DModel(provider, CATALOG_NAMES[provider], model)))
  }

  /** What processes existing models. A connection is listed even when all its generation models are hidden. */
  async operationModels(): Promise<Model3DCatalogEntry[]> {
    return [
      ...this.#nativeProviders().map(connectionEntry),
      ...(await this.#customProviders()).flatMap(customEntries),
      ...(await this.#pluginProviders()).flatMap(({ processing }) => processing ?? []),
    ]
  }

  async resolveOperationModel(
    model: ModelRef | undefined,
    operation: Model3DOperation,
  ): Promise<Model3DCatalogEntry | undefined> {
    const entry = isGeneration(operation)
      ? resolveModel3D(model, (await this.catalog()).models)
      : resolveProcessing(model, operation, await this.operationModels())
    return (entry?.operations ?? ['image']).includes(operation) ? entry : undefined
  }

  /** The client of a native or custom entry. */
  async connection(
    { provider, id }: ModelRef,
    signal?: AbortSignal,
  ): Promise<{ generator: Model3DClient; settings: Model3DUsageSettings }> {
    const found = isNative3DProvider(provider)
      ? this.#nativeConnection(provider, id)
      : await this.#customConnection({ provider, id }, signal)
    if (!found) throw connectionUnavailable()
    return found
  }

  async generate(input: Model3DGenerationInput, signal?: AbortSignal): Promise<GeneratedModel3D> {
    const { settings, cloud, plugins } = this.#options
    const { model, operation = 'image' } = input
    this.#refuseDisabled(model)
    if (isGeneration(operation) && !settings.isVisible(model))
      throw new Model3DGenerationError('The selected 3D model is hidden', 409)

    if (model.provider.startsWith('cloud-')) {
      if (operation !== 'image')
        throw new Model3DGenerationError('Cloud currently supports image-to-3D only', 400)
      return cloud.generate(input, signal)
    }
    const plugin = (await this.#pluginProviders()).find(({ id }) => id === model.provider)
    if (plugin) {
      if (plugin.problem) throw new Model3DGenerationError(plugin.problem, 409)
      const entry = isGeneration(operation)
        ? plugin.models.find(({ id }) => id === model.id)
        : plugin.processing
      if (entry?.id !== model.id)
        throw new Model3DGenerationError('The selected 3D model is unavailable', 400)
      return plugins.generate3D(entry, input, signal)
    }
    const entry = await this.resolveOperationModel(model, operation)
    if (!entry)
      throw new Model3DGenerationError('The selected connection does not support this 3D operation', 400)
    const connection = await this.connection(entry, signal)
    return connection.generator.generate(input, signal, connection.settings)
  }

  async animate(input: Model3DAnimationInput, signal?: AbortSignal): Promise<GeneratedModel3D> {
    if (input.providerModel) this.#refuseDisabled(input.providerModel)
    const entry = await this.#animationEntry(input.providerModel)
    if (isPlugin(entry)) return this.#options.plugins.animate3D(entry, input, signal)
    const { generator } = await this.connection(entry, signal)
    if (!generator.animate) throw new Model3DGenerationError('This provider has no animation API', 400)
    return generator.animate(input, signal)
  }

  async animations(signal?: AbortSignal, model?: ModelRef, rig?: Model3DRig): Promise<AnimationAction[]> {
    const entry = await this.#animationEntry(model)
    if (isPlugin(entry)) return this.#options.plugins.animationActions(entry, rig, signal)
    const { generator } = await this.connection(entry, signal)
    if (!generator.animations) throw new Model3DGenerationError('This provider has no animation library', 400)
    return generator.animations(signal, model, rig)
  }

  /** The cloud has no balance: its allowance is read through its quotas. */
  async balance(model: ModelRef, signal?: AbortSignal): Promise<Model3DBalance> {
    this.#refuseDisabled(model)
    if (isPlugin(model)) {
      if (model.id !== MODEL3D_CONNECTION_ID)
        throw new Model3DGenerationError('Plugin balances use the provider connection', 400)
      return this.#options.plugins.balance3D(model.provider, signal)
    }
    const entry = resolveModel3DConnection(model, await this.operationModels())
    if (!entry) throw connectionUnavailable()
    return (await this.connection(entry, signal)).generator.accountBalance(signal)
  }

  #nativeProviders() {
    const { vendors, isEnabled } = this.#options
    return MODEL3D_PROTOCOLS.filter((provider) => vendors.native(provider).configured && isEnabled(provider))
  }

  async #customProviders() {
    const { settings, isEnabled, runtime } = this.#options
    const providers = (await settings.customProviderCatalog()).filter(
      ({ id, models }) => isEnabled(id) && models.some(({ usages }) => usages?.['3d']),
    )
    if (providers.length === 0) return [] // asking for the runtime would load the agent framework
    const credentials = await runtime()
    return providers.filter(({ id }) => credentials.hasConfiguredAuth(id))
  }

  async #pluginProviders() {
    const { plugins, isEnabled } = this.#options
    return (await plugins.model3DProviders()).filter(({ id }) => isEnabled(id))
  }

  async #cloudCatalog(): Promise<Model3DCatalog> {
    const { cloud, isEnabled } = this.#options
    const catalog = await cloud.catalog()
    const models = this.#visible(catalog.models).filter(({ provider }) => isEnabled(provider))
    const providers = catalog.providers
      .filter(({ provider }) => isEnabled(provider))
      .map((status) => {
        const isAllHidden =
          status.state === 'ready' && !models.some(({ provider }) => provider === status.provider)
        return isAllHidden ? emptyStatus(status, ALL_HIDDEN) : status
      })
    return { models, providers }
  }

  #visible(models: Model3DCatalogEntry[]) {
    return models.filter((model) => this.#options.settings.isVisible(model))
  }

  #nativeConnection(provider: Native3DProvider, id: string) {
    const { generator, configured } = this.#options.vendors.native(provider)
    const definition =
      id === MODEL3D_CONNECTION_ID
        ? MODEL_3D_PRESETS[provider][0]
        : this.#options.settings.models3D(provider).find((model) => model.id === id)
    return configured && definition ? { generator, settings: definition.settings } : undefined
  }

  async #customConnection(model: ModelRef, signal: AbortSignal | undefined) {
    const { runtime, isEnabled, vendors } = this.#options
    const provider = (await this.#options.settings.customProviderCatalog()).find(
      ({ id }) => id === model.provider,
    )
    const settings = provider?.models.find(({ id }) => id === model.id)?.usages?.['3d']
    if (!provider || !settings) return undefined

    const mediaSource = await customMediaSource(await runtime(), provider, settings.baseUrl, signal)
    const key = JSON.stringify([model.provider, model.id])
    const fingerprint = JSON.stringify([mediaSource, settings])
    let cached = this.#customClients.get(key)
    if (cached?.fingerprint !== fingerprint) {
      const client = vendors.custom(settings.protocol, { ...mediaSource, settings }, () =>
        isEnabled(provider.id),
      )
      cached = { fingerprint, client }
      this.#customClients.set(key, cached)
    }
    return { generator: cached.client, settings }
  }

  async #animationEntry(model: ModelRef | undefined) {
    const entry = await this.resolveOperationModel(model, 'animate')
    if (!entry) throw new Model3DGenerationError('The selected 3D operation provider is unavailable', 503)
    return entry
  }

  #refuseDisabled({ provider }: ModelRef) {
    if (!this.#options.isEnabled(provider))
      throw new Model3DGenerationError('The selected 3D provider is disabled', 409)
  }
}

function source({ id, name }: { id: string; name: string }, models: Model3DCatalogEntry[]) {
  const provider = { provider: id, providerName: name }
  const status: MediaProviderStatus =
    models.length > 0 ? { ...provider, state: 'ready' } : emptyStatus(provider, ALL_HIDDEN)
  return { models, status }
}

function customEntries(provider: CustomProviderSettings): Model3DCatalogEntry[] {
  return provider.models.flatMap((model) => customModel3D(provider, model) ?? [])
}

function connectionEntry(provider: Native3DProvider): Model3DCatalogEntry {
  const name = NATIVE_3D_PROVIDER_NAMES[provider]
  const { settings } = MODEL_3D_PRESETS[provider][0]!
  const entry = model3DModel(provider, name, { id: MODEL3D_CONNECTION_ID, name, settings })
  return { ...entry, operations: entry.operations?.filter((operation) => !isGeneration(operation)) }
}

/** The default animation actions are Meshy's, so no other provider animates unless it is named. */
function resolveProcessing(
  model: ModelRef | undefined,
  operation: Model3DOperation,
  entries: Model3DCatalogEntry[],
) {
  if (!model && operation === 'animate') return entries.find(({ provider }) => provider === 'meshy')
  return resolveModel3DConnection(model, entries)
}

function isGeneration(operation: Model3DOperation) {
  return operation === 'image' || operation === 'text'
}

function isPlugin({ provider }: ModelRef) {
  return provider.startsWith('plugin.')
}

function connectionUnavailable() {
  return new Model3DGenerationError('The selected 3D connection is unavailable', 503)
}
