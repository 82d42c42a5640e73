import {
  IMAGE_ASPECT_RATIOS,
  IMAGE_OUTPUT_COUNTS,
  IMAGE_RESOLUTIONS,
  IMAGE_SIZES,
  VIDEO_ASPECT_RATIOS,
  VIDEO_RESOLUTIONS,
} from '#shared/core/contracts.ts'
import { isOneOf, trimmedText } from '#shared/core/outside-values.ts'
import { asList, asRecord } from '#shared/core/record.ts'
import { generationOptions, type ImageModel } from '#shared/media/image-models.ts'
import { knownImageReferenceLimit } from '#shared/media/image-reference-limits.ts'
import { byPreference } from '#shared/media/media-catalog.ts'
import type { VideoCatalogModel } from '#shared/media/video-models.ts'
import { withOpenRouterAttribution } from '../text/openrouter-attribution.ts'
import { MediaError } from './media-error.ts'
import { endpoint, keyHeaders, sendKeyed, type MediaConnection } from './requests/keyed-request.ts'
import { runtimeConnection, type MediaRuntime } from './runtime-connection.ts'

export const OPENROUTER = { provider: 'openrouter', providerName: 'OpenRouter' }
export const MODEL_LIST_TIMEOUT_MS = 10_000

const PUBLIC_SOURCE: MediaConnection = {
  baseUrl: 'https://openrouter.ai/api/v1',
  apiKey: '',
  authentication: 'none',
}
const PREFERRED_IMAGE_MODELS = [
  'openai/gpt-image-2.5-flare',
  'google/gemini-3.1-flash-image',
  'bytedance-seed/seedream-5-0-lite',
]
const PREFERRED_VIDEO_MODELS = ['bytedance/seedance-2.0-mini', 'bytedance/seedance-2.5', 'google/veo-3.1']
const MAX_VIDEO_SECONDS = 30
const MAX_VIDEO_REFERENCES = 9
const MAX_VIDEO_FRAMES = 2

/** `undefined` while OpenRouter isn't connected with a key. */
export function resolveOpenRouterMediaSource(runtime: MediaRuntime, signal?: AbortSignal) {
  return runtimeConnection(runtime, OPENROUTER.provider, signal)
}

export function openRouterHeaders(source: MediaConnection): Record<string, string> {
  return withOpenRouterAttribution(keyHeaders(source))
}

export async function listOpenRouterImageModels(
  source: MediaConnection,
  request: typeof fetch,
  signal?: AbortSignal,
): Promise<ImageModel[]> {
  const records = await listRecords(source, '/images/models', request, signal)
  return preferredFirst(records.flatMap(imageModel), PREFERRED_IMAGE_MODELS)
}

export async function listOpenRouterVideoModels(
  source: MediaConnection,
  request: typeof fetch,
  signal?: AbortSignal,
): Promise<VideoCatalogModel[]> {
  const records = await listRecords(source, '/videos/models', request, signal)
  return preferredFirst(records.flatMap(videoModel), PREFERRED_VIDEO_MODELS)
}

/** Needs no key, so it also tells what OpenAI's and Google's models take when those are reached directly. */
export async function listPublicOpenRouterImageModels(request: typeof fetch, signal?: AbortSignal) {
  return (await listRecords(PUBLIC_SOURCE, '/images/models', request, signal)).flatMap(imageModel)
}

async function listRecords(
  source: MediaConnection,
  path: string,
  request: typeof fetch,
  signal?: AbortSignal,
) {
  const url = endpoint(source.baseUrl, path)
  const headers = openRouterHeaders(source)
  const answer = await sendKeyed(request, { url, headers, timeoutMs: MODEL_LIST_TIMEOUT_MS }, signal)
  if (!answer.ok) throw new MediaError(`OpenRouter model request failed (${answer.status})`)
  return asList(answer.body.data).map(asRecord)
}

function preferredFirst<Model extends { id: string; name: string }>(models: Model[], ids: string[]) {
  return models.sort((one, other) => byPreference(ids, one, other) || one.name.localeCompare(other.name))
}

function imageModel(record: Record<string, unknown>): ImageModel[] {
  const id = trimmedText(record.id)
  const architecture = asRecord(record.architecture)
  if (!id || !asList(architecture.output_modalities).includes('image')) return []

  const parameters = asRecord(record.supported_parameters)
  const listedResolutions = enumValues(parameters.resolution)
  const listedRatios = enumValues(parameters.aspect_ratio)
  const resolutions = listedResolutions?.length ? known(IMAGE_RESOLUTIONS, listedResolutions) : ['1K']
  const aspectRatios = listedRatios?.length ? known(IMAGE_ASPECT_RATIOS, listedRatios) : ['1:1']
  if (resolutions.length === 0 || aspectRatios.length === 0) return []

  const takesImages = asList(architecture.input_modalities).includes('image')
  const maxReferenceImages =
    rangeMax(parameters.input_references) ?? (takesImages ? (knownImageReferenceLimit(id) ?? 1) : 0)
  const outputs = rangeMax(parameters.n) ?? 1
  return [
    {
      ...OPENROUTER,
      id,
      name: trimmedText(record.name) || id,
      protocol: 'openrouter-images',
      sizes: IMAGE_SIZES,
      generationOptions: generationOptions(resolutions, aspectRatios),
      supportsResolution: listedResolutions !== undefined,
      supportsAspectRatio: listedRatios !== undefined,
      supportsReferenceImage: maxReferenceImages > 0,
      maxReferenceImages,
      maxOutputs: IMAGE_OUTPUT_COUNTS.findLast((count) => count <= outputs) ?? 1,
    },
  ]
}

function videoModel(record: Record<string, unknown>): VideoCatalogModel[] {
  const id = trimmedText(record.id)
  const resolutions = known(VIDEO_RESOLUTIONS, texts(record.supported_resolutions))
  const aspectRatios = known(VIDEO_ASPECT_RATIOS, texts(record.supported_aspect_ratios))
  const durations = asList(record.supported_durations)
    .filter((seconds) => typeof seconds === 'number')
    .filter((seconds) => Number.isInteger(seconds) && seconds >= 1 && seconds <= MAX_VIDEO_SECONDS)
  if (!id || [resolutions, aspectRatios, durations].some((list) => list.length === 0)) return []

  // The list has no field for reference images; only the description tells.
  const takesReferences = /reference|image-to-video/i.test(trimmedText(record.description))
  const frames = Math.min(MAX_VIDEO_FRAMES, texts(record.supported_frame_images).length)
  const maxImageReferences = takesReferences ? MAX_VIDEO_REFERENCES : frames
  return [
    {
      ...OPENROUTER,
      id,
      name: trimmedText(record.name) || id,
      resolutions,
      aspectRatios,
      durations,
      maxImageReferences,
      ...(maxImageReferences > 0 && { imageReferenceMode: takesReferences ? 'reference' : 'frame' }),
    },
  ]
}

function enumValues(parameter: unknown) {
  const { type, values } = asRecord(parameter)
  return type === 'enum' && Array.isArray(values) ? texts(values) : undefined
}

function rangeMax(parameter: unknown) {
  const { type, max } = asRecord(parameter)
  return type === 'range' && typeof max === 'number' ? max : undefined
}

function texts(list: unknown) {
  return asList(list).filter((item) => typeof item === 'string')
}

function known(vocabulary: readonly string[], values: string[]) {
  return values.filter((value) => isOneOf(vocabulary, value))
}
