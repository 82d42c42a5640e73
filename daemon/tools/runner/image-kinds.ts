import {
  IMAGE_ASPECT_RATIOS,
  IMAGE_MAX_REFERENCE_IMAGES,
  IMAGE_OUTPUT_COUNTS,
  IMAGE_RESOLUTIONS,
  IMAGE_SIZES,
} from '#shared/core/contracts.ts'
import { sniffImageType } from '#shared/core/image-type.ts'
import { sizeText } from '#shared/core/limit-text.ts'
import { isOneOf, trimmedText } from '#shared/core/outside-values.ts'
import { definedOnly, isRecord, ownEntry } from '#shared/core/record.ts'
import { BACKGROUND_IMAGE_MAX_BYTES } from '../../media/image/image-background.ts'
import {
  IMAGE_MEDIA_TYPES,
  type GeneratedImage,
  type ImageGenerationInput,
} from '../../media/image/image-generation.ts'
import type { ProviderImages } from '../../media/image/provider-images.ts'
import { RefusedImageError } from '../../media/media-error.ts'
import { mediaName, PartialRunError, type MediaBytes, type RunContent } from './run-store.ts'
import { isPromptImage, isText, refuse, type Execution, type ToolRequest } from './tool-request.ts'

const MAX_BACKGROUND_BASE64_LENGTH = Math.ceil(BACKGROUND_IMAGE_MAX_BYTES / 3) * 4
const EXTENSIONS = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/gif': 'gif',
  'image/avif': 'avif',
  'image/svg+xml': 'svg',
}

export type ImageGenerator = Pick<ProviderImages, 'generate' | 'removeBackground' | 'backgroundRemovalModels'>

export async function generateImages(
  generator: ImageGenerator,
  request: ToolRequest,
  { journal, signal }: Execution,
): Promise<RunContent> {
  const input = checkedImageInput(request)
  const { imageModel, requestedPrompt, pluginChanges, outputs = 1 } = request
  const results = await Promise.allSettled(
    Array.from({ length: outputs }, () => generator.generate(input, signal, { journal, outputs })),
  )

  const files = results.flatMap((result, index) => {
    const image = arrivedImage(result)
    return image ? imageFile(image, outputs > 1 ? `output-${index + 1}` : 'output', input.prompt) : []
  })
  const isChanged = pluginChanges?.length && requestedPrompt !== undefined
  const content = {
    model: imageModel,
    files,
    ...(isChanged && { prompt: input.prompt, requestedPrompt, pluginChanges }),
  }
  const failure = results.find((result) => result.status === 'rejected')
  if (failure) throw files.length > 0 ? new PartialRunError(content, failure.reason) : failure.reason
  return content
}

export async function removeBackground(
  generator: ImageGenerator,
  { image, model }: ToolRequest,
  { journal, signal }: Execution,
): Promise<RunContent> {
  if (!isPromptImage(image, IMAGE_MEDIA_TYPES) || image.data.length > MAX_BACKGROUND_BASE64_LENGTH)
    refuse(`Choose one PNG, JPEG or WebP image of at most ${sizeText(BACKGROUND_IMAGE_MAX_BYTES)}`)
  if (!isText(model?.provider) || !isText(model.id)) refuse('Choose a background removal model')

  const result = await generator.removeBackground(model, Buffer.from(image.data, 'base64'), signal, journal)
  return { model, files: [imageFile(result, 'output', 'Remove background')] }
}

function checkedImageInput(request: ToolRequest): ImageGenerationInput {
  const { imageModel, size, resolution, aspectRatio, outputs = 1, images = [], params = {} } = request
  const prompt = trimmedText(request.prompt)
  if (!prompt && !images?.length) refuse('Prompt or reference image is required')

  const isConfigured = [resolution, aspectRatio, request.outputs, request.images].some(isGiven)
  if (isConfigured && isGiven(size))
    refuse('Image size cannot be combined with resolution, aspect ratio, output count, or reference images')
  if (isConfigured && !(resolution && aspectRatio))
    refuse('Resolution and aspect ratio are required for configured image generation')
  if (isGiven(size) && !isOneOf(IMAGE_SIZES, size)) refuse('Unsupported image size')
  if (isConfigured && !isOneOf(IMAGE_RESOLUTIONS, resolution)) refuse('Unsupported image resolution')
  if (isConfigured && !isOneOf(IMAGE_ASPECT_RATIOS, aspectRatio)) refuse('Unsupported image aspect ratio')
  if (!isOneOf(IMAGE_OUTPUT_COUNTS, outputs)) refuse('Unsupported image output count')
  if (
    !Array.isArray(images) ||
    images.length > IMAGE_MAX_REFERENCE_IMAGES ||
    !images.every((image) => isPromptImage(image, IMAGE_MEDIA_TYPES))
  )
    refuse(`Up to ${IMAGE_MAX_REFERENCE_IMAGES} PNG, JPEG, or WebP images are supported`)
  if (!isRecord(params) || !Object.values(params).every(isSettingValue))
    refuse('params must be an object of text, number or true/false values')

  return definedOnly({
    prompt,
    imageModel,
    ...(Object.keys(params).length > 0 && { params }),
    ...(request.transparentBackground && { transparentBackground: true }),
    ...(isConfigured ? { resolution, aspectRatio } : { size: size ?? IMAGE_SIZES[0] }),
    ...(images.length > 0 && { images }),
  })
}

function arrivedImage(result: PromiseSettledResult<GeneratedImage>): MediaBytes | undefined {
  if (result.status === 'fulfilled') return result.value
  return result.reason instanceof RefusedImageError ? result.reason.image : undefined
}

/** The bytes decide the type: providers mislabel their pictures. */
function imageFile({ bytes, mediaType: stated }: MediaBytes, stem: string, titleText: string) {
  const mediaType = sniffImageType(bytes) ?? stated
  const name = `${stem}.${ownEntry(EXTENSIONS, mediaType) ?? 'webp'}`
  return { name, mediaType, title: mediaName(titleText, name), bytes }
}

function isGiven(value: unknown) {
  return value !== undefined
}

function isSettingValue(value: unknown) {
  return ['string', 'number', 'boolean'].includes(typeof value)
}
