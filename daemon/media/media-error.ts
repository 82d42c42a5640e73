/** A media failure: a sentence for the person and the agent, and the HTTP status that it is answered with. */
export class MediaError extends Error {
  readonly statusCode: number

  constructor(message: string, statusCode = 502, options?: ErrorOptions) {
    super(message, options)
    this.statusCode = statusCode
  }
}

export class ImageGenerationError extends MediaError {}
export class VideoGenerationError extends MediaError {}

/** Our status for a provider's refusal. Refused credentials are 503: the connection needs fixing, not the request. */
export function refusalStatus(providerStatus: number): number {
  if (providerStatus === 401 || providerStatus === 403) return 503
  if (providerStatus === 429) return 429
  return providerStatus >= 400 && providerStatus < 500 ? 400 : 502
}
