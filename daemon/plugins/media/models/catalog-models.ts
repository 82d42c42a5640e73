import { pluginParamViews } from '#shared/canvas/canvas-plugin-nodes.ts'
import type { InterfaceLocale } from '#shared/core/interface-locale.ts'
import { definedOnly } from '#shared/core/record.ts'
import type { AudioCapabilities, AudioCatalogModel } from '#shared/media/audio/audio-catalog.ts'
import { generationOptions, type ImageModel } from '#shared/media/image-models.ts'
import type { Model3DCatalogEntry } from '#shared/media/model3d/model3d-catalog.ts'
import type { VideoCatalogModel } from '#shared/media/video-models.ts'
import type {
  PluginAudioModel,
  PluginImageModel,
  PluginModel3D,
  PluginProcessingModel3D,
  PluginVideoModel,
} from '#shared/plugins/manifest/media-schema.ts'
import { localizePluginString } from '#shared/plugins/plugin-package.ts'
import { providerName, type MediaProviderItem } from '../provider-items.ts'

// The models that plugins declare, in the shapes of the four catalogs.

/** What every catalog says of a model. Without a title, its id is its name. */
export function catalogEntry(
  item: MediaProviderItem,
  { id, title }: { id: string; title?: string },
  locale: InterfaceLocale = 'en',
) {
  const name = title === undefined ? id : localizePluginString(item.entry, title, locale)
  return { provider: item.id, providerName: providerName(item, locale), id, name }
}

export function imageCatalogModel(
  item: MediaProviderItem,
  model: PluginImageModel,
  locale: InterfaceLocale,
): ImageModel {
  const translate = (text: string) => localizePluginString(item.entry, text, locale)
  const { resolutions, aspectRatios, supportsResolution, supportsAspectRatio, params = {} } = model
  const { maxReferenceImages = 0, minReferenceImages } = model
  const hasOptions = supportsResolution !== false || supportsAspectRatio !== false
  return definedOnly({
    ...catalogEntry(item, model, locale),
    protocol: 'plugin' as const,
    sizes: [],
    generationOptions: hasOptions
      ? generationOptions(orElse(resolutions, '1K'), orElse(aspectRatios, '1:1'))
      : [],
    supportsResolution: supportsResolution === false ? false : undefined,
    supportsAspectRatio: supportsAspectRatio === false ? false : undefined,
    supportsReferenceImage: maxReferenceImages > 0,
    maxReferenceImages,
    minReferenceImages: minReferenceImages || undefined,
    promptOptionalWithReference: model.promptOptionalWithReference,
    params: Object.keys(params).length > 0 ? pluginParamViews(params, translate) : undefined,
    referenceImageLabels: model.referenceImageLabels?.map(translate),
    maxOutputs: 1,
  })
}

export function videoCatalogModel(item: MediaProviderItem, model: PluginVideoModel): VideoCatalogModel {
  const { durations, resolutions, aspectRatios, imageAspectRatios, frameAspectRatios } = model
  const { maxReferenceImages = 0, referenceModes = ['frame'] } = model
  return definedOnly({
    ...catalogEntry(item, model),
    durations,
    resolutions,
    aspectRatios,
    maxImageReferences: maxReferenceImages,
    imageReferenceMode: referenceModes[0],
    referenceModes,
    imageAspectRatios,
    frameAspectRatios,
  })
}

export function audioCatalogModel(item: MediaProviderItem, model: PluginAudioModel): AudioCatalogModel {
  return { ...catalogEntry(item, model), protocol: 'plugin', capabilities: audioCapabilities(item, model) }
}

function audioCapabilities({ media }: MediaProviderItem, model: PluginAudioModel): AudioCapabilities {
  const { listVoices, defaultVoiceSetting } = media.audio!
  const speaks = model.readsText && (model.voices || listVoices || defaultVoiceSetting)
  const yes = (condition: unknown) => (condition ? true : undefined)
  return definedOnly({
    produces: model.kinds,
    transcribes: yes(model.transcribes),
    readsText: yes(model.readsText),
    supportsSpeaker: yes(model.speaker || speaks),
    supportsPitch: yes(model.pitch),
    supportsVolume: yes(model.volume),
    supportsStyle: yes(model.style),
    supportsSSML: yes(model.ssml),
    supportsSpeechOptions: yes(model.speechOptions),
    requiresVoice: yes(model.readsText && listVoices),
    formats: model.formats ?? ['mp3'],
    channels: model.channels,
    languages: model.languages,
    speedRange: model.speedRange,
    sampleRatesByFormat: model.sampleRatesByFormat,
    maxTextCharacters: model.maxTextCharacters,
    minDurationSeconds: model.minDurationSeconds,
    maxDurationSeconds: model.maxDurationSeconds,
    supportsInstrumental: yes(model.instrumental),
    supportsLoop: yes(model.loop),
  })
}

export function model3DCatalogEntry(
  item: MediaProviderItem,
  model: PluginModel3D | PluginProcessingModel3D,
): Model3DCatalogEntry {
  const { operations, texture = false, pbr = false, defaults = { texture, pbr: false } } = model
  const { presets = [model.polycount.default] } = model.polycount
  const polycount = { ...model.polycount, presets }
  const takesImages = operations.some((operation) => operation === 'image' || operation === 'retexture')
  const isProcessing = model.id === item.media['3d']?.processing?.id
  return definedOnly({
    ...catalogEntry(item, model),
    operations,
    protocol: model.optionProfile,
    referenceImageLabels: model.referenceImageLabels?.map((label) =>
      localizePluginString(item.entry, label, 'en'),
    ),
    estimatedCredits: model.estimatedCredits,
    maxReferenceImages: takesImages ? (model.maxReferenceImages ?? 1) : 0,
    polycount,
    remeshPolycount: isProcessing ? polycount : undefined,
    supportsTexture: texture,
    supportsPbr: pbr,
    defaults,
  })
}

function orElse<Value>(list: readonly Value[], fallback: Value) {
  return list.length > 0 ? list : [fallback]
}
