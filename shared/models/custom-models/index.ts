import { IMAGE_SIZES } from '#shared/core/contracts.ts'
import { generationOptions, type ImageModel, type ImageProtocol } from '#shared/media/image-models.ts'
import { knownImageReferenceLimit } from '#shared/media/image-reference-limits.ts'
import type { MediaCatalogEntry } from '#shared/media/media-catalog.ts'
import { hyper3DCredits } from '#shared/media/model3d/cloud-models.ts'
import type { Model3DCatalogEntry } from '#shared/media/model3d/model3d-catalog.ts'
import {
  protocolOperations,
  type Model3DOperation,
  type Model3DProtocol,
  type PolycountRange,
} from '#shared/media/model3d/model3d-operations.ts'
import type { VideoCatalogModel, VideoReferenceMode } from '#shared/media/video-models.ts'

export const IMAGE_PROTOCOL_LABELS = {
  'openai-images': 'OpenAI Images',
  'gemini-generate-content': 'Gemini Generate Content',
  'openrouter-images': 'OpenRouter Images',
  'volcengine-images': 'Seedream',
} as const satisfies Record<ImageProtocol, string>

export const VIDEO_PROTOCOL_LABELS = {
  'openrouter-videos': 'OpenRouter Videos',
  seedance: 'Seedance',
} as const
export type VideoProtocol = keyof typeof VIDEO_PROTOCOL_LABELS

export interface ImageUsageSettings {
  protocol: ImageProtocol
  /** Takes this usage's requests to another address than the provider's. */
  baseUrl?: string
  resolutions: string[]
  aspectRatios: string[]
  maxReferenceImages: number
  maxOutputs: number
  /** Leaves the file format to an endpoint that doesn't let one choose. */
  outputFormat?: 'endpoint'
}

export interface VideoUsageSettings {
  protocol: VideoProtocol
  baseUrl?: string
  resolutions: string[]
  aspectRatios: string[]
  /** Whole seconds, ascending. */
  durations: number[]
  maxReferenceImages: number
  /** The first one is the model's default. */
  referenceModes: VideoReferenceMode[]
}

export interface Model3DUsageSettings {
  /** What the model does besides turning images into 3D. */
  operations?: Model3DOperation[]
  protocol: Model3DProtocol
  baseUrl?: string
  operation: 'image-to-3d' | 'multi-image-to-3d'
  modelType: 'standard' | 'smart-topology'
  maxReferenceImages: number
  polycount: PolycountRange
  supportsTexture: boolean
  supportsPbr: boolean
  defaults?: { texture: boolean; pbr: boolean }
}

/** What the application may use a custom model for; an empty record means for nothing. */
export interface ModelUsages {
  language?: true
  image?: ImageUsageSettings
  video?: VideoUsageSettings
  '3d'?: Model3DUsageSettings
}
export const MODEL_USAGES = ['language', 'image', 'video', '3d'] as const
export type ModelUsage = (typeof MODEL_USAGES)[number]

/** A model that says nothing of its uses is a language model. */
export function modelUsages({ usages }: { usages?: ModelUsages }): ModelUsages {
  return usages ?? { language: true }
}

export function modelUsageList(model: { usages?: ModelUsages }): ModelUsage[] {
  const usages = modelUsages(model)
  return MODEL_USAGES.filter((usage) => usages[usage])
}

export function defaultImageSettings(
  protocol: ImageProtocol = 'openai-images',
  modelId = '',
): ImageUsageSettings {
  return {
    protocol,
    resolutions: ['1K'],
    aspectRatios: ['1:1', '3:2', '2:3'],
    maxReferenceImages: knownImageReferenceLimit(modelId) ?? 1,
    maxOutputs: 1,
  }
}

export function defaultVideoSettings(protocol: VideoProtocol = 'openrouter-videos'): VideoUsageSettings {
  return {
    protocol,
    resolutions: ['720p'],
    aspectRatios: ['16:9', '9:16', '1:1'],
    durations: [6],
    maxReferenceImages: 1,
    referenceModes: ['reference'],
  }
}

/** Only Meshy has more than one type of model. */
export function defaultModel3DSettings(
  modelType: Model3DUsageSettings['modelType'] = 'standard',
  protocol: Model3DProtocol = 'meshy',
): Model3DUsageSettings {
  const shared = { protocol, supportsTexture: true, supportsPbr: true }
  if (protocol !== 'meshy') {
    const isTripo = protocol === 'tripo'
    return {
      ...shared,
      operation: 'multi-image-to-3d',
      modelType: 'standard',
      maxReferenceImages: isTripo ? 4 : 5,
      polycount: isTripo
        ? { min: 50, max: 20_000, default: 4000, presets: [1000, 4000, 10_000, 20_000] }
        : { min: 500, max: 1_000_000, default: 4000, presets: [1000, 4000, 10_000, 20_000, 100_000] },
    }
  }
  return {
    ...shared,
    operation: 'image-to-3d',
    modelType,
    maxReferenceImages: 1,
    polycount:
      modelType === 'smart-topology'
        ? { min: 100, max: 15_000, default: 4000, presets: [1000, 4000, 10_000, 15_000] }
        : { min: 100, max: 300_000, default: 30_000, presets: [10_000, 30_000, 100_000] },
  }
}

interface ModelProvider {
  id: string
  name: string
}
interface CustomModel {
  id: string
  name: string
  usages?: ModelUsages
}

/** A custom model's place in the image catalog. */
export function customImageModel(provider: ModelProvider, model: CustomModel): ImageModel | undefined {
  const settings = model.usages?.image
  return (
    settings && {
      ...catalogEntry(provider, model),
      protocol: settings.protocol,
      sizes: IMAGE_SIZES,
      generationOptions: generationOptions(settings.resolutions, settings.aspectRatios),
      supportsReferenceImage: settings.maxReferenceImages > 0,
      maxReferenceImages: settings.maxReferenceImages,
      maxOutputs: settings.maxOutputs,
    }
  )
}

export function customVideoModel(provider: ModelProvider, model: CustomModel): VideoCatalogModel | undefined {
  const settings = model.usages?.video
  return (
    settings && {
      ...catalogEntry(provider, model),
      resolutions: settings.resolutions,
      aspectRatios: settings.aspectRatios,
      durations: settings.durations,
      maxImageReferences: settings.maxReferenceImages,
      imageReferenceMode: settings.referenceModes[0],
      referenceModes: settings.referenceModes,
    }
  )
}

export function customModel3D(provider: ModelProvider, model: CustomModel): Model3DCatalogEntry | undefined {
  const settings = model.usages?.['3d']
  return (
    settings && {
      ...model3DModel(provider.id, provider.name, { ...model, settings }),
      operations: ['image', ...(settings.operations ?? []).filter((operation) => operation !== 'image')],
    }
  )
}

export function model3DModel(
  provider: string,
  providerName: string,
  model: { id: string; name: string; settings: Model3DUsageSettings },
): Model3DCatalogEntry {
  const { settings } = model
  const estimatedCredits = settings.protocol === 'hyper3d' ? hyper3DCredits(model.id) : undefined
  return {
    ...catalogEntry({ id: provider, name: providerName }, model),
    protocol: settings.protocol,
    operations: protocolOperations(settings.protocol),
    ...(settings.protocol === 'tripo' && { referenceImageLabels: ['Front', 'Left', 'Back', 'Right'] }),
    ...(estimatedCredits !== undefined && { estimatedCredits }),
    maxReferenceImages: settings.maxReferenceImages,
    polycount: settings.polycount,
    supportsTexture: settings.supportsTexture,
    supportsPbr: settings.supportsPbr,
    defaults: settings.defaults ?? { texture: settings.supportsTexture, pbr: false },
  }
}

function catalogEntry(
  provider: ModelProvider,
  { id, name }: { id: string; name: string },
): MediaCatalogEntry {
  return { provider: provider.id, providerName: provider.name, id, name }
}

const KINDS_BEFORE_A_BREAK =
  'embed|embedding|embeddings|rerank|reranker|bge|tts|asr|whisper|moderation|flux|sdxl|stable-diffusion|kolors|' +
  'qwen-image|dall-e|seedream|seedance|imagen|t2v|i2v|t2i'
const NOT_CHAT = new RegExp(
  `(?:^|[/_.:-])(?:(?:${KINDS_BEFORE_A_BREAK})(?:$|[\\d/_.:-])|sensevoice|cosyvoice|fish-speech)`,
  'i',
)

/** Tells by its id alone that a model isn't for chat: many lists name nothing but ids. */
export function namedNotForChat(modelId: string): boolean {
  return NOT_CHAT.test(modelId)
}
