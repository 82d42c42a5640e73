import type { HttpServer } from '../../core/http/http-server.ts'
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
  projectRoutes(server, services)
  imageRoutes(server, services)
  archiveRoutes(server, services)
  fileRoutes(server, services)
  catalogRoutes(server, services)
}
