/**
 * An asset source's failure, with the HTTP status to answer with.
 */
export class AssetSourceError extends Error {
  readonly statusCode: number

  constructor(message: string, statusCode: 400 | 404 | 502, options?: ErrorOptions) {
    super(message, options)
    this.statusCode = statusCode
  }
}
