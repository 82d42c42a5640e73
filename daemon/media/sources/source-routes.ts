/*
 * Registers three project-scoped HTTP endpoints: listing a project's asset sources, searching
 * them, and adding a found item to the project. The handlers first resolve the project from the
 * route parameters and then pass its workspace path to the library or asset service. Both POST
 * handlers also hand on a signal taken from the reply and send a rejected promise through
 * `explainFailure`.
 */
import { AssetSourcesQuery, LibraryAdd, LibrarySearch } from '#shared/media/files-api.ts'
import { clientSignal } from '../../core/http/client-signal.ts'
import { findProject } from '../../core/http/find-project.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { route } from '../../core/http/route.ts'
import type { ProjectManager } from '../../projects/project-manager/index.ts'
import { explainFailure } from '../files/explain-failure.ts'
import type { AssetSearch } from './asset-search.ts'
import type { LibrarySources } from './library-sources.ts'

interface SourceRouteServices {
  projects: Pick<ProjectManager, 'get'>
  librarySources: LibrarySources
  assetSearch: AssetSearch
}

export function assetSourceRoutes(
  server: HttpServer,
  { projects, librarySources, assetSearch }: SourceRouteServices,
) {
  route(server, 'GET /projects/:projectId/asset-sources', { query: AssetSourcesQuery }, ({ params, query }) =>
    librarySources.list(
      findProject(projects, params).workspacePath,
      query.locale === 'zh-CN' ? 'zh-CN' : 'en',
    ),
  )

  route(
    server,
    'POST /projects/:projectId/asset-sources/search',
    { body: LibrarySearch },
    ({ params, body }, reply) =>
      librarySources
        .search(findProject(projects, params).workspacePath, body, clientSignal(reply))
        .catch(explainFailure),
  )

  route(
    server,
    'POST /projects/:projectId/assets/source',
    { body: LibraryAdd, status: 201 },
    ({ params, body: { source, ...item } }, reply) => {
      // Runs before the promise chain exists, so an error thrown here does not pass through
      // `explainFailure`. The body fields other than `source` travel together as `item`.
      const { id: projectId, workspacePath } = findProject(projects, params)
      return assetSearch
        .addFromSource({ projectId, workspacePath }, source, item, clientSignal(reply))
        .catch(explainFailure)
    },
  )
}
