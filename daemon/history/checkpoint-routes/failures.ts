import { errorMessage } from '#shared/core/error-message.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { CheckpointIncompleteError } from '../checkpoint-store/apply.ts'
import { CheckpointConflictError } from '../checkpoint-store/undo.ts'

interface KnownFailure {
  statusCode?: number
  code?: string
  details?: Record<string, unknown>
}

/** The one place that says how a failure of the file history is answered. */
export function failureReply(error: unknown): { status: number; body: Record<string, unknown> } {
  const message = errorMessage(error)
  if (error instanceof CheckpointConflictError) {
    const { conflicts } = error
    return { status: 409, body: { error: message, code: 'checkpoint_conflict', conflicts } }
  }
  if (error instanceof CheckpointIncompleteError) {
    return { status: 409, body: { error: message, code: 'CHECKPOINT_INCOMPLETE' } }
  }
  const { statusCode = 409, code, details } = error as KnownFailure
  return { status: statusCode, body: { error: message, ...(code !== undefined && { code }), ...details } }
}

/** Registers routes whose failures are answered that way; what the frame refuses keeps the frame's reply. */
export function withFailureReplies(server: HttpServer, routes: (scope: HttpServer) => void) {
  void server.register(async (scope) => {
    scope.setErrorHandler((error: KnownFailure & { validation?: unknown }, _request, reply) => {
      if (error.validation || error.code?.startsWith('FST_')) throw error
      const { status, body } = failureReply(error)
      return reply.code(status).send(body)
    })
    routes(scope)
  })
}
