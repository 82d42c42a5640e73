import type { HttpServer } from '../../core/http/http-server.ts'
import { admitProjectRequests } from './admission.ts'
import { historyRoutes } from './history-routes.ts'
import type { CheckpointRouteServices } from './services.ts'
import { undoRoutes } from './undo-routes.ts'

/** Everything that serves a project's file history, with the gate in front of all of a project's routes. */
export function registerCheckpointRoutes(server: HttpServer, services: CheckpointRouteServices) {
  admitProjectRequests(server, services)
  historyRoutes(server, services)
  undoRoutes(server, services)
}
