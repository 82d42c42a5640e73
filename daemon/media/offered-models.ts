import type { MediaModelUsage } from '#shared/core/contracts.ts'
import type { InterfaceLocale } from '#shared/core/interface-locale.ts'
import type { AudioCatalog } from '#shared/media/audio/audio-catalog.ts'
import { isAudioUsage } from '#shared/media/audio/audio-kinds.ts'
import type { ImageCatalog } from '#shared/media/image-models.ts'
import type { Model3DCatalog } from '#shared/media/model3d/model3d-catalog.ts'
import type { VideoCatalog } from '#shared/media/video-models.ts'
import { isSameModel, type ModelRef } from '#shared/models/model-ref.ts'

export interface MediaCatalogs {
  image: (locale?: InterfaceLocale) => Promise<ImageCatalog>
  video: () => Promise<VideoCatalog>
  '3d': () => Promise<Model3DCatalog>
  /** Serves the three audio usages. */
  audio: () => Promise<AudioCatalog>
}

/** Whether a model can be chosen for this kind of media now. */
export async function isModelOffered(catalogs: MediaCatalogs, usage: MediaModelUsage, model: ModelRef) {
  if (isAudioUsage(usage)) {
    const { models } = await catalogs.audio()
    return models.some((each) => isSameModel(each, model) && each.capabilities.produces.includes(usage))
  }
  const models: ModelRef[] = (await catalogs[usage]()).models
  return models.some((each) => isSameModel(each, model))
}
