import { join } from 'node:path'
import type { FastifyBaseLogger } from 'fastify'
import type { HttpServer } from '../../core/http/http-server.ts'
import type { MediaTools } from '../../media/local/media-tools.ts'
import { MediaAdapters } from './adapters.ts'
import { pluginAudioAdapters } from './audio.ts'
import { SharedPrerequisites } from './generation/prerequisites.ts'
import { pluginImages } from './images.ts'
import { PluginMediaModelChoices } from './models/choices.ts'
import { PluginMediaModels } from './models/index.ts'
import { pluginModels3D } from './models3d.ts'
import { AdapterNetwork } from './network/index.ts'
import type { MediaPlugins } from './provider-items.ts'
import { pluginMediaModelRoutes } from './routes.ts'
import { pluginVideos } from './videos.ts'

interface Needs {
  plugins: MediaPlugins
  dataDirectory: string
  /** The HTTP client of every request to a vendor. */
  request: typeof fetch
  log: Pick<FastifyBaseLogger, 'info'>
  mediaTools: Pick<MediaTools, 'withMediaTask' | 'composeGif'>
}

/** The media providers that plugins bring, in the shapes that the media catalogs take. */
export function createPluginMediaProviders({ plugins, dataDirectory, request, log, mediaTools }: Needs) {
  const logLine = (plugin: string, line: string) => log.info({ plugin }, `Media adapter: ${line}`)
  const network = new AdapterNetwork(plugins, request)
  const adapters = new MediaAdapters(network, logLine)
  const choices = new PluginMediaModelChoices(dataDirectory)
  const models = new PluginMediaModels({ plugins, adapters, network, choices, log: logLine })
  const folder = join(dataDirectory, 'plugin-media-reuse')
  const prerequisites = new SharedPrerequisites({ plugins, adapters, network, folder })
  const shared = {
    plugins,
    adapters,
    network,
    models,
    prerequisites,
    mediaTools,
    log: logLine,
  }
  return {
    images: pluginImages(shared),
    videos: pluginVideos(shared),
    models3D: pluginModels3D(shared),
    audioAdapters: (isEnabled: (provider: string) => boolean) => pluginAudioAdapters(shared, isEnabled),

    routes(server: HttpServer) {
      pluginMediaModelRoutes(server, models)
    },

    /** Stops the paid steps that animations share. Their receipts keep them from being paid twice. */
    close: () => prerequisites.close(),
  }
}
