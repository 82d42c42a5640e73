import { existsSync } from 'node:fs'
import { isMissing } from '../../core/files/if-missing.ts'
import { withErrorReplies } from '../../core/http/error-reply.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { ExampleError } from '../examples/index.ts'
import { archiveRoutes } from './archive-routes.ts'
import { catalogRoutes } from './catalog-routes.ts'
import { fileRoutes, type FileRouteServices } from './file-routes.ts'
import { imageRoutes } from './image-routes.ts'
import { projectRoutes, type ProjectRouteServices } from './project-routes.ts'

/** Everything that the service answers about projects. */
export function registerProjectRoutes(
  server: HttpServer,
  services: ProjectRouteServices & FileRouteServices,
) {
  void server.register(async (scope) => {
    // An example that can't be had is no fault of the service: the person reads it and tries again.
    scope.setErrorHandler((error, request, reply) => {
      const { projectId = '' } = request.params as { projectId?: string }
      const project = services.projects.get(projectId)
      if (project && isMissing(error) && !existsSync(project.workspacePath)) {
        return reply.code(409).send({ error: 'The project folder is not available.' })
      }
      if (!(error instanceof ExampleError)) throw error
      const { statusCode, message, code } = error
      request.log.warn({ err: error }, 'Could not prepare example')
      return reply.code(statusCode).send({ error: message, code })
    })
    withErrorReplies(scope, (routes) => {
      projectRoutes(routes, services)
      imageRoutes(routes, services)
      archiveRoutes(routes, services)
      fileRoutes(routes, services)
      catalogRoutes(routes, services)
    })
  })
}
