import type { HttpServer } from '../../core/http/http-server.ts'
import { admitProjectRequests } from './admission.ts'
import { withFailureReplies } from './failures.ts'
import { historyRoutes } from './history-routes.ts'
import type { Conversation, HistoryServices } from './services.ts'
import { undoRoutes } from './undo-routes.ts'

/** Everything that serves a project's file history, with the gate in front of all of a project's routes. */
export function registerCheckpointRoutes<Stored extends Conversation>(
  server: HttpServer,
  services: HistoryServices<Stored>,
) {
  admitProjectRequests(server, services)
  withFailureReplies(server, (scope) => {
    historyRoutes(scope, services)
    undoRoutes(scope, services)
  })
}
