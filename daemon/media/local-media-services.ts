import type { HttpServer } from '../core/http/http-server.ts'
import type { ProjectManager } from '../projects/project-manager/index.ts'
import { mediaFileRoutes } from './files/media-routes.ts'
import type { FfmpegPlaces } from './local/ffmpeg.ts'
import { createMediaTools } from './local/media-tools.ts'
import { AssetSearch } from './sources/asset-search.ts'
import { LibrarySources, type AssetSourcePlugins, type WorkspaceWrites } from './sources/library-sources.ts'
import { assetSourceRoutes } from './sources/source-routes.ts'

interface Needs extends FfmpegPlaces {
  projects: ProjectManager
  writes: WorkspaceWrites
  plugins: AssetSourcePlugins
}

export type LocalMediaServices = ReturnType<typeof createLocalMediaServices>

/** Media that no provider generates: the local tools, uploads and copies, and the plugins' asset sources. */
export function createLocalMediaServices({ root, environment, projects, writes, plugins }: Needs) {
  const librarySources = new LibrarySources(plugins, projects, writes)
  const assetSearch = new AssetSearch(librarySources, writes)

  return {
    mediaTools: createMediaTools({ root, environment }),
    librarySources,
    assetSearch,

    /** Agents get the asset tools only in a project that has a source. */
    hasAssetSources: async (project: { workspacePath: string }) =>
      (await librarySources.list(project.workspacePath)).length > 0,

    routes(server: HttpServer) {
      mediaFileRoutes(server, projects)
      assetSourceRoutes(server, { projects, librarySources, assetSearch })
    },
  }
}
