import { ownEntry } from '#shared/core/record.ts'
import type { ImageModel } from '#shared/media/image-models.ts'
import { SEEDREAM_REFERENCE_LIMITS } from '#shared/media/image-reference-limits.ts'
import { SEEDANCE_PROVIDERS } from '#shared/media/vendors.ts'
import { SEEDREAM } from '../image/image-sources.ts'

export const SEEDREAM_BASE_URL = SEEDANCE_PROVIDERS['volcengine-ark'].baseUrl

const ASPECT_RATIOS = ['1:1', '4:3', '3:4', '16:9', '9:16', '3:2', '2:3', '21:9']
/** Pixel sizes by resolution, in the order of `ASPECT_RATIOS`. */
const PRO_SIZES: Record<string, string> = {
  '1K': '1024x1024 1152x864 864x1152 1424x800 800x1424 1248x832 832x1248 1568x672',
  '2K': '2048x2048 2368x1776 1776x2368 2816x1584 1584x2816 2496x1664 1664x2496 3136x1344',
}
const STANDARD_SIZES: Record<string, string> = {
  '2K': '2048x2048 2304x1728 1728x2304 2848x1600 1600x2848 2496x1664 1664x2496 3136x1344',
  '4K': '4096x4096 4704x3520 3520x4704 5504x3040 3040x5504 4992x3328 3328x4992 6240x2656',
}

const MODELS = [
  { id: 'doubao-seedream-5-0-pro-260628', name: 'Doubao Seedream 5.0 Pro', sizes: PRO_SIZES },
  { id: 'doubao-seedream-5-0-flash-260915', name: 'Doubao Seedream 5.0 Flash', sizes: PRO_SIZES },
  {
    id: 'doubao-seedream-5-0-260128',
    name: 'Doubao Seedream 5.0',
    sizes: STANDARD_SIZES,
    sequentialImageGeneration: 'disabled',
  },
]

export interface SeedreamRequestOptions {
  size: string
  sequentialImageGeneration?: string
}

export function seedreamModels(): ImageModel[] {
  return MODELS.map(({ id, name, sizes }) => ({
    ...SEEDREAM,
    id,
    name,
    sizes: [],
    generationOptions: Object.keys(sizes).flatMap((resolution) =>
      ASPECT_RATIOS.map((aspectRatio) => ({ resolution, aspectRatio })),
    ),
    supportsReferenceImage: true,
    maxReferenceImages: SEEDREAM_REFERENCE_LIMITS[id],
    maxOutputs: 1,
    protocol: 'volcengine-images',
  }))
}

/** `undefined` for a model, resolution or aspect ratio that the vendor's table doesn't have. */
export function seedreamRequestOptions(
  modelId: string,
  resolution: string,
  aspectRatio: string,
): SeedreamRequestOptions | undefined {
  const model = MODELS.find(({ id }) => id === modelId)
  const size = ownEntry(model?.sizes, resolution)?.split(' ')[ASPECT_RATIOS.indexOf(aspectRatio)]
  return size ? { size, sequentialImageGeneration: model?.sequentialImageGeneration } : undefined
}
