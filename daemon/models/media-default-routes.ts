/*
 * Serves the catalogs of media models and stores which model each kind of media uses by default,
 * or that the agent shouldn't generate it. A chosen model is looked up in the current catalog
 * before it is saved, so a refused request leaves the setting as it was. The audio kinds share one
 * catalog and differ in what a model must produce; image, video and 3D each have their own. Where
 * a catalog is missing, the default can still be reset.
 */
import { MEDIA_MODEL_USAGES, type MediaModelUsage } from '#shared/core/contracts.ts'
import { interfaceLocale, type InterfaceLocale } from '#shared/core/interface-locale.ts'
import { AUDIO_KINDS } from '#shared/media/audio-kinds.ts'
import { isSameModel, ModelRef } from '#shared/models/model-ref.ts'
import { RequestError, withErrorReplies } from '../core/http/error-reply.ts'
import type { HttpServer } from '../core/http/http-server.ts'
import type { ProviderModelSettingsStore } from './provider-settings/index.ts'

/**
 * Just the part of a catalog that the checks here read; the catalog routes return the whole
 * object.
 */
interface MediaCatalog {
  models: (ModelRef & { capabilities?: { produces?: readonly string[] } })[]
}

interface Services {
  settings: Pick<
    ProviderModelSettingsStore,
    'mediaGenerationOff' | 'setMediaGenerationOff' | 'setDefaultMediaModel'
  >
  /** One catalog serves the three audio usages. */
  catalogs: Partial<
    Record<'image' | 'video' | '3d' | 'audio', (locale: InterfaceLocale) => Promise<MediaCatalog>>
  >
  /** The reference that stands for a model whose vendor moved to a plugin. */
  migrated?: (model: ModelRef, usage: MediaModelUsage) => ModelRef
}

const FAMILIES = [
  { path: '/image-models', usage: 'image' },
  { path: '/video-models', usage: 'video' },
  { path: '/model3d-models', usage: '3d' },
] as const

/** The media models on offer, the default for each usage, and the usages that the agent leaves alone. */
export function mediaDefaultRoutes(server: HttpServer, { settings, catalogs, migrated }: Services) {
  withErrorReplies(server, (scope) => {
    scope.get('/media-models/off', () => ({ usages: settings.mediaGenerationOff() }))
    for (const usage of MEDIA_MODEL_USAGES) {
      scope.put(`/media-models/${usage}/off`, async (_request, reply) => {
        await settings.setMediaGenerationOff(usage)
        return reply.code(204).send()
      })
    }

    /**
     * Without a model the choice is automatic again; either way the agent generates this kind of media. Where there
     * are no models to accept, only that can be chosen.
     */
    const defaultRoutes = (
      path: string,
      usage: MediaModelUsage,
      accept?: (model: ModelRef) => Promise<ModelRef>,
    ) => {
      scope.delete(path, async (_request, reply) => {
        await settings.setDefaultMediaModel(usage, undefined)
        return reply.code(204).send()
      })
      if (!accept) return
      scope.put(path, { schema: { body: ModelRef } }, async ({ body }, reply) => {
        // accept is awaited first and its result is stored, which may be another reference than
        // the one sent.
        await settings.setDefaultMediaModel(usage, await accept(body))
        return reply.code(204).send()
      })
    }

    const { audio } = catalogs
    // The audio catalog is always requested in English, whereas the other families follow the
    // locale in the query.
    if (audio) scope.get('/audio-models/catalog', () => audio('en'))
    for (const kind of AUDIO_KINDS) {
      const accept = async (chosen: ModelRef) => {
        // The migration comes before the lookup, so that a reference to a moved model is checked
        // and saved under its new provider.
        const model = migrated?.(chosen, kind) ?? chosen
        const offered = audio && find(await audio('en'), model)
        // Being in the catalog isn't enough: the model must list this kind among what it produces.
        // A model without capabilities is refused as well.
        if (!offered?.capabilities?.produces?.includes(kind))
          throw new RequestError(400, `Audio model is not available for ${kind.replace('-', ' ')}`)
        return model
      }
      // Without an audio catalog this passes undefined, which leaves only the DELETE route.
      defaultRoutes(`/audio-models/${kind}/default`, kind, audio && accept)
    }
    for (const { path, usage } of FAMILIES) {
      const catalog = catalogs[usage]
      if (!catalog) {
        defaultRoutes(`${path}/default`, usage)
        continue
      }
      scope.get(`${path}/catalog`, ({ query }) =>
        catalog(interfaceLocale((query as { locale?: unknown }).locale)),
      )
      defaultRoutes(`${path}/default`, usage, async (model) => {
        // The locale doesn't matter for this check, because only the model's reference is
        // compared.
        if (!find(await catalog('en'), model)) throw new RequestError(400, 'Media model is not available')
        return model
      })
    }
  })
}

function find({ models }: MediaCatalog, wanted: ModelRef) {
  return models.find((model) => isSameModel(model, wanted))
}
