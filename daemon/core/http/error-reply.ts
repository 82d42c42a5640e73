import type { HttpServer } from './http-server.ts'

/** A request that can't be done. The message is the sentence that the person reads. */
export class RequestError extends Error {
  readonly statusCode: number
  /** What the caller must know to act on it, such as `code`. */
  readonly details: Record<string, unknown>

  constructor(statusCode: number, message: string, details: Record<string, unknown> = {}) {
    super(message)
    this.statusCode = statusCode
    this.details = details
  }
}

/**
 * Answers failures that carry a status with their sentence in `error`, for the routes that are registered inside.
 * Everything else, and what the frame itself refuses, keeps the frame's own reply.
 */
export function withErrorReplies(server: HttpServer, routes: (scope: HttpServer) => void) {
  void server.register(async (scope) => {
    scope.setErrorHandler((error: KnownFailure, _request, reply) => {
      const { statusCode, code, message, details } = error
      if (!statusCode || statusCode >= 500 || error.validation || code?.startsWith('FST_')) throw error
      return reply.code(statusCode).send({ error: message, ...(code && { code }), ...details })
    })
    routes(scope)
  })
}

interface KnownFailure extends Error {
  statusCode?: number
  code?: string
  details?: Record<string, unknown>
  validation?: unknown
}
