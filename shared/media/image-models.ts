import type { PluginParamView } from '#shared/canvas/canvas-plugin-nodes.ts'
import { IMAGE_ASPECT_RATIOS, IMAGE_SIZES } from '#shared/core/contracts.ts'
import { isOneOf } from '#shared/core/outside-values.ts'
import { knownImageReferenceLimit } from './image-reference-limits.ts'
import { byPreference, type MediaCatalog, type MediaCatalogEntry } from './media-catalog.ts'

export interface ImageGenerationOption {
  resolution: string
  aspectRatio: string
}

/** The protocols that the service speaks itself. */
export type ImageProtocol =
  | 'openai-images'
  | 'gemini-generate-content'
  | 'openrouter-images'
  | 'volcengine-images'

/** An absent optional field means no restriction. */
export interface ImageModel extends MediaCatalogEntry {
  protocol: ImageProtocol | 'plugin' | 'codex-cli'
  /** The older pixel sizes that the model takes directly. */
  sizes: readonly string[]
  /** Every pair that the model accepts. */
  generationOptions: ImageGenerationOption[]
  /** False: the model chooses the resolution itself, and a requested one is dropped. */
  supportsResolution?: boolean
  supportsAspectRatio?: boolean
  supportsReferenceImage: boolean
  maxReferenceImages?: number
  minReferenceImages?: number
  promptOptionalWithReference?: boolean
  /** The settings of a plugin's model, as its manifest declares them. */
  params?: readonly PluginParamView[]
  referenceImageLabels?: string[]
  maxOutputs: number
}

export type BackgroundRemovalModel = MediaCatalogEntry

export interface ImageCatalog extends MediaCatalog<ImageModel> {
  /** Present only when there is at least one. */
  backgroundRemovalModels?: BackgroundRemovalModel[]
}

export interface ImageModelDefinition extends Omit<ImageModel, 'provider' | 'providerName'> {
  protocol: (typeof FAMILIES)[number]['protocol']
  maxReferenceImages: number
}

/** The first family whose pattern fits an id wins. */
const FAMILIES = [
  {
    id: /^gpt-image-1(?:-|$)/,
    protocol: 'openai-images',
    vendor: 'openai',
    resolutions: ['1K'],
    aspectRatios: ['1:1', '3:2', '2:3'],
  },
  {
    id: /^gpt-image-/,
    protocol: 'openai-images',
    vendor: 'openai',
    resolutions: ['1K', '2K', '4K'],
    aspectRatios: ['1:1', '3:2', '2:3', '4:3', '3:4', '16:9', '9:16', '21:9'],
  },
  {
    id: /^gemini-[\w.-]*-image(?:-|$)/,
    protocol: 'gemini-generate-content',
    vendor: 'google',
    resolutions: ['1K'],
    aspectRatios: ['1:1', '3:2', '2:3', '4:3', '3:4', '16:9', '9:16'],
  },
] as const

const PREFERRED_IDS = ['gpt-image-2.5-flare', 'gemini-3.1-flash-image']
const VENDOR_LABEL = /^[^:]{1,40}:\s+/

/** The image models among the ids that an endpoint lists, well-known ones first. */
export function imageModelsForProvider(
  provider: string,
  providerName: string,
  ids: readonly string[],
  capabilities: readonly ImageModel[] = [],
): ImageModel[] {
  return ids
    .flatMap((id) => imageModelDefinition(id, capabilities) ?? [])
    .map((definition) => ({ provider, providerName, ...definition }))
    .sort((one, other) => byPreference(PREFERRED_IDS, one, other) || one.id.localeCompare(other.id))
}

/**
 * What an image model can do by its family, narrowed by its entry in OpenRouter's public catalog (`capabilities`).
 * Returns `undefined` for ids of other kinds of models.
 */
export function imageModelDefinition(
  id: string,
  capabilities: readonly ImageModel[] = [],
): ImageModelDefinition | undefined {
  const family = FAMILIES.find((each) => each.id.test(id))
  if (!family) return undefined
  const known = capabilities.find((model) => model.id === `${family.vendor}/${id}`)
  const supportsReferenceImage = known?.supportsReferenceImage ?? true
  return {
    id,
    name: known ? known.name.replace(VENDOR_LABEL, '') : displayName(id),
    protocol: family.protocol,
    sizes: IMAGE_SIZES,
    generationOptions: familyOptions(family, known),
    supportsReferenceImage,
    maxReferenceImages: supportsReferenceImage
      ? (known?.maxReferenceImages ?? knownImageReferenceLimit(id) ?? 1)
      : 0,
    maxOutputs: known?.maxOutputs ?? 1,
  }
}

function familyOptions(family: (typeof FAMILIES)[number], known: ImageModel | undefined) {
  if (!known?.generationOptions.length) return generationOptions(family.resolutions, family.aspectRatios)
  const ratios = IMAGE_ASPECT_RATIOS.filter((ratio) =>
    known.generationOptions.some(({ aspectRatio }) => aspectRatio === ratio),
  )
  // OpenAI takes pixel sizes, and only the family's own pairs are known to have one.
  if (family.vendor === 'openai')
    return generationOptions(
      family.resolutions,
      ratios.filter((ratio) => isOneOf(family.aspectRatios, ratio)),
    )
  const resolutions = new Set(known.generationOptions.map(({ resolution }) => resolution))
  return generationOptions(known.supportsResolution === false ? family.resolutions : [...resolutions], ratios)
}

/** Every resolution with every aspect ratio, resolution by resolution. */
export function generationOptions(
  resolutions: readonly string[],
  aspectRatios: readonly string[],
): ImageGenerationOption[] {
  return resolutions.flatMap((resolution) => aspectRatios.map((aspectRatio) => ({ resolution, aspectRatio })))
}

function displayName(id: string): string {
  const words = id.split('-').map((word) => {
    if (word === 'gpt') return 'GPT'
    return word.charAt(0).toUpperCase() + word.slice(1)
  })
  return words.join(' ')
}
