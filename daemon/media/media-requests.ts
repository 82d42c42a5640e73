import { preferredImageOption } from '#shared/canvas/generation-nodes.ts'
import { DEFAULT_IMAGE_NODE_CONFIG } from '#shared/media/generation-config.ts'
import type { ImageModel } from '#shared/media/image-models.ts'
import type { MediaCatalog } from '#shared/media/media-catalog.ts'
import {
  defaultSeedanceReferenceMode,
  isSeedanceProviderId,
  type VideoCatalogModel,
  type VideoReferenceMode,
} from '#shared/media/video-models.ts'
import { videoReferenceAspectRatios } from '#shared/media/video-references.ts'
import { isSameModel, modelRef, type ModelRef } from '#shared/models/model-ref.ts'
import { ToolRunError } from './media-error.ts'

interface CatalogModels {
  image: ImageModel
  video: VideoCatalogModel
}
type Media = keyof CatalogModels
type Catalogs = { [Kind in Media]: (signal?: AbortSignal) => Promise<MediaCatalog<CatalogModels[Kind]>> }

export interface ImageDimensions {
  size?: string
  resolution?: string
  aspectRatio?: string
}

export interface ImageChoices extends ImageDimensions {
  imageModel?: ModelRef
  images?: readonly unknown[]
}

export interface VideoChoices {
  model?: ModelRef
  duration?: number
  resolution?: string
  aspectRatio?: string
  references?: readonly unknown[]
  referenceMode?: VideoReferenceMode
}

/**
 * Decides which image or video model a generation uses, and fills in the options that it left out. A request keeps the
 * order of its fields: the canvas recognises a repeated one by the hash of its JSON.
 */
export class MediaRequests {
  #catalogs: Catalogs
  #globalDefault: (media: Media) => ModelRef | undefined

  constructor(catalogs: Catalogs, globalDefault: (media: Media) => ModelRef | undefined) {
    this.#catalogs = catalogs
    this.#globalDefault = globalDefault
  }

  /** The model of a request that names none. `ref` comes without `model` when the choice isn't listed. */
  async effective<Kind extends Media>(media: Kind, projectDefault?: ModelRef, signal?: AbortSignal) {
    const { models, defaultModel } = await this.#catalogs[media](signal)
    const chosen = projectDefault ?? this.#globalDefault(media) ?? defaultModel ?? models[0]
    const ref = chosen && modelRef(chosen)
    return { models, ref, model: models.find((model) => isSameModel(model, ref)) }
  }

  /** `undefined` when no model is chosen or connected. An unlisted model passes on, for generation to refuse. */
  async image<Input extends ImageChoices>(
    input: Input,
    projectDefault?: ModelRef,
    signal?: AbortSignal,
  ): Promise<(Input & ImageDimensions & { imageModel: ModelRef }) | undefined> {
    const named = input.imageModel ?? projectDefault ?? this.#globalDefault('image')
    const isPartial = !input.size && !(input.resolution && input.aspectRatio)
    // Listing models asks providers over the network.
    if (named && !isPartial) return { ...input, imageModel: modelRef(named) }

    const { ref, model } = await this.effective('image', named, signal)
    if (!ref) return undefined
    const request = { ...input, imageModel: ref }
    return isPartial && model ? withImageDimensions(model, request) : request
  }

  async video<Input extends VideoChoices>(
    input: Input,
    projectDefault?: ModelRef,
    signal?: AbortSignal,
  ): Promise<(Input & VideoChoices & { model: ModelRef }) | undefined> {
    const { ref, model } = await this.effective('video', input.model ?? projectDefault, signal)
    if (!ref) return undefined
    const request = { ...input, model: ref }
    return model ? completeVideoOptions(model, request) : request
  }
}

function withImageDimensions<Input extends ImageChoices>(model: ImageModel, input: Input): Input {
  const takes = imageDimensionSupport(model)
  if (!takes.resolution && !takes.aspectRatio) {
    // The model ignores both, but a request with references is refused without them.
    if (input.images) return { ...input, ...DEFAULT_IMAGE_NODE_CONFIG }
    const request = { ...input }
    delete request.resolution
    delete request.aspectRatio
    return request
  }
  const asksNothing = !input.resolution && !input.aspectRatio && !input.images
  if (asksNothing && model.generationOptions.length === 0) return input
  return { ...input, ...completeImageDimensions(model, input) }
}

/** False: the model chooses that dimension itself. */
export function imageDimensionSupport({ protocol, supportsResolution, supportsAspectRatio }: ImageModel) {
  return {
    resolution: protocol !== 'codex-cli' && supportsResolution !== false,
    aspectRatio: protocol !== 'codex-cli' && supportsAspectRatio !== false,
  }
}

/** The dimensions that a request set although the model chooses them itself. */
export function ignoredImageOptions(model: ImageModel, request: ImageDimensions): (keyof ImageDimensions)[] {
  const support = imageDimensionSupport(model)
  const takes = { ...support, size: support.resolution || support.aspectRatio }
  return (['size', 'resolution', 'aspectRatio'] as const).filter((name) => request[name] && !takes[name])
}

/** The dimensions as text, such as "1K (1:1, 3:2); 2K (9:16)". */
export function supportedImageDimensions({ generationOptions }: ImageModel): string {
  const groups = [...Map.groupBy(generationOptions, ({ resolution }) => resolution)].map(
    ([resolution, options]) =>
      `${resolution} (${[...new Set(options.map(({ aspectRatio }) => aspectRatio))].join(', ')})`,
  )
  return groups.join('; ') || 'none'
}

/** The model's options that agree with what was asked, in the dimensions that it takes. */
export function matchingImageOptions(model: ImageModel, { resolution, aspectRatio }: ImageDimensions) {
  const takes = imageDimensionSupport(model)
  return model.generationOptions.filter(
    (option) =>
      (!resolution || !takes.resolution || option.resolution === resolution) &&
      (!aspectRatio || !takes.aspectRatio || option.aspectRatio === aspectRatio),
  )
}

export function completeImageDimensions(model: ImageModel, input: ImageDimensions) {
  const picked = preferredImageOption(
    { generationOptions: matchingImageOptions(model, input) },
    input.aspectRatio,
  )
  if (!picked)
    throw new ToolRunError(
      `The selected image model cannot use those dimensions. Supported dimensions: ${supportedImageDimensions(model)}.`,
      400,
    )
  return {
    resolution: input.resolution ?? picked.resolution,
    aspectRatio: input.aspectRatio ?? picked.aspectRatio,
  }
}

export function completeVideoOptions<Input extends VideoChoices>(
  model: VideoCatalogModel,
  input: Input,
): Input {
  const mode =
    input.referenceMode ??
    (isSeedanceProviderId(model.provider) ? defaultSeedanceReferenceMode(model) : model.imageReferenceMode)
  return {
    ...input,
    duration: input.duration ?? model.durations[0],
    resolution: input.resolution ?? model.resolutions[0],
    aspectRatio:
      input.aspectRatio ?? videoReferenceAspectRatios(model, input.references?.length ?? 0, mode)[0],
  }
}
