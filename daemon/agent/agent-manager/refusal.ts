import type { KnownErrorCode } from '#shared/core/known-errors.ts'

/** The request is refused for now; the message tells the person what to wait for. */
export class AgentRefusal extends Error {
  readonly statusCode = 409
  readonly code?: KnownErrorCode

  constructor(message: string, code?: KnownErrorCode) {
    super(message)
    if (code) this.code = code
  }
}

export const CLOSING = 'Agent manager is closing'
export const ARCHIVING = 'This conversation is being archived'
export const PUTTING_BACK = "Wait until the project's files have been put back"
