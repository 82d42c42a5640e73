import { errorMessage } from '#shared/core/error-message.ts'
import { RequestError } from './error-reply.ts'

/**
 * For a promise's `catch`, where the failure's message is meant for the person. An error that has a status keeps it,
 * and any other is answered with `status`. A bug is rethrown, so that it becomes a logged 500.
 */
export function refusedAs(status: number) {
  return (error: unknown): never => {
    if (error instanceof Error && 'statusCode' in error && error.statusCode) throw error
    return alwaysRefusedAs(status)(error)
  }
}

/** Like `refusedAs`, but `status` also replaces the error's own. */
export function alwaysRefusedAs(status: number, wording: (error: unknown) => string = errorMessage) {
  return (error: unknown): never => {
    if (isBug(error)) throw error
    throw new RequestError(status, wording(error), {}, { cause: error })
  }
}

/**
 * Whether JavaScript itself raised the error. Node also uses these classes for bad input and failed requests, but gives
 * those a `code` (ERR_INVALID_URL) or a `cause` ("fetch failed").
 */
function isBug(error: unknown) {
  if (!(error instanceof TypeError || error instanceof RangeError || error instanceof ReferenceError))
    return false
  return 'code' in error ? error.code === 'ERR_INVALID_ARG_TYPE' : error.cause === undefined
}
