import { errorMessage } from '#shared/core/error-message.ts'
import { RequestError } from './error-reply.ts'

/**
 * For a promise's `catch`, where whatever goes wrong is the person's to know: a failure that has a status keeps it, and
 * every other is answered with this one and its sentence.
 */
export function refusedAs(status: number) {
  return (error: unknown): never => {
    if (error instanceof Error && 'statusCode' in error && error.statusCode) throw error
    throw new RequestError(status, errorMessage(error))
  }
}

/** The same with one status for whatever goes wrong. */
export function alwaysRefusedAs(status: number) {
  return (error: unknown): never => {
    throw new RequestError(status, errorMessage(error))
  }
}
