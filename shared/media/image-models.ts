import { IMAGE_SIZES } from '#shared/core/contracts.ts'
import { knownImageReferenceLimit } from './image-reference-limits.ts'

export interface ImageGenerationOption {
  resolution: string
  aspectRatio: string
}

export interface ImageModelDefinition {
  id: string
  name: string
  protocol: 'openai-images' | 'gemini-generate-content'
  sizes: readonly string[]
  generationOptions: ImageGenerationOption[]
  supportsReferenceImage: boolean
  maxReferenceImages: number
  maxOutputs: number
}

/** The first family whose pattern fits an id wins. */
const FAMILIES = [
  {
    id: /^gpt-image-1(?:-|$)/,
    protocol: 'openai-images',
    resolutions: ['1K'],
    aspectRatios: ['1:1', '3:2', '2:3'],
  },
  {
    id: /^gpt-image-/,
    protocol: 'openai-images',
    resolutions: ['1K', '2K', '4K'],
    aspectRatios: ['1:1', '3:2', '2:3', '4:3', '3:4', '16:9', '9:16', '21:9'],
  },
  {
    id: /^gemini-[\w.-]*-image(?:-|$)/,
    protocol: 'gemini-generate-content',
    resolutions: ['1K'],
    aspectRatios: ['1:1', '3:2', '2:3', '4:3', '3:4', '16:9', '9:16'],
  },
] as const

/** What an image model can do, told from its id alone; nothing for ids of other kinds of models. */
export function imageModelDefinition(id: string): ImageModelDefinition | undefined {
  const family = FAMILIES.find((each) => each.id.test(id))
  if (!family) return undefined
  return {
    id,
    name: displayName(id),
    protocol: family.protocol,
    sizes: IMAGE_SIZES,
    generationOptions: generationOptions(family.resolutions, family.aspectRatios),
    supportsReferenceImage: true,
    maxReferenceImages: knownImageReferenceLimit(id) ?? 1,
    maxOutputs: 1,
  }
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
