import { CUSTOM_IMAGE_MODEL_APIS } from '#shared/core/contracts.ts'
import type { InterfaceLocale } from '#shared/core/interface-locale.ts'
import { isOneOf } from '#shared/core/outside-values.ts'
import type { BackgroundRemovalModel, ImageCatalog, ImageModel } from '#shared/media/image-models.ts'
import type { MediaProviderStatus } from '#shared/media/media-catalog.ts'
import { SEEDANCE_PROVIDERS } from '#shared/media/vendors.ts'
import { customImageModel } from '#shared/models/custom-models/index.ts'
import type { CustomProviderSettings } from '#shared/models/custom-provider.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import { customMediaSource } from '../../models/custom-providers/custom-media-source.ts'
import type { MediaTaskJournal } from '../jobs/media-task-journal/index.ts'
import type { PluginProviderListing } from '../media-catalog.ts'
import { ImageGenerationError } from '../media-error.ts'
import { listOpenRouterImageModels, OPENROUTER, resolveOpenRouterMediaSource } from '../openrouter-media.ts'
import { runtimeConnection, type MediaRuntime } from '../runtime-connection.ts'
import { EndpointImageModels } from './endpoint-image-models.ts'
import type {
  GeneratedImage,
  ImageAdapter,
  ImageGenerationInput,
  ImageRequest,
  ImageSource,
  ImageTransport,
} from './image-generation.ts'
import { OPENAI, type OpenAIImageConnection } from './openai-image-connection.ts'

export const SEEDREAM = {
  provider: 'volcengine-ark',
  providerName: SEEDANCE_PROVIDERS['volcengine-ark'].name,
}
export const CODEX_PROVIDER = 'codex-cli'

/** The built-in Seedream connection. Custom providers of its protocol run on its client too. */
export interface SeedreamVendor {
  /** The refusal, once its settings have moved to its plugin. */
  retired?: string
  models(): ImageModel[]
  /** `undefined` without a stored key. */
  source(): Promise<ImageSource | undefined>
  generate: ImageAdapter
}

export interface CodexImages {
  catalog(signal?: AbortSignal): Promise<ImageCatalog>
  generate(input: ImageRequest, signal?: AbortSignal): Promise<GeneratedImage>
}

/** Lets a plugin's provider take up a paid task again; `outputs` is the number of pictures of the whole request. */
export interface ImageRecovery {
  journal: MediaTaskJournal
  outputs: number
}

export interface PluginImages {
  imageProviders(locale: InterfaceLocale): Promise<PluginProviderListing<ImageModel>[]>
  waitingForKey(kind: 'image', locale: InterfaceLocale): Promise<MediaProviderStatus[]>
  backgroundRemovalModels(): Promise<BackgroundRemovalModel[]>
  generateImage(
    model: ImageModel,
    input: Omit<ImageGenerationInput, 'imageModel' | 'size'>,
    signal?: AbortSignal,
    recovery?: ImageRecovery,
  ): Promise<GeneratedImage>
  removeBackground(
    model: ModelRef,
    bytes: Buffer,
    signal?: AbortSignal,
    journal?: MediaTaskJournal,
  ): Promise<GeneratedImage>
}

export interface ImageNeeds extends ImageTransport {
  getModelRuntime: () => Promise<MediaRuntime>
  isEnabled: (provider: string) => boolean
  defaultModel: () => ModelRef | undefined
  customProviders: () => Promise<CustomProviderSettings[]>
  /** Saves the models that were found for an older custom provider as its settings. */
  migrateLegacyModels: (provider: string, models: ImageModel[]) => Promise<void>
  openAIConnection: Pick<OpenAIImageConnection, 'resolve'>
  seedream: SeedreamVendor
  pluginImages: PluginImages
  codexImages: CodexImages
}

/** A source that is switched on and connected. */
export interface ImageOffer {
  provider: string
  providerName: string
  /** What the catalog says when it lists no model. */
  emptyMessage: string
  models(): ImageModel[] | Promise<ImageModel[]>
  /** The connection of one of its models; plugins have none. */
  source?(model: ImageModel): ImageSource | undefined | Promise<ImageSource | undefined>
}

/** Opens each source of image models, for the catalog and for generation alike. `undefined`: off or not connected. */
export class ImageSources {
  #needs: ImageNeeds
  #endpointModels: EndpointImageModels

  constructor(needs: ImageNeeds) {
    this.#needs = needs
    this.#endpointModels = new EndpointImageModels(needs.request)
  }

  async openRouter(runtime: MediaRuntime, signal?: AbortSignal): Promise<ImageOffer | undefined> {
    const { isEnabled, request } = this.#needs
    const source = isEnabled(OPENROUTER.provider) && (await resolveOpenRouterMediaSource(runtime, signal))
    if (!source) return undefined
    return {
      ...OPENROUTER,
      emptyMessage: 'OpenRouter lists no image models for this account.',
      models: () => listOpenRouterImageModels(source, request, signal),
      source: () => source,
    }
  }

  async openAI(signal?: AbortSignal): Promise<ImageOffer | undefined> {
    const { isEnabled, openAIConnection } = this.#needs
    if (!isEnabled(OPENAI.provider)) return undefined
    const { source, models, connected, message } = await openAIConnection.resolve(signal)
    if (!connected) return undefined
    return {
      ...OPENAI,
      emptyMessage: message ?? 'Fetch or add image models, then enable them and save.',
      models: () => (source ? (models ?? this.#endpointModels.list(OPENAI, source, signal)) : []),
      source: () => source,
    }
  }

  async seedream(): Promise<ImageOffer | undefined> {
    const { isEnabled, seedream } = this.#needs
    if (seedream.retired || !isEnabled(SEEDREAM.provider)) return undefined
    const source = await seedream.source()
    return source && { ...SEEDREAM, emptyMessage: '', models: () => seedream.models(), source: () => source }
  }

  async custom(runtime: MediaRuntime, signal?: AbortSignal): Promise<ImageOffer[]> {
    const { customProviders, isEnabled } = this.#needs
    return (await customProviders())
      .filter((each) => makesImages(each) && isEnabled(each.id) && runtime.hasConfiguredAuth(each.id))
      .map((provider) => ({
        provider: provider.id,
        providerName: provider.name,
        emptyMessage: 'Choose and enable image models in Models.',
        models: () =>
          provider.modelConfigurationVersion === 2
            ? visibleModels(provider)
            : this.#legacyModels(runtime, provider, signal),
        source: (model) => customSource(runtime, provider, model.id, signal),
      }))
  }

  async plugins(locale: InterfaceLocale = 'en'): Promise<ImageOffer[]> {
    const { pluginImages, isEnabled } = this.#needs
    return (await pluginImages.imageProviders(locale))
      .filter(({ id }) => isEnabled(id))
      .map(({ id, name, models, problem }) => ({
        provider: id,
        providerName: name,
        emptyMessage: '',
        models() {
          if (problem) throw new ImageGenerationError(problem, 409)
          return models
        },
      }))
  }

  /** Codex words its own status, so it gives a catalog instead of an offer. */
  async codex(signal?: AbortSignal): Promise<ImageCatalog | undefined> {
    const { codexImages, isEnabled } = this.#needs
    return isEnabled(CODEX_PROVIDER) ? codexImages.catalog(signal) : undefined
  }

  async #legacyModels(runtime: MediaRuntime, { id, name }: CustomProviderSettings, signal?: AbortSignal) {
    if (!runtime.getProvider(id)) return []
    const source = await runtimeConnection(runtime, id, signal)
    if (!source) throw new ImageGenerationError('Image generation is not configured', 503)
    const models = await this.#endpointModels.list({ provider: id, providerName: name }, source, signal)
    await this.#needs.migrateLegacyModels(id, models)
    return models
  }
}

function makesImages({ modelConfigurationVersion, models, api }: CustomProviderSettings) {
  if (modelConfigurationVersion === 2) return models.some(({ usages }) => usages?.image)
  return isOneOf(CUSTOM_IMAGE_MODEL_APIS, api)
}

function visibleModels(provider: CustomProviderSettings) {
  return provider.models
    .filter(({ id }) => !provider.hiddenModelIds.includes(id))
    .flatMap((model) => customImageModel(provider, model) ?? [])
}

async function customSource(
  runtime: MediaRuntime,
  provider: CustomProviderSettings,
  modelId: string,
  signal?: AbortSignal,
): Promise<ImageSource> {
  const settings = provider.models.find(({ id }) => id === modelId)?.usages?.image
  const isGoogle = provider.preset === 'google' || provider.api === 'google-generative-ai'
  return {
    ...(await customMediaSource(runtime, provider, settings?.baseUrl, signal)),
    ...(isGoogle && { apiKeyHeader: 'x-goog-api-key' }),
    outputFormat: settings?.outputFormat,
  }
}
