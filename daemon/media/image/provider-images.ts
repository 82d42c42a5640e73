import type { InterfaceLocale } from '#shared/core/interface-locale.ts'
import { definedOnly } from '#shared/core/record.ts'
import type { BackgroundRemovalModel, ImageCatalog, ImageModel } from '#shared/media/image-models.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import type { MediaTaskJournal } from '../jobs/media-task-journal/index.ts'
import { outlastingShutdown } from '../jobs/submitted-once.ts'
import { catalogEntry, failedSource, joinCatalog } from '../media-catalog.ts'
import { ImageGenerationError } from '../media-error.ts'
import { OPENROUTER } from '../openrouter-media.ts'
import { createImageProtocolAdapters } from './image-adapters.ts'
import { assertTransparentImage } from './image-background.ts'
import type { GeneratedImage, ImageGenerationInput, ImageSource } from './image-generation.ts'
import { checkImageRequest, fitImageDimensions } from './image-request-checks.ts'
import {
  CODEX_PROVIDER,
  ImageSources,
  SEEDREAM,
  type ImageNeeds,
  type ImageOffer,
  type ImageRecovery,
} from './image-sources.ts'
import { OPENAI } from './openai-image-connection.ts'

interface ImageSelection {
  model: ImageModel
  /** Absent for the models of plugins and Codex. */
  source?: ImageSource
}

/** The one door to image models: lists those of every source, and makes a picture with one of them. */
export class ProviderImages {
  #needs: ImageNeeds
  #sources: ImageSources
  #adapters: ReturnType<typeof createImageProtocolAdapters>

  constructor(needs: ImageNeeds) {
    this.#needs = needs
    this.#sources = new ImageSources(needs)
    this.#adapters = createImageProtocolAdapters(needs, needs.seedream.generate)
  }

  /** Asks every source anew. `locale` is for the names of plugins' providers and models. */
  async catalog(signal?: AbortSignal, locale: InterfaceLocale = 'en'): Promise<ImageCatalog> {
    const { isEnabled, defaultModel, pluginImages } = this.#needs
    const sources = this.#sources
    const runtime = await this.#needs.getModelRuntime().catch(() => undefined)
    const custom = runtime ? await sources.custom(runtime, signal) : []
    const plugins = await sources.plugins(locale)
    const entries = await Promise.all([
      runtime && sources.openRouter(runtime, signal).then(listOffer, () => undefined),
      sources.openAI(signal).then(listOffer, (error: unknown) => failedSource(OPENAI, error)),
      sources.seedream().then(listOffer),
      ...[...custom, ...plugins].map(listOffer),
      sources.codex(signal).then((codex) => {
        const status = codex?.providers[0]
        return status && { models: codex.models, status }
      }),
    ])
    signal?.throwIfAborted()
    const waiting = (await pluginImages.waitingForKey('image', locale))
      .filter(({ provider }) => isEnabled(provider))
      .map((status) => ({ models: [], status }))
    const backgroundRemovalModels = await this.backgroundRemovalModels()
    return {
      ...joinCatalog([...entries, ...waiting], defaultModel()),
      ...(backgroundRemovalModels.length > 0 && { backgroundRemovalModels }),
    }
  }

  /** Makes one picture; a request for several calls this once for each. */
  async generate(
    input: ImageGenerationInput,
    signal?: AbortSignal,
    recovery?: ImageRecovery,
  ): Promise<GeneratedImage> {
    const { codexImages, pluginImages } = this.#needs
    const { model, source } = await this.#select(input.imageModel ?? this.#needs.defaultModel(), signal)
    checkImageRequest(model, input)
    const { prompt, images, transparentBackground, params } = input
    const content = definedOnly({ prompt, images, transparentBackground })
    if (model.protocol === 'codex-cli') return codexImages.generate(content, signal)

    const request = { ...content, ...fitImageDimensions(model, input) }
    let image: GeneratedImage
    if (model.protocol === 'plugin') {
      image = await pluginImages.generateImage(model, definedOnly({ ...request, params }), signal, recovery)
    } else {
      if (!source) throw unavailable('Image connection is unavailable')
      signal?.throwIfAborted()
      using sending = outlastingShutdown(signal)
      image = await this.#adapters[model.protocol](source, model, request, sending.signal)
    }
    if (transparentBackground) await assertTransparentImage(image.bytes)
    return image
  }

  async backgroundRemovalModels(): Promise<BackgroundRemovalModel[]> {
    const { pluginImages, isEnabled } = this.#needs
    return (await pluginImages.backgroundRemovalModels()).filter(({ provider }) => isEnabled(provider))
  }

  async removeBackground(
    model: ModelRef,
    bytes: Buffer,
    signal?: AbortSignal,
    journal?: MediaTaskJournal,
  ): Promise<GeneratedImage> {
    const { pluginImages, isEnabled } = this.#needs
    if (!isEnabled(model.provider))
      throw new ImageGenerationError('The selected background removal provider is disabled', 409)
    return pluginImages.removeBackground(model, bytes, signal, journal)
  }

  async #select(requested: ModelRef | undefined, signal?: AbortSignal): Promise<ImageSelection> {
    const { seedream, isEnabled } = this.#needs
    if (requested?.provider === SEEDREAM.provider && seedream.retired)
      throw new ImageGenerationError(seedream.retired, 409)
    if (requested && !isEnabled(requested.provider))
      throw new ImageGenerationError(
        'The selected image provider is disabled. Enable it or choose another default image model.',
        409,
      )
    const selection = await (requested ? this.#requested(requested, signal) : this.#automatic(signal))
    signal?.throwIfAborted()
    if (selection) return selection
    throw unavailable(
      requested
        ? 'The selected image model is unavailable. Choose a connected image provider or update the default image model in Providers.'
        : 'Image generation is not configured',
    )
  }

  /** Asks only the model's own provider: a choice never falls back to another one. */
  async #requested({ provider, id }: ModelRef, signal?: AbortSignal) {
    const sources = this.#sources
    const own = (offers: ImageOffer[]) => offers.find((offer) => offer.provider === provider)
    if (provider === CODEX_PROVIDER) return select(await this.#codexOffer(signal), id)
    if (provider.startsWith('plugin.')) return select(own(await sources.plugins()), id)
    if (provider === SEEDREAM.provider) return select(await sources.seedream(), id)
    if (provider === OPENAI.provider) return select(await sources.openAI(signal), id)
    const runtime = await this.#needs.getModelRuntime()
    if (provider === OPENROUTER.provider) return select(await sources.openRouter(runtime, signal), id)
    return select(own(await sources.custom(runtime, signal)), id)
  }

  /** The first model of the first source that gives one; a source that fails is skipped. */
  async #automatic(signal?: AbortSignal) {
    const sources = this.#sources
    const runtime = await this.#needs.getModelRuntime().catch(() => undefined)
    const steps = [
      async () => runtime && sources.openRouter(runtime, signal),
      () => sources.openAI(signal),
      () => sources.seedream(),
      async () => runtime && sources.custom(runtime, signal),
      async () => runtime && sources.plugins(),
      () => this.#codexOffer(signal),
    ]
    for (const open of steps) {
      signal?.throwIfAborted()
      for (const offer of [await open().catch(() => undefined)].flat()) {
        const selection = await select(offer).catch(() => undefined)
        if (selection) return selection
      }
    }
    return undefined
  }

  async #codexOffer(signal?: AbortSignal) {
    const catalog = await this.#sources.codex(signal)
    return catalog && { models: () => catalog.models }
  }
}

async function listOffer(offer: ImageOffer | undefined) {
  if (!offer) return undefined
  const { provider, providerName, emptyMessage } = offer
  return catalogEntry({ provider, providerName }, emptyMessage, () => offer.models())
}

/** The offer's model with this id, or its first one. */
async function select(
  offer: Pick<ImageOffer, 'models' | 'source'> | undefined,
  id?: string,
): Promise<ImageSelection | undefined> {
  if (!offer) return undefined
  const model = (await offer.models()).find((each) => id === undefined || each.id === id)
  return model && { model, source: await offer.source?.(model) }
}

function unavailable(message: string) {
  return new ImageGenerationError(message, 503)
}
