/*
 * Lists the video models that can be used and sends each generation to the provider that owns the
 * chosen model. The catalog gathers OpenRouter, built-in vendors, plugins and custom providers and
 * joins them; generation picks one route by the provider's id. Both paths ask the same enabled
 * switch and find models through the same listings, so a hidden or unknown model is refused.
 * Nothing is kept between calls but the injected needs.
 */
import type { MediaProviderStatus } from '#shared/media/media-catalog.ts'
import type { VideoCatalog, VideoCatalogModel } from '#shared/media/video-models.ts'
import { customVideoModel } from '#shared/models/custom-models/index.ts'
import type { CustomProviderSettings } from '#shared/models/custom-provider.ts'
import { isSameModel, type ModelRef } from '#shared/models/model-ref.ts'
import { customMediaSource } from '../../models/custom-providers/custom-media-source.ts'
import type { MediaTaskJournal } from '../jobs/media-task-journal/index.ts'
import {
  catalogEntry,
  joinCatalog,
  pluginSource,
  readySource,
  type PluginProviderListing,
} from '../media-catalog.ts'
import { VideoGenerationError } from '../media-error.ts'
import { listOpenRouterVideoModels, OPENROUTER, resolveOpenRouterMediaSource } from '../openrouter-media.ts'
import type { MediaConnection } from '../requests/keyed-request.ts'
import type { MediaRuntime } from '../runtime-connection.ts'
import { runOpenRouterJob, type VideoTransport } from './openrouter-job.ts'
import type { GeneratedVideo, VideoRequest } from './video-generation.ts'

/** One region of a built-in vendor, with its fixed models and its client. */
export interface VideoVendor {
  id: string
  name: string
  /** The refusal, once its settings have moved to its plugin. */
  retired?: string
  isConfigured(): boolean
  models(): VideoCatalogModel[]
  generate(
    model: VideoCatalogModel,
    input: VideoRequest,
    signal?: AbortSignal,
    journal?: MediaTaskJournal,
  ): Promise<GeneratedVideo>
}

/** The Seedance client on a custom provider's connection; `name` is for its messages. */
export type CustomSeedance = (
  connection: MediaConnection & { name: string },
  model: VideoCatalogModel,
  input: VideoRequest,
  signal?: AbortSignal,
  journal?: MediaTaskJournal,
) => Promise<GeneratedVideo>

export interface PluginVideos {
  videoProviders(): Promise<PluginProviderListing<VideoCatalogModel>[]>
  waitingForKey(kind: 'video'): Promise<MediaProviderStatus[]>
  generateVideo(
    model: VideoCatalogModel,
    input: VideoRequest,
    signal?: AbortSignal,
    journal?: MediaTaskJournal,
  ): Promise<GeneratedVideo>
}

export interface VideoNeeds extends VideoTransport {
  getModelRuntime: () => Promise<MediaRuntime>
  isEnabled: (provider: string) => boolean
  defaultModel: () => ModelRef | undefined
  customProviders: () => Promise<CustomProviderSettings[]>
  /** In the catalog's order: the regions of Seedance, then those of MiniMax. */
  vendors: readonly VideoVendor[]
  customSeedance: CustomSeedance
  pluginVideos: PluginVideos
}

/** The one door to video models. Keys, switches and defaults are read anew on every call. */
export class ProviderVideos {
  #needs: VideoNeeds

  constructor(needs: VideoNeeds) {
    this.#needs = needs
  }

  async catalog(signal?: AbortSignal): Promise<VideoCatalog> {
    const { getModelRuntime, isEnabled, customProviders, defaultModel, vendors, pluginVideos } = this.#needs
    // Providers without a video model are dropped here; the check for a key comes later because it
    // needs the runtime.
    const custom = (await customProviders()).filter(
      ({ id, models }) => isEnabled(id) && models.some(({ usages }) => usages?.video),
    )
    // A runtime that fails to load counts as absent: OpenRouter and custom providers then drop
    // out, while vendors and plugins are still listed.
    const runtime = await getModelRuntime().catch(() => undefined)
    const [openRouter, plugins, waiting] = await Promise.all([
      runtime && this.#openRouterEntry(runtime, signal),
      this.#pluginProviders(),
      pluginVideos.waitingForKey('video'),
    ])
    // An abort while OpenRouter's connection is resolved is swallowed into undefined there, so
    // without this check a cancelled call could return a catalog that merely lacks OpenRouter.
    signal?.throwIfAborted()
    // This is the order handed to joinCatalog. A provider waiting for its key is passed on with
    // its status but no models.
    const sources = [
      openRouter,
      ...vendors
        .filter((vendor) => !vendor.retired && isEnabled(vendor.id) && vendor.isConfigured())
        .map((vendor) => readySource(named(vendor), vendor.models())),
      ...plugins.map(pluginSource),
      ...(await Promise.all(custom.filter(({ id }) => runtime?.hasConfiguredAuth(id)).map(customEntry))),
      ...waiting.filter(({ provider }) => isEnabled(provider)).map((status) => ({ models: [], status })),
    ]
    return joinCatalog(sources, defaultModel())
  }

  /** With a journal, a second run under its id takes up the paid task instead of starting another. */
  async generate(
    input: VideoRequest,
    signal?: AbortSignal,
    { journal }: { journal?: MediaTaskJournal } = {},
  ): Promise<GeneratedVideo> {
    const { isEnabled, customProviders, defaultModel, vendors, pluginVideos } = this.#needs
    const ref = input.model ?? defaultModel()
    // With neither a requested nor a default model, OpenRouter stands in so that the switch can
    // still be checked; the missing model is refused right after.
    const provider = ref?.provider ?? OPENROUTER.provider
    const vendor = vendors.find(({ id }) => id === provider)
    // Comes before the switch check, so a retired vendor gives its own refusal even when it is
    // disabled.
    if (vendor?.retired) throw new VideoGenerationError(vendor.retired, 409)
    if (!isEnabled(provider)) throw new VideoGenerationError('The selected provider is disabled', 409)
    if (!ref) throw notAvailable()

    // From here on the request carries a definite model, which the OpenRouter and custom routes
    // need for their lookup.
    const request = { ...input, model: ref }
    if (provider.startsWith('plugin.')) {
      // A plugin that is not listed ends in find with an empty list and so in the 503 error; one
      // that reports a problem is refused with that text and 409.
      const plugin = (await this.#pluginProviders()).find(({ id }) => id === provider)
      if (plugin?.problem) throw new VideoGenerationError(plugin.problem, 409)
      return pluginVideos.generateVideo(find(plugin?.models ?? [], ref), request, signal, journal)
    }
    if (vendor) return vendor.generate(find(vendor.models(), ref), request, signal, journal)
    if (provider === OPENROUTER.provider) return this.#generateOnOpenRouter(request, signal, journal)
    const custom = (await customProviders()).find(({ id }) => id === provider)
    if (!custom) throw notAvailable()
    return this.#generateOnCustom(custom, request, signal, journal)
  }

  async #generateOnOpenRouter(
    input: VideoRequest & { model: ModelRef },
    signal?: AbortSignal,
    journal?: MediaTaskJournal,
  ) {
    const source = await resolveOpenRouterMediaSource(await this.#needs.getModelRuntime(), signal)
    if (!source) throw notAvailable()
    // Handed over as a function, so the models are listed only when runOpenRouterJob calls it, and
    // an unknown model throws from there.
    const findModel = async () =>
      find(await listOpenRouterVideoModels(source, this.#needs.request, signal), input.model)
    return runOpenRouterJob(
      { ...this.#job(source, signal, journal), name: OPENROUTER.providerName },
      findModel,
      input,
    )
  }

  async #generateOnCustom(
    provider: CustomProviderSettings,
    input: VideoRequest & { model: ModelRef },
    signal?: AbortSignal,
    journal?: MediaTaskJournal,
  ) {
    const { getModelRuntime, customSeedance } = this.#needs
    // Looks among the visible models, so a hidden one is refused before the runtime is loaded.
    const model = find(visibleModels(provider), input.model)
    const runtime = await getModelRuntime()
    if (!runtime.hasConfiguredAuth(provider.id))
      throw new VideoGenerationError('Video generation is not configured', 503)
    const usage = provider.models.find(({ id }) => id === model.id)?.usages?.video
    const source = await customMediaSource(runtime, provider, usage?.baseUrl, signal)
    // Any protocol but 'seedance', including none at all, runs as an OpenRouter job under the
    // custom provider's name. The model is already known, so nothing is listed.
    if (usage?.protocol !== 'seedance')
      return runOpenRouterJob(
        { ...this.#job(source, signal, journal), name: provider.name },
        async () => model,
        input,
      )
    return customSeedance({ ...source, name: provider.name }, model, input, signal, journal)
  }

  #job(source: MediaConnection, signal?: AbortSignal, journal?: MediaTaskJournal) {
    const { request, pollIntervalMs } = this.#needs
    return { request, pollIntervalMs, source, signal, journal }
  }

  async #openRouterEntry(runtime: MediaRuntime, signal?: AbortSignal) {
    if (!this.#needs.isEnabled(OPENROUTER.provider)) return undefined
    // A failed resolve leaves OpenRouter out instead of failing the whole catalog.
    const source = await resolveOpenRouterMediaSource(runtime, signal).catch(() => undefined)
    if (!source) return undefined
    return catalogEntry(OPENROUTER, 'OpenRouter lists no video models for this account.', () =>
      listOpenRouterVideoModels(source, this.#needs.request, signal),
    )
  }

  async #pluginProviders() {
    const { pluginVideos, isEnabled } = this.#needs
    return (await pluginVideos.videoProviders()).filter(({ id }) => isEnabled(id))
  }
}

function customEntry(provider: CustomProviderSettings) {
  return catalogEntry(named(provider), 'Enable video models in Models.', () => visibleModels(provider))
}

/**
 * The catalog and generation both go through this, so they agree on what exists. A model for which
 * customVideoModel gives nothing becomes an empty array and vanishes in flatMap.
 */
function visibleModels(provider: CustomProviderSettings) {
  return provider.models
    .filter(({ id }) => !provider.hiddenModelIds.includes(id))
    .flatMap((model) => customVideoModel(provider, model) ?? [])
}

function named({ id, name }: { id: string; name: string }) {
  return { provider: id, providerName: name }
}

/**
 * Throws rather than returning undefined, so callers can pass the result straight on.
 */
function find(models: VideoCatalogModel[], ref: ModelRef) {
  const model = models.find((each) => isSameModel(each, ref))
  if (!model) throw notAvailable()
  return model
}

function notAvailable() {
  return new VideoGenerationError('The selected video model is not available', 503)
}
