/*
 * Lists the image models of one endpoint by joining two sources: the ids the endpoint reports and
 * the capabilities from OpenRouter's public list. Both are requested at the same time and handed
 * to imageModelsForProvider. The ids are fetched on every call, while the capabilities are cached
 * in the instance and shared by all endpoints it serves. A failure to get the ids fails the call;
 * a failure to get the capabilities doesn't.
 */
import { asList, asRecord } from '#shared/core/record.ts'
import { imageModelsForProvider, type ImageModel } from '#shared/media/image-models.ts'
import { ImageGenerationError } from '../media-error.ts'
import { listPublicOpenRouterImageModels, MODEL_LIST_TIMEOUT_MS } from '../openrouter-media.ts'
import { endpoint, keyHeaders, sendKeyed, type MediaConnection } from '../requests/keyed-request.ts'

/**
 * Ten minutes, counted from the start of the load.
 */
const CAPABILITY_TTL_MS = 600_000

/** Finds the image models of an OpenAI-compatible endpoint, whose list names nothing but ids. */
export class EndpointImageModels {
  #request: typeof fetch
  #capabilities: { loadedAt: number; models: Promise<ImageModel[]> } | undefined

  constructor(request: typeof fetch) {
    this.#request = request
  }

  async list(
    { provider, providerName }: { provider: string; providerName: string },
    source: MediaConnection,
    signal?: AbortSignal,
  ): Promise<ImageModel[]> {
    const [ids, capabilities] = await Promise.all([
      this.#modelIds(source, signal),
      this.#capabilityList(signal),
    ])
    return imageModelsForProvider(provider, providerName, ids, capabilities)
  }

  async #modelIds(source: MediaConnection, signal?: AbortSignal) {
    const list = { url: endpoint(source.baseUrl, '/models'), headers: keyHeaders(source) }
    const answer = await sendKeyed(this.#request, { ...list, timeoutMs: MODEL_LIST_TIMEOUT_MS }, signal)
    if (!answer.ok) throw new ImageGenerationError(`Model request failed (${answer.status})`)
    // Entries without a text id are dropped, so one malformed entry doesn't spoil the list.
    return asList(answer.body.data)
      .map((model) => asRecord(model).id)
      .filter((id) => typeof id === 'string')
  }

  /** A failed load gives an empty list, so that each family's own values apply, and isn't cached. */
  #capabilityList(signal?: AbortSignal) {
    const cached = this.#capabilities
    if (cached && Date.now() - cached.loadedAt < CAPABILITY_TTL_MS) return cached.models
    const models = listPublicOpenRouterImageModels(this.#request, signal).catch(() => {
      this.#capabilities = undefined
      return []
    })
    // The promise is stored, not its result, so calls that come during a load share it. The catch
    // above runs later than this line, so its reset isn't overwritten here.
    this.#capabilities = { loadedAt: Date.now(), models }
    return models
  }
}
