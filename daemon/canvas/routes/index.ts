import type { FastifyError } from 'fastify'
import { errorMessage } from '#shared/core/error-message.ts'
import { knownError } from '#shared/core/known-errors.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { WorkspaceError } from '../../projects/workspace/resolve.ts'
import { boardRoutes } from './board-routes.ts'
import { documentRoutes } from './document-routes.ts'
import { generationRoutes, type GenerationRouteServices } from './generation-routes.ts'
import { importRoutes, type ImportRouteServices } from './import-routes.ts'
import { workspaceRoutes, type WorkspaceRouteServices } from './workspace-routes.ts'

type Services = ImportRouteServices & WorkspaceRouteServices & GenerationRouteServices

export function registerCanvasRoutes(server: HttpServer, services: Services) {
  void server.register(async (scope: HttpServer) => {
    acceptAnyId(scope)
    scope.setErrorHandler((error: FastifyError, _request, reply) => {
      if (error.statusCode && !(error instanceof WorkspaceError)) throw error // to the service's handler
      return reply.code(500).send({ error: errorMessage(error), ...knownError(error) })
    })

    workspaceRoutes(scope, services)
    importRoutes(scope, services)
    documentRoutes(scope, services.store)
    boardRoutes(scope, services)
    generationRoutes(scope, services)
  })
}

/** Layouts and table rows are keyed by ids, and Fastify's parser refuses a body with the key "__proto__". */
function acceptAnyId(scope: HttpServer) {
  const parser = scope.getDefaultJsonParser('ignore', 'ignore')
  scope.addContentTypeParser('application/json', { parseAs: 'string' }, parser)
}
