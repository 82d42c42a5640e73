import { MediaError } from '../media-error.ts'

/** For a route's `catch`: a failure without a status, such as a full disk, answers 500 with its own message. */
export function explainFailure(cause: unknown): never {
  if (!(cause instanceof Error) || 'statusCode' in cause) throw cause
  throw new MediaError(cause.message, 500, { cause })
}
