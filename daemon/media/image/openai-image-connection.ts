import { isOneOf } from '#shared/core/outside-values.ts'
import { asRecord } from '#shared/core/record.ts'
import { imageModelDefinition, type ImageModel } from '#shared/media/image-models.ts'
import type { OpenAIImageMode, OpenAIImageModel, OpenAIImageView } from '#shared/media/openai-images.ts'
import { discoverProviderModels } from '../../models/provider-model-discovery/index.ts'
import { runtimeConnection, type MediaRuntime } from '../runtime-connection.ts'
import type { ImageSource } from './image-generation.ts'
import type { OpenAIImageSettingsStore } from './openai-image-settings.ts'

export const OPENAI = { provider: 'openai', providerName: 'OpenAI' }

interface Resolved {
  source?: ImageSource
  /** `undefined`: the endpoint's own list applies. */
  models?: ImageModel[]
  /** False keeps OpenAI out of the image catalog altogether. */
  connected: boolean
  message?: string
}

export type OpenAIImageConnection = ReturnType<typeof openAIImageConnection>

/** Joins the image settings with the chat connection that they may refer to. */
export function openAIImageConnection(
  store: OpenAIImageSettingsStore,
  getModelRuntime: () => Promise<MediaRuntime>,
  request: typeof fetch,
) {
  async function get(): Promise<OpenAIImageView> {
    await store.requireReadable()
    const runtime = await getModelRuntime()
    const connectionAvailable = hasChatKey(runtime)
    const connectionBaseUrl = connectionAvailable ? runtime.getProvider(OPENAI.provider)?.baseUrl : undefined
    return { ...store.get(), connectionAvailable, connectionBaseUrl }
  }

  async function source(
    { mode, baseUrl, apiKey }: { mode: OpenAIImageMode; baseUrl?: unknown; apiKey?: string },
    signal?: AbortSignal,
  ): Promise<ImageSource | undefined> {
    if (mode === 'disabled') return undefined
    if (mode === 'separate') return store.source(baseUrl, apiKey)
    const runtime = await getModelRuntime()
    return hasChatKey(runtime) ? runtimeConnection(runtime, OPENAI.provider, signal) : undefined
  }

  return {
    get,

    async update(settings: unknown): Promise<OpenAIImageView> {
      if (asRecord(settings).mode === 'connection' && !hasChatKey(await getModelRuntime()))
        throw new Error('Connect OpenAI chat with an API key, or choose a separate image connection')
      await store.update(settings)
      return get()
    },

    async disable(): Promise<OpenAIImageView> {
      await store.disable()
      return get()
    },

    /** What the image catalog lists and generation uses. */
    async resolve(signal?: AbortSignal): Promise<Resolved> {
      await store.requireReadable()
      const { mode, outputFormat } = store.get()
      const models = store.models()?.map(openAIConfiguredImageModel)
      const found = await source({ mode }, signal)
      if (found)
        return {
          source: { ...found, ...(outputFormat === 'endpoint' && { outputFormat }) },
          models,
          connected: true,
        }
      const runtime = await getModelRuntime().catch(() => undefined)
      const message =
        mode === 'disabled'
          ? 'OpenAI image generation is disabled. Configure an image connection to enable it.'
          : 'Browser sign-in does not include image generation. Add an image API key and Base URL in OpenAI settings.'
      return { models, connected: runtime?.hasConfiguredAuth(OPENAI.provider) ?? false, message }
    },

    /** The image models that an endpoint lists. Saves nothing. */
    async discover(body: unknown): Promise<{ models: OpenAIImageModel[]; warnings?: string[] }> {
      const { mode, baseUrl, apiKey = '' } = asRecord(body)
      if (!isOneOf(['connection', 'separate'] as const, mode) || typeof apiKey !== 'string')
        throw new Error('Choose an image connection and API key')
      const found = await source({ mode, baseUrl, apiKey })
      if (!found) throw new Error('Configure an image API key before fetching models')
      const { models, truncated } = await discoverProviderModels(
        {
          api: 'openai-completions',
          authentication: 'api_key',
          baseUrl: found.baseUrl,
          apiKey: found.apiKey,
        },
        { request: withHeaders(request, found.headers) },
      )
      return {
        models: models
          .filter(({ usages }) => usages.image?.protocol === 'openai-images')
          .map(discoveredImageModel),
        ...(truncated && { warnings: ['The model list was truncated. Other IDs can be added manually.'] }),
      }
    },
  }
}

/** A browser sign-in serves chat only. */
function hasChatKey(runtime: MediaRuntime) {
  return runtime.hasConfiguredAuth(OPENAI.provider) && !runtime.isUsingOAuth(OPENAI.provider)
}

function openAIConfiguredImageModel({ id, name, template }: OpenAIImageModel): ImageModel {
  return { ...OPENAI, ...imageModelDefinition(template)!, id, name }
}

function discoveredImageModel({ id, name }: { id: string; name: string }): OpenAIImageModel {
  return {
    id,
    name,
    template: /^gpt-image-2(?:[.-]|$)/.test(id) ? 'gpt-image-2' : 'gpt-image-1',
    enabled: false,
  }
}

/** A request's own headers win over these. */
function withHeaders(request: typeof fetch, extra: Record<string, string> = {}): typeof fetch {
  return (url, init) => {
    const headers = new Headers(extra)
    for (const [name, value] of new Headers(init?.headers)) headers.set(name, value)
    return request(url, { ...init, headers })
  }
}
