import { errorMessage } from '#shared/core/error-message.ts'
import { withCode } from '#shared/core/known-errors.ts'
import { NO_COMMUNITY } from '#shared/publish/publish-v1.ts'

/** A game can't be built or packed. The message is a sentence for the person. */
export class PublishError extends Error {
  readonly statusCode: number

  constructor(message: string, statusCode = 409, options?: ErrorOptions) {
    super(message, options)
    this.statusCode = statusCode
  }
}

/** A publisher refused a request, or gave no usable answer. The interface words some `code`s itself. */
export class RemotePublishError extends Error {
  readonly statusCode: number
  readonly code?: string

  constructor(message: string, statusCode = 502, code?: string) {
    super(message)
    this.statusCode = statusCode
    this.code = code
  }

  /** Having no community is a normal state, which the log doesn't report. */
  get isNormal() {
    return this.code === NO_COMMUNITY
  }
}

/** The whole game is uploaded, but no answer says whether it is online. Publishing it again finishes the same upload. */
export function unconfirmed(cause: PublishError | RemotePublishError): RemotePublishError {
  const error = new RemotePublishError(
    "The game was uploaded, but the publish service didn't confirm it. It may be online already. Publish it again to be sure.",
    cause.statusCode === 401 ? 401 : 502, // with 401 the interface tries again by itself, with a new token
  )
  return withCode('publish_unconfirmed', Object.assign(error, { cause }))
}

/** The error to answer with: the two above as they are, any other with its message and `status`. */
export function publishFailure(error: unknown, status: number): PublishError | RemotePublishError {
  if (error instanceof PublishError || error instanceof RemotePublishError) return error
  return new PublishError(errorMessage(error), status, { cause: error })
}

/** The title without the blanks around it. */
export function requireTitle(title: string): string {
  if (!title.trim()) throw withCode('title_required', new PublishError('Title cannot be empty', 400))
  return title.trim()
}
