/** A refused request. The message is a sentence for the person. */
export class RequestError extends Error {
  readonly statusCode: number
  /** What the caller must know to act on it, such as `code`. */
  readonly details: Record<string, unknown>

  constructor(
    statusCode: number,
    message: string,
    details: Record<string, unknown> = {},
    options?: ErrorOptions,
  ) {
    super(message, options)
    this.statusCode = statusCode
    this.details = details
  }
}

/** Tells of a normal state, such as a project without a cover, and not of a fault: it isn't logged. */
export class NormalStateError extends RequestError {
  readonly isNormal = true
}
