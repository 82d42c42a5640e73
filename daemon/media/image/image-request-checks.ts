import { IMAGE_SIZE_ASPECT_RATIOS } from '#shared/core/contracts.ts'
import { definedOnly, ownEntry } from '#shared/core/record.ts'
import type { ImageModel } from '#shared/media/image-models.ts'
import { ImageGenerationError } from '../media-error.ts'
import {
  ignoredImageOptions,
  matchingImageOptions,
  supportedImageDimensions,
  type ImageDimensions,
} from '../media-requests.ts'
import type { ImageGenerationInput } from './image-generation.ts'

/** All three older sizes lie near 1K; without that, a larger picture serves better than a smaller one. */
const LEGACY_SIZE_RESOLUTIONS = ['1K', '2K', '4K', '512']

/** Refuses what the model doesn't take, before anything is paid. */
export function checkImageRequest(
  model: ImageModel,
  { prompt, images = [], params = {} }: ImageGenerationInput,
) {
  const { maxReferenceImages: most = Infinity, minReferenceImages: fewest = 0 } = model
  if (images.length > 0 && !model.supportsReferenceImage)
    throw refusal('Reference images are not supported by the selected model')
  if (images.length > most) throw refusal(`The selected image model supports up to ${most} reference images`)
  if (images.length < fewest)
    throw refusal(
      `The selected image model needs at least ${fewest} reference image${fewest === 1 ? '' : 's'}`,
    )
  if (!prompt.trim() && !(model.promptOptionalWithReference && images.length > 0))
    throw refusal('Add a prompt before generating')
  if (Object.keys(params).length > 0 && model.protocol !== 'plugin')
    throw refusal(`${model.name} has no settings of its own; leave out params`)
}

/** The dimensions to send: an older size becomes a pair where it must, and what the model chooses itself is dropped. */
export function fitImageDimensions(model: ImageModel, asked: ImageDimensions): ImageDimensions {
  const dimensions = { size: asked.size, resolution: asked.resolution, aspectRatio: asked.aspectRatio }
  const kept = without(dimensions, ignoredImageOptions(model, dimensions))
  const fitted: ImageDimensions = legacySizeOption(model, kept) ?? kept
  if (fitted.size && !model.sizes.includes(fitted.size))
    throw refusal('Image size is not supported by the selected model')
  if ((fitted.resolution || fitted.aspectRatio) && !isOffered(model, fitted))
    throw refusal(
      `Image resolution and aspect ratio are not supported by the selected model. Supported dimensions: ${supportedImageDimensions(model)}.`,
    )
  return without(fitted, ignoredImageOptions(model, fitted))
}

function legacySizeOption(model: ImageModel, { size, resolution, aspectRatio }: ImageDimensions) {
  if (!size || resolution || aspectRatio || model.sizes.length > 0) return undefined
  const ratio = ownEntry<string>(IMAGE_SIZE_ASPECT_RATIOS, size)
  const options = model.generationOptions.filter((option) => option.aspectRatio === ratio)
  return LEGACY_SIZE_RESOLUTIONS.flatMap((each) => options.filter((option) => option.resolution === each))[0]
}

function isOffered(model: ImageModel, { resolution, aspectRatio }: ImageDimensions) {
  const choosesOne = model.supportsResolution === false || model.supportsAspectRatio === false
  if (choosesOne) return matchingImageOptions(model, { resolution, aspectRatio }).length > 0
  return model.generationOptions.some(
    (option) => option.resolution === resolution && option.aspectRatio === aspectRatio,
  )
}

function without(dimensions: ImageDimensions, names: (keyof ImageDimensions)[]) {
  const rest = definedOnly(dimensions)
  for (const name of names) delete rest[name]
  return rest
}

function refusal(message: string) {
  return new ImageGenerationError(message, 400)
}
