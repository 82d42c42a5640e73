/*
 * Types the media routes: catalogs, default models, switched-off usages and the OpenAI image
 * settings. Each key joins an HTTP method and a path, and its value gives the query, body and
 * answer. The routes for defaults are not written out but computed from `DEFAULT_MODEL_PATHS`, so
 * a path changed there changes its routes as well.
 */
import type { MediaModelUsage } from '#shared/core/contracts.ts'
import type { InterfaceLocale } from '#shared/core/interface-locale.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import type { AudioCatalog } from './audio/audio-catalog.ts'
import type { ImageCatalog } from './image-models.ts'
import type { Model3DCatalog } from './model3d/model3d-catalog.ts'
import type {
  OpenAIImageDiscovery,
  OpenAIImageInput,
  OpenAIImageModel,
  OpenAIImageView,
} from './openai-images.ts'
import type { VideoCatalog } from './video-models.ts'

/** Where each usage's default model is set. */
export const DEFAULT_MODEL_PATHS = {
  image: '/image-models/default',
  video: '/video-models/default',
  '3d': '/model3d-models/default',
  speech: '/audio-models/speech/default',
  'sound-effect': '/audio-models/sound-effect/default',
  music: '/audio-models/music/default',
} as const satisfies Record<MediaModelUsage, string>
/**
 * Needs the `as const` above: were the values plain strings, the template types below would no
 * longer name exact routes.
 */
type DefaultModelPath = (typeof DEFAULT_MODEL_PATHS)[MediaModelUsage]

/** Setting or deleting a usage's default also turns the usage on again. */
type MediaDefaultApi = Record<`PUT ${DefaultModelPath}`, { body: ModelRef }> &
  Record<`DELETE ${DefaultModelPath}` | `PUT /media-models/${MediaModelUsage}/off`, object>

/**
 * The inherited part adds a `PUT` and a `DELETE` for each default path, such as `PUT
 * /image-models/default`, and an `off` route for each usage, such as `PUT
 * /media-models/image/off`.
 */
export interface MediaApi extends MediaDefaultApi {
  'GET /image-models/catalog': { query: { locale?: InterfaceLocale }; answer: ImageCatalog }
  'GET /video-models/catalog': { answer: VideoCatalog }
  'GET /model3d-models/catalog': { answer: Model3DCatalog }
  'GET /audio-models/catalog': { answer: AudioCatalog }
  /** The usages that the agent leaves alone, unless a project chooses a model for them. */
  'GET /media-models/off': { answer: { usages: MediaModelUsage[] } }

  'GET /settings/models/providers/openai/images': { answer: OpenAIImageView }
  'PUT /settings/models/providers/openai/images': { body: OpenAIImageInput; answer: OpenAIImageView }
  'DELETE /settings/models/providers/openai/images': { answer: OpenAIImageView }
  'POST /settings/models/providers/openai/images/discover': {
    body: OpenAIImageDiscovery
    answer: { models: OpenAIImageModel[]; warnings?: string[] }
  }
}
