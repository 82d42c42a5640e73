// What the agent is told of a model: only what it needs to write a valid call.
import { definedOnly } from '#shared/core/record.ts'
import type { AudioCatalog, AudioCatalogModel } from '#shared/media/audio/audio-catalog.ts'
import type { ImageModel } from '#shared/media/image-models.ts'
import type { MediaCatalogEntry } from '#shared/media/media-catalog.ts'
import type { Model3DCatalogEntry } from '#shared/media/model3d/model3d-catalog.ts'
import { remeshPolycountFor, type Model3DOperation } from '#shared/media/model3d/model3d-operations.ts'
import type { VideoCatalogModel } from '#shared/media/video-models.ts'
import { imageDimensionSupport } from '../../media/media-requests.ts'

/**
 * Keeps one long name from filling the agent's context. Longer names are cut without a mark, so
 * the id stays the way to tell models apart.
 */
const MAX_NAME_LENGTH = 100
/**
 * In percent, for a model that reads text but states no range of its own.
 */
const DEFAULT_SPEED_RANGE = [-50, 100]

/**
 * An undefined value means that the field is left out. That is why a minimum of 0 and an empty
 * params list are turned into undefined: neither tells the agent anything it must act on.
 */
export function describeImageModel(model: ImageModel) {
  const takes = imageDimensionSupport(model)
  return definedOnly({
    ...identity(model),
    acceptsResolution: takes.resolution,
    acceptsAspectRatio: takes.aspectRatio,
    ...imageDimensions(model, takes),
    supportsReferenceImage: model.supportsReferenceImage,
    minReferenceImages: model.minReferenceImages || undefined,
    referenceImageLabels: model.referenceImageLabels,
    params: model.params?.length ? model.params.map(describeParam) : undefined,
  })
}

export function describeVideoModel(model: VideoCatalogModel) {
  return definedOnly({
    ...identity(model),
    resolutions: model.resolutions,
    aspectRatios: model.aspectRatios,
    durationsSeconds: model.durations,
    maxImageReferences: model.maxImageReferences,
    imageReferenceMode: model.imageReferenceMode,
    imageAspectRatios: model.imageAspectRatios,
    frameAspectRatios: model.frameAspectRatios,
  })
}

export function describeAudioModel(model: AudioCatalogModel, { providers }: AudioCatalog) {
  const can = model.capabilities
  // Voices belong to the provider, not the model. If the catalog has no entry for it, both voice
  // fields come out false.
  const provider = providers.find((each) => each.provider === model.provider)
  // Missing capabilities are spelled out as false, so the agent reads a clear no. Sample rates are
  // given per format and also as one list without repeats: 44100 for one format with 44100 and
  // 48000 for another gives 44100, 48000.
  return definedOnly({
    ...identity(model),
    produces: can.produces,
    readsText: can.readsText ?? false,
    formats: can.formats,
    sampleRates: can.sampleRatesByFormat && distinct(Object.values(can.sampleRatesByFormat).flat()),
    sampleRatesByFormat: can.sampleRatesByFormat,
    requiresVoice: can.requiresVoice ?? false,
    hasDefaultVoice: Boolean(provider?.defaultVoiceId),
    listsVoices: provider?.listsVoices ?? false,
    speedPercentRange: can.readsText ? (can.speedRange ?? DEFAULT_SPEED_RANGE) : undefined,
    supportsPitch: can.supportsPitch ?? false,
    supportsVolume: can.supportsVolume ?? false,
    supportsStyle: can.supportsStyle ?? false,
    supportsSSML: can.supportsSSML ?? false,
    supportsSpeechOptions: can.supportsSpeechOptions ?? false,
    supportsLoop: can.supportsLoop ?? false,
    supportsInstrumental: can.supportsInstrumental ?? false,
    minDurationSeconds: can.minDurationSeconds,
    maxDurationSeconds: can.maxDurationSeconds,
    maxTextCharacters: can.maxTextCharacters,
  })
}

export function describe3DModel(model: Model3DCatalogEntry, operation: Model3DOperation) {
  // A catalog entry that says nothing about textures or PBR counts as supporting them.
  const { maxReferenceImages, referenceImageLabels, supportsTexture = true, supportsPbr = true } = model
  // Remeshing has a polycount range of its own. The presets are split off only to keep them out of
  // the answer.
  const { presets: _presets, ...polycount } =
    operation === 'remesh' ? remeshPolycountFor(model) : model.polycount
  // Each operation gets just the fields that it can use: reference images only for image, no
  // polycount for retexture, and for animate nothing beyond identity and operations. PBR is
  // reported only together with textures, since it can't be had alone.
  return definedOnly({
    ...identity(model),
    operations: model.operations ?? ['image'],
    ...(operation === 'image' && { maxReferenceImages, referenceImageLabels }),
    ...(operation !== 'animate' && {
      polycount: operation === 'retexture' ? undefined : polycount,
      supportsTexture,
      supportsPbr: supportsTexture && supportsPbr,
      defaults: model.defaults,
    }),
  })
}

function identity({ provider, id, name }: MediaCatalogEntry) {
  return { provider, id, name: name.slice(0, MAX_NAME_LENGTH) }
}

function imageDimensions(
  { generationOptions }: ImageModel,
  takes: { resolution: boolean; aspectRatio: boolean },
) {
  // Has one of three shapes, or is empty, depending on which of the two settings the model takes.
  // The groups keep the order in which the resolutions first appear.
  const byResolution = Map.groupBy(generationOptions, ({ resolution }) => resolution)
  const ratios = (options: typeof generationOptions) =>
    distinct(options.map(({ aspectRatio }) => aspectRatio))
  if (!takes.resolution) return takes.aspectRatio ? { aspectRatios: ratios(generationOptions) } : {}
  if (!takes.aspectRatio) return { resolutions: [...byResolution.keys()] }
  // Ratios are listed per resolution because not every pair has to exist: 1K with 1:1 and 3:2 but
  // 2K with 1:1 only becomes 1K: [1:1, 3:2], 2K: [1:1].
  const pairs = [...byResolution].map(([resolution, options]) => [resolution, ratios(options)] as const)
  return { aspectRatiosByResolution: Object.fromEntries(pairs) }
}

/**
 * Options are cut down to the values that a call may pass; their other fields are dropped.
 */
function describeParam(param: NonNullable<ImageModel['params']>[number]) {
  const { key, type, title, description, options, minimum, maximum } = param
  return definedOnly({
    key,
    type,
    title,
    description: description || undefined,
    default: param.default,
    options: options?.map(({ value }) => value),
    minimum,
    maximum,
  })
}

/**
 * A Set keeps the first of equal values in place, so the catalog's order survives.
 */
function distinct<Value>(values: Value[]) {
  return [...new Set(values)]
}
