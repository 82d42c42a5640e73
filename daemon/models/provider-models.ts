/*
 * Builds the list of one provider's models for its settings page and carries out the changes made
 * there. There are three kinds of provider, each with its own view: native 3D vendors, whose
 * models come from the settings and presets, cloud providers, read from a snapshot, and those of
 * the model runtime. A change is checked first, then saved in the settings, and for runtime
 * providers usually followed by a reload, as their view is read from the runtime. Each public
 * method ends by building the view anew, so the caller gets the state after the change.
 */
import type { Api, Model } from '@earendil-works/pi-ai'
import type { ModelRuntime } from '@earendil-works/pi-coding-agent'
import { withCode } from '#shared/core/known-errors.ts'
import type { CloudCatalog, CloudModel } from '#shared/media/model3d/cloud-models.ts'
import {
  MODEL_3D_CATALOG_DOCS,
  MODEL_3D_CATALOG_REVIEWED,
  NATIVE_3D_PROVIDER_NAMES,
  isNative3DProvider,
  model3DPreset,
  normalizeNativeModel3D,
  type Native3DProvider,
} from '#shared/media/model3d/model3d-presets.ts'
import { modelUsageList } from '#shared/models/custom-models/index.ts'
import type { CustomProviderModel } from '#shared/models/custom-provider.ts'
import type { ProviderModelEntry, ProviderModelsView } from '#shared/models/provider-views.ts'
import { supportedReasoningLevels } from '#shared/models/reasoning.ts'
import { RequestError } from '../core/http/error-reply.ts'
import { customModelCatalog } from './custom-providers/custom-model-capabilities.ts'
import { normalizeCustomProviderModel } from './custom-providers/custom-provider-validation.ts'
import { reload } from './provider-connections.ts'
import type { ProviderModelSettingsStore } from './provider-settings/index.ts'
import type { ModelCatalogRefresh } from './runtime/model-catalog-refresh.ts'
import { findVendor, type VendorConnection } from './vendors/vendor-connections.ts'

interface ProviderModelsOptions {
  getModelRuntime: () => Promise<ModelRuntime>
  settings: ProviderModelSettingsStore
  catalogRefresh: ModelCatalogRefresh
  vendors: readonly VendorConnection[]
  /** Providers of plugins, which are set up on the plugin's page. */
  isPluginProvider: (provider: string) => boolean
  /**
   * A function, called only once a provider's id begins with `cloud-`.
   */
  cloudModels: () => CloudModels
}

export interface CloudModels {
  hasProvider(id: string): boolean
  refresh(): Promise<void>
  catalogSnapshot(): CloudCatalog
}

const CLOUD_NOTICE =
  'Models and generation options are managed by Brivalto. You can choose which models to show.'
const PRESETS_NOTICE =
  `Official presets · reviewed ${MODEL_3D_CATALOG_REVIEWED}. No model-list API; new versions arrive with app ` +
  'updates or can be added manually. Key access is determined by the provider.'

/** The models of one provider, as its settings page shows and changes them. */
export class ProviderModels {
  #options: ProviderModelsOptions

  constructor(options: ProviderModelsOptions) {
    this.#options = options
  }

  /** Answers from what is known; a refresh that is due runs on in the background. */
  async list(provider: string): Promise<ProviderModelsView> {
    const runtime = await this.#require(provider)
    // Not awaited: the view below shows the catalog as it is now and can say that a refresh is
    // running.
    this.#options.catalogRefresh.schedule(runtime, [provider])
    return this.#view(runtime, provider)
  }

  async refresh(provider: string): Promise<ProviderModelsView> {
    const { getModelRuntime, catalogRefresh } = this.#options
    const runtime = await getModelRuntime()
    // Stands in for `#require` here: a provider that can't be refreshed is refused with a 400,
    // whether or not it exists.
    if (!catalogRefresh.canRefresh(runtime, provider)) {
      throw new RequestError(
        400,
        'Connect and enable a built-in provider to refresh its catalog. Network access must be enabled.',
      )
    }
    // Awaited, unlike in `list`, so the view already holds the refreshed catalog.
    await catalogRefresh.refresh(runtime, provider, true)
    return this.#view(runtime, provider)
  }

  async setVisibility(provider: string, ids: string[], visible: boolean): Promise<ProviderModelsView> {
    const runtime = await this.#require(provider)
    const { models } = await this.#view(runtime, provider)
    const listed = new Map(models.map((model) => [model.id, model]))
    // One unknown id refuses the whole request before anything is saved. It also makes the lookup
    // with `!` below sound.
    if (!ids.every((id) => listed.has(id))) throw new RequestError(400, 'Model not found')
    // Only showing a model needs a use, and only for custom providers; hiding one is possible
    // without.
    if (visible && this.#options.settings.isCustom(provider) && ids.some((id) => hasNoUse(listed.get(id)!)))
      throw withCode(
        'model_without_use',
        new RequestError(400, 'Assign a use to the model before enabling it'),
      )
    await this.#options.settings.setVisibility(provider, ids, visible)
    return this.#view(runtime, provider)
  }

  async add(provider: string, value: unknown): Promise<ProviderModelsView> {
    const { settings } = this.#options
    const runtime = await this.#require(provider)
    // The view already knows whether models can be added and which interface and address a new one
    // takes by default, so `add` relies on it and doesn't work them out again.
    const { canAddCustomModel, models, defaultApi, defaultBaseUrl } = await this.#view(runtime, provider)
    if (!canAddCustomModel) throw new RequestError(400, 'Custom models require an API key connection')
    // Called after the value is normalized, because only then is the final id known, and before
    // the first save, so a refused model leaves nothing behind.
    const refuseKnown = (isKnown: boolean) => {
      if (isKnown)
        throw withCode('model_id_taken', new RequestError(409, 'A model with this ID already exists'))
    }
    if (isNative3DProvider(provider)) {
      const model = normalizeNativeModel3D(provider, value)
      refuseKnown(models.some(({ id }) => id === model.id))
      await settings.saveModel3D(provider, model, true)
    } else {
      const catalog = customModelCatalog(runtime.getModels())
      const model = normalizeCustomProviderModel(value, defaultApi, defaultBaseUrl, catalog)
      // Asks the runtime and not the view's list, so a model that the runtime knows but the view
      // leaves out counts as taken too.
      refuseKnown(runtime.getModel(provider, model.id) !== undefined)
      // The order matters: the model is saved, then made visible, and only then is the provider
      // reloaded, so that the view below reads a runtime that knows the new model.
      await settings.addCustomModel(provider, model)
      await settings.setVisibility(provider, [model.id], true)
      await reload(runtime, provider)
    }
    return this.#view(runtime, provider)
  }

  /**
   * Changes a 3D model that is already listed. The id in the value must be the one being edited,
   * otherwise saving would store the model under another id. Unlike `add`, this asks for no
   * configured key.
   */
  async edit3D(provider: string, id: string, value: unknown): Promise<ProviderModelsView> {
    const { settings, getModelRuntime } = this.#options
    if (!isNative3DProvider(provider))
      throw new RequestError(400, 'Use the custom provider editor for this connection')
    if (!settings.models3D(provider).some((model) => model.id === id))
      throw new RequestError(404, '3D model not found')
    const model = normalizeNativeModel3D(provider, value)
    if (model.id !== id)
      throw new RequestError(400, 'Model IDs cannot be renamed. Add a new version instead.')
    await settings.saveModel3D(provider, model)
    return this.#view(await getModelRuntime(), provider)
  }

  /**
   * Works only for ids with an official preset. It calls the same removal as `remove`, with a last
   * argument that sets the two apart.
   */
  async resetOfficial3D(provider: string, id: string): Promise<ProviderModelsView> {
    const { settings, getModelRuntime } = this.#options
    if (!isNative3DProvider(provider) || !model3DPreset(provider, id))
      throw new RequestError(404, 'Official model not found')
    await settings.removeModel3D(provider, id, true)
    return this.#view(await getModelRuntime(), provider)
  }

  async remove(provider: string, id: string): Promise<ProviderModelsView> {
    const { settings, getModelRuntime } = this.#options
    const runtime = await getModelRuntime()
    // 3D models come from the settings, so removing one needs neither a provider in the runtime
    // nor a reload.
    if (isNative3DProvider(provider)) await settings.removeModel3D(provider, id)
    else {
      if (!runtime.getProvider(provider)) throw new RequestError(404, 'Provider not found')
      await settings.removeCustomModel(provider, id)
      await reload(runtime, provider)
    }
    return this.#view(runtime, provider)
  }

  /**
   * Gives the runtime if the provider exists in one of the three places, and otherwise fails with
   * a 404. The prefix is tested before `cloudModels` is called, so other ids never reach it.
   */
  async #require(provider: string): Promise<ModelRuntime> {
    const { getModelRuntime, cloudModels } = this.#options
    const runtime = await getModelRuntime()
    const isKnown =
      isNative3DProvider(provider) ||
      runtime.getProvider(provider) ||
      (provider.startsWith('cloud-') && cloudModels().hasProvider(provider))
    if (!isKnown) throw new RequestError(404, 'Provider not found')
    return runtime
  }

  /**
   * Tests for 3D, then cloud, then takes the runtime for granted, so the caller must know that the
   * provider exists. Two of the views are ready at once and one is a promise; callers await the
   * result or return it from an async method, so both work.
   */
  #view(runtime: ModelRuntime, provider: string): Promise<ProviderModelsView> | ProviderModelsView {
    if (isNative3DProvider(provider)) return this.#native3DView(provider)
    const { cloudModels } = this.#options
    if (provider.startsWith('cloud-') && cloudModels().hasProvider(provider))
      return this.#cloudView(cloudModels(), provider)
    return this.#runtimeView(runtime, provider)
  }

  #native3DView(provider: Native3DProvider): ProviderModelsView {
    const { settings, vendors } = this.#options
    const models = settings.models3D(provider).map((model): ProviderModelEntry => {
      // Decided by the id alone. As an edit can't change the id, an official model with changed
      // settings still counts as a preset.
      const isOfficial = model3DPreset(provider, model.id) !== undefined
      return {
        provider,
        providerName: NATIVE_3D_PROVIDER_NAMES[provider],
        id: model.id,
        name: model.name,
        reasoningLevels: [],
        visible: settings.isVisible({ provider, id: model.id }),
        custom: !isOfficial,
        capabilities: ['3d'],
        source: isOfficial ? 'preset' : 'custom',
        model3d: model,
      }
    })
    // Adding needs a configured key for this vendor; a vendor that isn't found counts as having
    // none.
    return {
      models,
      defaultApi: provider,
      canAddCustomModel: findVendor(vendors, provider)?.keys.get().configured ?? false,
      model3DProtocol: provider,
      catalogNotice: PRESETS_NOTICE,
      catalogDocsUrl: MODEL_3D_CATALOG_DOCS[provider],
    }
  }

  #cloudView(cloud: CloudModels, provider: string): ProviderModelsView {
    void cloud.refresh() // the provider list says what failed
    // Taken without waiting for the refresh, so it shows what was known before, and a later view
    // shows the news.
    const { providers, models } = cloud.catalogSnapshot()
    // Falls back to the id if the snapshot doesn't list the provider.
    const providerName = providers.find(({ id }) => id === provider)?.name ?? provider
    return {
      models: models
        .filter((model) => model.provider === provider)
        .map((model) => ({
          provider,
          providerName,
          id: model.id,
          name: model.name,
          reasoningLevels: [],
          visible: this.#options.settings.isVisible(model),
          custom: false,
          capabilities: [model.capability],
          source: 'cloud',
          description: cloudDescription(model),
        })),
      defaultApi: 'cloud',
      canAddCustomModel: false,
      catalogNotice: CLOUD_NOTICE,
    }
  }

  async #runtimeView(runtime: ModelRuntime, provider: string): Promise<ProviderModelsView> {
    const { settings, catalogRefresh, isPluginProvider } = this.#options
    // The catalog is built from all models of the runtime, not just this provider's, and only for
    // a custom provider; others get an empty one.
    const catalog = settings.isCustom(provider) ? customModelCatalog(runtime.getModels()) : new Map()
    const models = settings.resolveModels(runtime.getModels(provider), runtime)
    const custom = await settings.customProvider(provider, catalog)
    // The ids that were added by hand, which mark entries as `custom` among the models that came
    // with the provider.
    const added = new Set((await settings.customModels(provider)).map(({ id }) => id))
    const source = runtime.getProvider(provider)
    const providerName = custom?.name ?? source?.name ?? provider
    const entry = (model: Model<Api>): ProviderModelEntry => ({
      provider,
      providerName,
      id: model.id,
      name: model.name,
      reasoningLevels: supportedReasoningLevels(model),
      visible: settings.isVisible(model),
      custom: added.has(model.id),
    })
    // Built from the saved definition, so a model without a use is listed as well and can be given
    // one. The reasoning levels come from the resolved model if there is one, and stay empty
    // without the language use.
    const customEntry = (model: CustomProviderModel): ProviderModelEntry => {
      const capabilities = modelUsageList(model)
      const resolved = models.find(({ id }) => id === model.id) ?? model
      return {
        provider,
        providerName,
        id: model.id,
        name: model.name,
        reasoningLevels: capabilities.includes('language') ? supportedReasoningLevels(resolved) : [],
        visible: settings.isVisible({ provider, id: model.id }),
        custom: true,
        capabilities,
      }
    }
    // The provider's own address comes first, then that of its first model. If neither has one,
    // the field is left out of the view.
    const defaultBaseUrl = source?.baseUrl ?? models[0]?.baseUrl
    // A model can be added only with configured authentication that isn't OAuth, and not for a
    // plugin's provider. `refreshingCatalog` is present only while a refresh runs.
    return {
      models: custom ? custom.models.map(customEntry) : models.map(entry),
      defaultApi: custom?.api ?? models[0]?.api ?? 'openai-completions',
      ...(defaultBaseUrl && { defaultBaseUrl }),
      canAddCustomModel:
        runtime.hasConfiguredAuth(provider) && !runtime.isUsingOAuth(provider) && !isPluginProvider(provider),
      canRefreshCatalog: catalogRefresh.canRefresh(runtime, provider),
      ...(catalogRefresh.refreshing(provider) && { refreshingCatalog: true }),
    }
  }
}

/**
 * Entries of providers that aren't custom have no `capabilities` here; undefined is not 0, so they
 * don't count as without use.
 */
function hasNoUse({ capabilities }: ProviderModelEntry) {
  return capabilities?.length === 0
}

/**
 * Credits are compared with undefined, so an estimate of 0 is shown, while 0 reference images are
 * left out. With 5 credits, no references and 1000 to 5000 faces, an English locale gives `5
 * credits / generation · 1,000–5,000 faces`.
 */
function cloudDescription({ estimatedCredits, maxReferenceImages, polycount }: CloudModel): string {
  return [
    estimatedCredits !== undefined && `${estimatedCredits} credits / generation`,
    maxReferenceImages && `up to ${maxReferenceImages} references`,
    polycount && `${polycount.min.toLocaleString()}–${polycount.max.toLocaleString()} faces`,
  ]
    .filter(Boolean)
    .join(' · ')
}
