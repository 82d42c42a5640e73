import { MEDIA_MODEL_USAGES, type MediaModelUsage } from '#shared/core/contracts.ts'
import { interfaceLocale } from '#shared/core/interface-locale.ts'
import { asRecord } from '#shared/core/record.ts'
import { DEFAULT_MODEL_PATHS } from '#shared/media/api.ts'
import { isAudioUsage } from '#shared/media/audio/audio-kinds.ts'
import { ModelRef } from '#shared/models/model-ref-schema.ts'
import { RequestError } from '../core/http/error-reply.ts'
import type { HttpServer } from '../core/http/http-server.ts'
import { route } from '../core/http/route.ts'
import type { ProviderModelSettingsStore } from '../models/provider-settings/index.ts'
import { isModelOffered, type MediaCatalogs } from './offered-models.ts'

interface Services {
  settings: Pick<
    ProviderModelSettingsStore,
    'mediaGenerationOff' | 'setMediaGenerationOff' | 'setDefaultMediaModel'
  >
  catalogs: MediaCatalogs
  /** The reference that stands for an audio model whose vendor moved to a plugin. */
  migrated: (model: ModelRef, usage: MediaModelUsage) => ModelRef
}

/** The media catalogs, the default model for each usage, and the usages that are turned off for the agent. */
export function mediaDefaultRoutes(server: HttpServer, services: Services) {
  const { settings, catalogs } = services
  route(server, 'GET /image-models/catalog', ({ query }) =>
    catalogs.image(interfaceLocale(asRecord(query).locale)),
  )
  route(server, 'GET /video-models/catalog', () => catalogs.video())
  route(server, 'GET /model3d-models/catalog', () => catalogs['3d']())
  route(server, 'GET /audio-models/catalog', () => catalogs.audio())

  route(server, 'GET /media-models/off', () => ({ usages: settings.mediaGenerationOff() }))
  for (const usage of MEDIA_MODEL_USAGES) {
    const path = DEFAULT_MODEL_PATHS[usage]
    route(server, `PUT /media-models/${usage}/off`, () => settings.setMediaGenerationOff(usage))
    route(server, `PUT ${path}`, { body: ModelRef }, async ({ body }) =>
      settings.setDefaultMediaModel(usage, await offeredModel(services, usage, body)),
    )
    route(server, `DELETE ${path}`, () => settings.setDefaultMediaModel(usage, undefined))
  }
}

async function offeredModel({ catalogs, migrated }: Services, usage: MediaModelUsage, chosen: ModelRef) {
  const isAudio = isAudioUsage(usage)
  const model = isAudio ? migrated(chosen, usage) : chosen
  if (await isModelOffered(catalogs, usage, model)) return model
  throw new RequestError(
    400,
    isAudio ? `Audio model is not available for ${usage.replace('-', ' ')}` : 'Media model is not available',
  )
}
