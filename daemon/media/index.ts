import { join } from 'node:path'
import type { MediaModelUsage } from '#shared/core/contracts.ts'
import { AUDIO_KINDS } from '#shared/media/audio/audio-kinds.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { HttpServer } from '../core/http/http-server.ts'
import type { KeyProtection } from '../core/settings/key-protection.ts'
import type { ModelServices } from '../models/index.ts'
import { reload } from '../models/provider-connections.ts'
import { ProviderAudio, type AudioAdapter } from './audio/audio-generation.ts'
import { generationInputs } from './generation-inputs.ts'
import type { CodexImages, PluginImages } from './image/image-sources.ts'
import { openAIImageConnection } from './image/openai-image-connection.ts'
import { openAIImageRoutes } from './image/openai-image-routes.ts'
import { OpenAIImageSettingsStore } from './image/openai-image-settings.ts'
import { ProviderImages } from './image/provider-images.ts'
import { mediaDefaultRoutes } from './media-default-routes.ts'
import { mediaProviderRoutes } from './media-provider-routes.ts'
import { MediaRequests } from './media-requests.ts'
import type { MediaMigrations } from './migration/moved-selections.ts'
import { cloudRoutes } from './model3d/cloud-models/cloud-routes.ts'
import { CloudModelsClient, LOCAL_CLOUD_API_URL } from './model3d/cloud-models/index.ts'
import { registerModelThumbnailRoutes } from './model3d/model-thumbnail-routes.ts'
import { ProviderModels3D, type Model3DPlugins } from './model3d/provider-models3d.ts'
import { isModelOffered, type MediaCatalogs } from './offered-models.ts'
import { listOpenRouterImageModels, listOpenRouterVideoModels } from './openrouter-media.ts'
import { createVendorClients } from './vendors/index.ts'
import { ProviderVideos, type PluginVideos } from './video/provider-videos.ts'

interface Needs {
  dataDirectory: string
  keyProtection: KeyProtection
  models: Pick<ModelServices, 'settings' | 'getModelRuntime' | 'providerEnabled' | 'vendorKeys'>
  codexImages: CodexImages
  /** The HTTP client of every request to a provider. */
  request: typeof fetch
  projects: { get(projectId: string): ProjectRecord | undefined }
  /** The address of the account's cloud, when one is configured. */
  cloudApiUrl: string | undefined
  localDebug: boolean
  plugins: PluginMedia
  mediaMigrations: MediaMigrations
}

/** The media providers that plugins bring. */
export interface PluginMedia {
  images: PluginImages
  videos: PluginVideos
  models3D: Model3DPlugins
  audioAdapters(isEnabled: (provider: string) => boolean): Promise<AudioAdapter[]>
}

export type MediaServices = ReturnType<typeof createMediaServices>

/** The catalogs of media models, generation with them, and the choice of a model for a request. */
export function createMediaServices(needs: Needs) {
  const { dataDirectory, keyProtection, request, plugins, mediaMigrations } = needs
  const { settings, getModelRuntime, providerEnabled: isEnabled } = needs.models
  const customProviders = () => settings.customProviderCatalog()

  const vendors = createVendorClients({
    keys: needs.models.vendorKeys,
    request,
    isEnabled,
    retired: mediaMigrations.retired,
  })
  const openAIImages = new OpenAIImageSettingsStore(dataDirectory, keyProtection)
  const openAIConnection = openAIImageConnection(openAIImages, getModelRuntime, request)
  const images = new ProviderImages({
    request,
    getModelRuntime,
    isEnabled,
    customProviders,
    openAIConnection,
    seedream: vendors.seedream,
    codexImages: needs.codexImages,
    pluginImages: plugins.images,
    defaultModel: () => settings.defaultImageModel(),
    migrateLegacyModels: (id, models) =>
      settings.migrateLegacyImageModels(id, models, async () => reload(await getModelRuntime(), id)),
  })
  const videos = new ProviderVideos({
    request,
    getModelRuntime,
    isEnabled,
    customProviders,
    vendors: vendors.videos,
    customSeedance: vendors.customSeedance,
    pluginVideos: plugins.videos,
    defaultModel: () => settings.defaultVideoModel(),
  })
  const cloudModels = new CloudModelsClient(needs.cloudApiUrl || LOCAL_CLOUD_API_URL, { request })
  const models3D = new ProviderModels3D({
    runtime: getModelRuntime,
    settings,
    isEnabled,
    cloud: cloudModels,
    vendors: vendors.models3D,
    plugins: plugins.models3D,
  })
  const audio = new ProviderAudio(
    async () => [...vendors.audio, ...(await plugins.audioAdapters(isEnabled))],
    () => Object.fromEntries(AUDIO_KINDS.map((kind) => [kind, settings.defaultMediaModel(kind)])),
  )
  const requests = new MediaRequests(
    { image: (signal) => images.catalog(signal), video: (signal) => videos.catalog(signal) },
    (media) => settings.defaultMediaModel(media),
  )

  const catalogs: MediaCatalogs = {
    image: (locale) => images.catalog(undefined, locale),
    video: () => videos.catalog(),
    '3d': () => models3D.catalog(),
    audio: () => audio.catalog(),
  }

  return {
    openAIImages,
    images,
    videos,
    cloudModels,
    models3D,
    audio,
    requests,
    isModelOffered: (usage: MediaModelUsage, model: ModelRef) => isModelOffered(catalogs, usage, model),
    inputs: generationInputs({
      projects: needs.projects,
      requests,
      audio,
      models3D,
      default3DModel: () => settings.defaultModel3D(),
    }),
    /** For the model discovery of a custom OpenRouter provider. */
    openRouterCatalogs: { images: listOpenRouterImageModels, videos: listOpenRouterVideoModels },

    routes(server: HttpServer) {
      openAIImageRoutes(server, openAIConnection)
      mediaDefaultRoutes(server, {
        settings,
        migrated: mediaMigrations.migratedMediaModel,
        catalogs,
      })
      mediaProviderRoutes(server, { audio, models3D })
      vendors.routes(server)
      cloudRoutes(server, { cloud: cloudModels, localDebug: needs.localDebug })
      registerModelThumbnailRoutes(server, join(dataDirectory, 'cache', 'model-thumbnails'), needs.projects)
    },
  }
}
