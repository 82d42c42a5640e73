import {
  IMAGE_ASPECT_RATIOS,
  IMAGE_MAX_REFERENCE_IMAGES,
  IMAGE_OUTPUT_COUNTS,
  IMAGE_OUTPUT_FORMATS,
  IMAGE_RESOLUTIONS,
  VIDEO_ASPECT_RATIOS,
  VIDEO_REFERENCE_MODES,
  VIDEO_RESOLUTIONS,
} from '#shared/core/contracts.ts'
import { withCode } from '#shared/core/known-errors.ts'
import { isOneOf, trimmedText } from '#shared/core/outside-values.ts'
import { isRecord } from '#shared/core/record.ts'
import type { ImageProtocol } from '#shared/media/image-models.ts'
import {
  MODEL3D_PROTOCOLS,
  protocolOperations,
  type Model3DProtocol,
  type PolycountRange,
} from '#shared/media/model3d/model3d-operations.ts'
import {
  IMAGE_PROTOCOL_LABELS,
  MODEL_USAGES,
  VIDEO_PROTOCOL_LABELS,
  type ImageUsageSettings,
  type Model3DUsageSettings,
  type ModelUsages,
  type VideoProtocol,
  type VideoUsageSettings,
} from './index.ts'

type Fields = Record<string, unknown>

const MAX_DURATIONS = 30
const MAX_VIDEO_REFERENCES = 30
const MAX_POLYCOUNT_PRESETS = 20
const POLYCOUNT_BOUNDS: Record<Model3DProtocol, { min: number; max: number }> = {
  meshy: { min: 100, max: 300_000 },
  tripo: { min: 48, max: 1_500_000 },
  hyper3d: { min: 500, max: 2_000_000 },
}

/** Validates and normalizes the usages that a person set for a model. Throws a sentence for the person. */
export function normalizeModelUsages(value: unknown): ModelUsages | undefined {
  if (value === undefined) return undefined
  if (!isRecord(value) || Object.keys(value).some((key) => !isOneOf(MODEL_USAGES, key)))
    throw new Error('Invalid model uses')
  if (value.language !== undefined && typeof value.language !== 'boolean')
    throw new Error('Invalid language capability')

  return {
    ...(value.language === true && { language: true }),
    ...(value.image !== undefined && { image: imageSettings(value.image) }),
    ...(value.video !== undefined && { video: videoSettings(value.video) }),
    ...(value['3d'] !== undefined && { '3d': model3DSettings(value['3d']) }),
  }
}

/** A base URL without trailing slashes, otherwise as it was typed. */
export function normalizeEndpoint(value: unknown): string {
  const text = trimmedText(value)
  if (!text) throw withCode('endpoint_required', new Error('Base URL is required'))
  const { protocol = '', username, password } = URL.parse(text) ?? {}
  if (!['http:', 'https:'].includes(protocol) || username || password || /[?#]/.test(text))
    throw withCode(
      'endpoint_invalid',
      new Error('Base URL must be an HTTP(S) URL without credentials, query or fragment'),
    )
  return text.replace(/\/+$/, '')
}

function imageSettings(value: unknown): ImageUsageSettings {
  if (!isRecord(value) || !isKeyOf<ImageProtocol>(IMAGE_PROTOCOL_LABELS, value.protocol))
    throw new Error('Choose an image protocol')
  const { protocol } = value
  const hasSmallImages = protocol === 'gemini-generate-content' || protocol === 'openrouter-images'
  const resolutions = IMAGE_RESOLUTIONS.filter((resolution) => resolution !== '512' || hasSmallImages)
  const settings = {
    protocol,
    ...ownEndpoint(value),
    resolutions: choices(value.resolutions, resolutions, 'image resolutions'),
    aspectRatios: choices(value.aspectRatios, IMAGE_ASPECT_RATIOS, 'image aspect ratios'),
    maxReferenceImages: inRange(
      value.maxReferenceImages,
      'reference image limit',
      0,
      IMAGE_MAX_REFERENCE_IMAGES,
    ),
    maxOutputs: choices([value.maxOutputs], IMAGE_OUTPUT_COUNTS, 'image output count')[0]!,
  }
  if (value.outputFormat !== undefined && !isOneOf(IMAGE_OUTPUT_FORMATS, value.outputFormat))
    throw new Error('Choose an image format')
  const leavesFormat = value.outputFormat === 'endpoint' && protocol === 'openai-images'
  return { ...settings, ...(leavesFormat && { outputFormat: 'endpoint' }) }
}

function videoSettings(value: unknown): VideoUsageSettings {
  if (!isRecord(value) || !isKeyOf<VideoProtocol>(VIDEO_PROTOCOL_LABELS, value.protocol))
    throw new Error('Choose a video protocol')
  const { durations } = value
  if (!Array.isArray(durations) || durations.length === 0 || durations.length > MAX_DURATIONS)
    throw new Error('Choose video durations')
  const maxReferenceImages = inRange(
    value.maxReferenceImages,
    'reference image limit',
    0,
    MAX_VIDEO_REFERENCES,
  )
  const referenceModes = choices(value.referenceModes, VIDEO_REFERENCE_MODES, 'video reference modes')
  if (!referenceModes.includes('reference') && maxReferenceImages > 2)
    throw new Error('Frame mode accepts at most two reference images')
  return {
    protocol: value.protocol,
    ...ownEndpoint(value),
    resolutions: choices(value.resolutions, VIDEO_RESOLUTIONS, 'video resolutions'),
    aspectRatios: choices(value.aspectRatios, VIDEO_ASPECT_RATIOS, 'video aspect ratios'),
    durations: ascending(durations.map((duration) => inRange(duration, 'video duration', 1, MAX_DURATIONS))),
    maxReferenceImages,
    referenceModes,
  }
}

function model3DSettings(value: unknown): Model3DUsageSettings {
  if (
    !isRecord(value) ||
    !isOneOf(MODEL3D_PROTOCOLS, value.protocol) ||
    !isOneOf(['image-to-3d', 'multi-image-to-3d'] as const, value.operation) ||
    !isOneOf(['standard', 'smart-topology'] as const, value.modelType)
  )
    throw new Error('Choose a 3D generation protocol and template')
  const { protocol, operation, modelType, supportsTexture, supportsPbr } = value
  if (protocol !== 'meshy' && modelType !== 'standard')
    throw new Error('Smart topology is only supported by Meshy')
  if (modelType === 'smart-topology' && operation === 'multi-image-to-3d')
    throw new Error('Smart topology requires a single image')

  const mostImages = operation === 'image-to-3d' ? 1 : protocol === 'hyper3d' ? 5 : 4
  const maxReferenceImages = inRange(value.maxReferenceImages, '3D reference image limit', 1, mostImages)
  const polycount = polycountRange(value.polycount, protocol)
  if (
    typeof supportsTexture !== 'boolean' ||
    typeof supportsPbr !== 'boolean' ||
    (supportsPbr && !supportsTexture)
  )
    throw new Error('PBR requires texture support')
  const defaults = generationDefaults(value.defaults, supportsTexture, supportsPbr)
  const operations = model3DOperations(value.operations, protocol)
  return {
    ...(operations && { operations }),
    protocol,
    ...ownEndpoint(value),
    operation,
    modelType,
    maxReferenceImages,
    polycount,
    supportsTexture,
    supportsPbr,
    ...(defaults && { defaults }),
  }
}

function polycountRange(value: unknown, protocol: Model3DProtocol): PolycountRange {
  if (!isRecord(value)) throw new Error('Set the 3D polycount range')
  const bounds = POLYCOUNT_BOUNDS[protocol]
  const min = inRange(value.min, 'minimum polycount', bounds.min, bounds.max)
  const max = inRange(value.max, 'maximum polycount', min, bounds.max)
  const initial = inRange(value.default, 'default polycount', min, max)
  const { presets } = value
  if (!Array.isArray(presets) || presets.length === 0 || presets.length > MAX_POLYCOUNT_PRESETS)
    throw new Error('Set polycount presets')
  return {
    min,
    max,
    default: initial,
    presets: ascending(presets.map((preset) => inRange(preset, 'polycount preset', min, max))),
  }
}

function generationDefaults(value: unknown, supportsTexture: boolean, supportsPbr: boolean) {
  if (value === undefined) return undefined
  const { texture, pbr } = isRecord(value) ? value : {}
  if (
    typeof texture !== 'boolean' ||
    typeof pbr !== 'boolean' ||
    (texture && !supportsTexture) ||
    (pbr && !(texture && supportsPbr))
  )
    throw new Error('Generation defaults must use supported texture and PBR options')
  return { texture, pbr }
}

function model3DOperations(value: unknown, protocol: Model3DProtocol) {
  if (value === undefined) return undefined
  if (Array.isArray(value) && value.length === 0) return []
  return choices(value, protocolOperations(protocol), '3D operations')
}

function ownEndpoint({ baseUrl }: Fields) {
  return baseUrl !== undefined && baseUrl !== '' && { baseUrl: normalizeEndpoint(baseUrl) }
}

function inRange(value: unknown, label: string, min: number, max: number): number {
  if (typeof value !== 'number' || !Number.isSafeInteger(value) || value < min || value > max)
    throw new Error(`Check ${label} (${min}–${max})`)
  return value
}

function choices<T>(value: unknown, allowed: readonly T[], label: string): T[] {
  const isValid =
    Array.isArray(value) &&
    value.length > 0 &&
    value.length <= allowed.length &&
    value.every((choice) => isOneOf(allowed, choice))
  if (!isValid) throw new Error(`Choose supported ${label}`)
  return [...new Set<T>(value)]
}

function ascending(values: number[]): number[] {
  return [...new Set(values)].toSorted((one, other) => one - other)
}

function isKeyOf<Key extends string>(record: Record<Key, string>, value: unknown): value is Key {
  return typeof value === 'string' && Object.hasOwn(record, value)
}
