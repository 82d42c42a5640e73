/*
 * Asks a provider's endpoint for its models and turns the pages into one list without duplicates.
 * The connection is normalized first; vendors with official presets are then answered without a
 * request, and other connections are read page by page. A base URL without a version gets a second
 * attempt with the version added, but only if the first failure carries a code that says the
 * interface isn't there. One abort signal covers both attempts, all their pages and OpenRouter's
 * media lists, so the time limit holds for the whole discovery. Models are kept in a map by id,
 * where a later entry replaces an earlier one.
 */
import type { CustomModelApi } from '#shared/core/contracts.ts'
import { withCode, type KnownError } from '#shared/core/known-errors.ts'
import { trimmedText } from '#shared/core/outside-values.ts'
import { isRecord } from '#shared/core/record.ts'
import type { ImageGenerationOption } from '#shared/media/image-models.ts'
import {
  MODEL_3D_PRESETS,
  isNative3DProvider,
  usesModel3DPresets,
} from '#shared/media/model3d/model3d-presets.ts'
import { videoReferenceModes, type VideoReferenceMode } from '#shared/media/video-models.ts'
import type { ModelUsages } from '#shared/models/custom-models/index.ts'
import type {
  CustomProviderInput,
  DiscoveredModel,
  ModelDiscoveryResult,
} from '#shared/models/custom-provider.ts'
import { isPage } from '../../core/network/page-answer.ts'
import { readLimited } from '../../core/network/read-limited.ts'
import type { CustomMediaSource } from '../custom-providers/custom-media-source.ts'
import type { CustomModelCatalog } from '../custom-providers/custom-model-capabilities.ts'
import {
  DEFAULT_CONTEXT_WINDOW,
  DEFAULT_MAX_TOKENS,
  MAX_MODELS,
  normalizeCustomProvider,
} from '../custom-providers/custom-provider-validation.ts'
import { discoveredModel, imageUsage } from './discovered-model.ts'

/**
 * Ends a list whose endpoint keeps handing out new cursors. At `PAGE_SIZE` entries a page, 20
 * pages hold 2,000 entries.
 */
const MAX_PAGES = 20
const PAGE_SIZE = 100
/**
 * Milliseconds for the whole discovery, not for each request.
 */
const TIME_LIMIT = 15_000
/**
 * 32 MiB, applied to each page while its body is read, before it is parsed.
 */
const MAX_PAGE_BYTES = 32 * 1024 * 1024

/** OpenRouter lists what makes images and videos apart from its other models. */
export interface OpenRouterCatalogs {
  /**
   * Gets the same `request` and `signal` as the main list, so it shares the deadline. A rejection
   * costs only the images and becomes a warning.
   */
  images(
    connection: CustomMediaSource,
    request: typeof fetch,
    signal: AbortSignal,
  ): Promise<ListedImageModel[]>
  videos(
    connection: CustomMediaSource,
    request: typeof fetch,
    signal: AbortSignal,
  ): Promise<ListedVideoModel[]>
}

interface ListedImageModel {
  id: string
  name: string
  generationOptions: ImageGenerationOption[]
  maxReferenceImages?: number
  maxOutputs: number
}

interface ListedVideoModel {
  id: string
  name: string
  resolutions: string[]
  aspectRatios: string[]
  durations: number[]
  maxImageReferences: number
  imageReferenceMode?: VideoReferenceMode
  referenceModes?: VideoReferenceMode[]
}

interface Discovery {
  request?: typeof fetch
  /** The models that are known already, which complete what a list leaves out. */
  catalog?: CustomModelCatalog
  openRouter?: OpenRouterCatalogs
  timeLimit?: number
}

interface Page {
  entries: unknown[]
  /**
   * The cursor to ask for next; undefined marks the last page.
   */
  next: string | undefined
}

/** Asks an endpoint which models it offers, before anything is saved; fails with a sentence for the person. */
export async function discoverProviderModels(
  value: unknown,
  { request = fetch, catalog = new Map(), openRouter, timeLimit = TIME_LIMIT }: Discovery = {},
): Promise<ModelDiscoveryResult> {
  if (!isRecord(value)) throw new Error('Invalid provider connection')
  // Discovery runs on a connection that may not be complete yet. With a fixed name and without
  // models, whatever the caller sent in those fields can't decide whether the connection is
  // accepted.
  const connection = normalizeCustomProvider({
    ...value,
    name: 'Model discovery',
    models: undefined,
    hiddenModelIds: undefined,
  })
  const { api, authentication, apiKey, preset } = connection
  // Checked after normalizing and before the presets, so a vendor with presets needs a key too if
  // it authenticates by one.
  if (authentication === 'api_key' && !apiKey)
    throw withCode('api_key_required', new Error('API key is required'))
  if (usesModel3DPresets(connection.baseUrl, preset)) return officialPresets(connection)
  if (api === 'google-vertex')
    throw new Error('This protocol does not offer a compatible model list. Add model IDs manually.')

  // Made once and shared, so the second attempt gets only the time that the first one left.
  const signal = AbortSignal.timeout(timeLimit)
  const list = (at: CustomProviderInput) => listModels(at, { request, catalog, openRouter, signal })
  const versioned = versionedAddress(connection)
  if (!versioned) return list(connection)
  // The address is tried as it was given before the version is added. If neither attempt finds the
  // interface, the first error is thrown, as it is about the address that was entered; if the
  // second finds it but fails otherwise, as with a 401, that error says more.
  return list(connection).catch(async (error: unknown) => {
    if (!isNotTheInterface(error)) throw error
    const listing = await list({ ...connection, baseUrl: versioned }).catch((other: unknown) => {
      throw isNotTheInterface(other) ? error : other
    })
    // Only a list found at the longer address carries a `baseUrl`, which tells the caller that the
    // address has changed.
    return { ...listing, baseUrl: versioned }
  })
}

/**
 * Anthropic's interface has no entry because `readPage` puts `/v1` into the path itself.
 */
const VERSIONS: Partial<Record<CustomModelApi, string>> = {
  'openai-completions': '/v1',
  'openai-responses': '/v1',
  'google-generative-ai': '/v1beta',
}

/** People often leave out the version at the end of a Base URL, which then leads to the provider's website. */
function versionedAddress({ api, baseUrl }: CustomProviderInput): string | undefined {
  const version = VERSIONS[api]
  // A version anywhere in the address counts, not only at its end: `/api` becomes `/api/v1`, while
  // `/v1beta/openai` and `/api/v4` stay as they are.
  return version && !/\/v\d/.test(baseUrl) ? baseUrl + version : undefined
}

/**
 * Tells a wrong address from a working one that refuses. A 404 or 405 means that no list is there,
 * while a 401 or 429 comes from something that answers for it. A timeout isn't included, since the
 * shared signal leaves no time for another attempt.
 */
function isNotTheInterface(error: unknown) {
  const { code = '', values } = error as Partial<KnownError>
  if (code === 'models_refused') return values?.status === 404 || values?.status === 405
  return ['models_page', 'models_not_listed', 'models_unreachable'].includes(code)
}

async function listModels(
  connection: CustomProviderInput,
  {
    request,
    catalog,
    openRouter,
    signal,
  }: Required<Pick<Discovery, 'request' | 'catalog'>> &
    Pick<Discovery, 'openRouter'> & { signal: AbortSignal },
): Promise<ModelDiscoveryResult> {
  const { api, authentication, apiKey, preset } = connection
  const models = new Map<string, DiscoveredModel>()
  // The cursors handed out so far, which serve both to count the pages and to notice one that
  // repeats.
  const cursors = new Set<string>()
  let cursor: string | undefined
  do {
    // The first page is read with no cursor stored and each further page adds one, so 20 stored
    // cursors mean that 20 pages were read and a 21st is on offer.
    if (cursors.size === MAX_PAGES) return { models: [...models.values()], truncated: true }
    const page = await readPage(connection, cursor, request, signal)
    for (const entry of page.entries) {
      const model = discoveredModel(entry, { api, preset, catalog })
      // Entries that give no model are skipped and don't count towards the limit.
      if (model) models.set(model.id, model)
      if (models.size === MAX_MODELS) return { models: [...models.values()], truncated: true }
    }
    // A cursor that was already followed would lead through the same pages again, so the list
    // fails at once.
    if (page.next !== undefined && cursors.has(page.next)) throw invalidPage()
    cursor = page.next
    if (cursor !== undefined) cursors.add(cursor)
  } while (cursor !== undefined)

  if (preset !== 'openrouter' || !openRouter) return { models: [...models.values()] }
  const media = {
    baseUrl: connection.baseUrl,
    apiKey: apiKey ?? '',
    headers: {},
    authentication,
  }
  // `allSettled` keeps one list when the other fails; `Promise.all` would lose both, and the
  // models found so far with them.
  const [images, videos] = await Promise.allSettled([
    openRouter.images(media, request, signal),
    openRouter.videos(media, request, signal),
  ])
  return withMediaModels(models, images, videos, (entry) => discoveredModel(entry, { api, preset, catalog }))
}

/**
 * A preset that isn't a native 3D provider gives an empty list. The token sizes are only the
 * defaults, as these models have no use but `3d`.
 */
function officialPresets({ api, preset }: CustomProviderInput): ModelDiscoveryResult {
  const presets = isNative3DProvider(preset) ? MODEL_3D_PRESETS[preset] : []
  return {
    source: 'presets',
    models: presets.map(({ id, name, settings }) => ({
      id,
      name,
      api,
      contextWindow: DEFAULT_CONTEXT_WINDOW,
      maxTokens: DEFAULT_MAX_TOKENS,
      usages: { '3d': settings },
      reasoning: false,
      supportsImages: false,
    })),
    warnings: [
      'Loaded official presets. This does not check API-key access; add other compatible versions manually.',
    ],
  }
}

async function readPage(
  connection: CustomProviderInput,
  cursor: string | undefined,
  request: typeof fetch,
  signal: AbortSignal,
): Promise<Page> {
  const { api, baseUrl } = connection
  const path = api === 'anthropic-messages' ? '/v1/models' : '/models'
  const url = baseUrl + path + pageQuery(api, cursor)
  // The headers carry the key, so a redirect must not be followed: with `redirect: 'error'` the
  // fetch rejects and ends as unreachable. The aborted signal is what tells a timeout from other
  // network failures.
  const response = await request(url, { headers: listHeaders(connection), redirect: 'error', signal }).catch(
    () => {
      if (signal.aborted)
        throw withCode(
          'models_timed_out',
          new Error('Fetching models timed out. Retry or add a model manually.'),
        )
      throw withCode(
        'models_unreachable',
        new Error(
          'Could not reach the model endpoint. Check the Base URL, and the proxy in Settings → Network, or add a model manually.',
        ),
      )
    },
  )
  // Comes before the status check, so a web page is named as one even if it arrives with an error
  // status. The body isn't needed and is cancelled to free the connection.
  if (await isPage(response)) {
    await response.body?.cancel()
    throw withCode(
      'models_page',
      new Error(
        'A web page answered. Check the Base URL, or sign in to your network in a browser if it asks for that.',
      ),
    )
  }
  // The error text holds only the status, none of the endpoint's own words. `status` is also
  // passed as a value, because `isNotTheInterface` decides by it.
  if (!response.ok) {
    await response.body?.cancel()
    const { status } = response
    throw withCode(
      'models_refused',
      new Error(
        `Fetching models failed (HTTP ${status}). Check the endpoint and API key, or add a model manually.`,
      ),
      { status },
    )
  }
  const body = await readJson(response).catch(() => {
    throw withCode(
      'models_not_listed',
      new Error('The endpoint did not return a model list. Add model IDs manually.'),
    )
  })
  // A body that isn't an object leaves `entries` undefined and fails in the check below, like a
  // list under another key.
  const entries = isRecord(body) ? body[api === 'google-generative-ai' ? 'models' : 'data'] : undefined
  if (!isRecord(body) || !Array.isArray(entries))
    throw withCode(
      'models_not_listed',
      new Error('The endpoint did not return a compatible model list. Add model IDs manually.'),
    )
  return { entries, next: nextCursor(api, body) }
}

/**
 * The cursor comes from the endpoint and is encoded before it goes into the address. Without one
 * the parameter is left out: first `?limit=100`, then `?limit=100&after_id=a`. The OpenAI
 * interfaces get no query, as their list is one page.
 */
function pageQuery(api: CustomModelApi, cursor: string | undefined): string {
  const after = cursor === undefined ? '' : encodeURIComponent(cursor)
  if (api === 'anthropic-messages') return `?limit=${PAGE_SIZE}${after && `&after_id=${after}`}`
  if (api === 'google-generative-ai') return `?pageSize=${PAGE_SIZE}${after && `&pageToken=${after}`}`
  return ''
}

/**
 * The version header is sent even without a key. With `none` as authentication, a key that is
 * still in the connection is not sent.
 */
function listHeaders({ api, authentication, apiKey }: CustomProviderInput): Record<string, string> {
  const headers: Record<string, string> = { accept: 'application/json' }
  if (api === 'anthropic-messages') headers['anthropic-version'] = '2023-06-01'
  if (authentication === 'none' || !apiKey) return headers
  if (api === 'anthropic-messages') return { ...headers, 'x-api-key': apiKey }
  if (api === 'google-generative-ai') return { ...headers, 'x-goog-api-key': apiKey }
  return { ...headers, authorization: `Bearer ${apiKey}` }
}

async function readJson(response: Response): Promise<unknown> {
  return JSON.parse(new TextDecoder().decode(await readLimited(response, MAX_PAGE_BYTES)))
}

/**
 * A missing or blank Google token means the end. Anthropic's list goes on only if `has_more` is
 * exactly true, and must then name a last id, without which the next page couldn't be asked for.
 */
function nextCursor(api: CustomModelApi, body: Record<string, unknown>): string | undefined {
  if (api === 'google-generative-ai') return trimmedText(body.nextPageToken) || undefined
  if (api !== 'anthropic-messages' || body.has_more !== true) return undefined
  const last = trimmedText(body.last_id)
  if (!last) throw invalidPage()
  return last
}

/**
 * Has no code, so `isNotTheInterface` says no and the error ends the discovery without a second
 * attempt.
 */
function invalidPage() {
  return new Error('The endpoint returned an invalid model page. Add model IDs manually.')
}

function withMediaModels(
  models: Map<string, DiscoveredModel>,
  images: PromiseSettledResult<ListedImageModel[]>,
  videos: PromiseSettledResult<ListedVideoModel[]>,
  detect: (entry: { id: string; name: string }) => DiscoveredModel | undefined,
): ModelDiscoveryResult {
  const warnings: string[] = []
  const listed: { id: string; name: string; usages: ModelUsages }[] = []
  if (images.status === 'rejected') warnings.push('Could not fetch image models. Add their IDs manually.')
  else {
    for (const image of images.value)
      listed.push({ ...image, usages: { image: imageUsage('openrouter-images', image) } })
  }
  if (videos.status === 'rejected') warnings.push('Could not fetch video models. Add their IDs manually.')
  else for (const video of videos.value) listed.push({ ...video, usages: { video: videoUsage(video) } })

  for (const { id, name, usages } of listed) {
    // At the limit, models that are already listed can still gain a use; the first new id ends the
    // merge.
    if (models.size === MAX_MODELS && !models.has(id))
      return { models: [...models.values()], truncated: true, warnings }
    // A model from the main list keeps its data and only gains a use; another id goes through the
    // same detection as a listed entry. An id that makes both images and videos is found here on
    // its second turn and ends up with both uses.
    const model = models.get(id) ?? detect({ id, name })
    if (model) models.set(model.id, { ...model, usages: { ...model.usages, ...usages } })
  }
  return { models: [...models.values()], ...(warnings.length > 0 && { warnings }) }
}

function videoUsage(video: ListedVideoModel): ModelUsages['video'] {
  return {
    protocol: 'openrouter-videos',
    resolutions: video.resolutions,
    aspectRatios: video.aspectRatios,
    durations: video.durations,
    maxReferenceImages: video.maxImageReferences,
    referenceModes: videoReferenceModes(video),
  }
}
