/** The provider refused a request, or it was too large. */
export class SocketError extends Error {
  readonly transport = 'websocket'
  readonly reason: string
  readonly code?: string
  readonly status?: number

  constructor(reason: string, code?: string, status?: number) {
    super(code ? `${code}: ${reason}` : reason)
    this.reason = reason
    if (code !== undefined) this.code = code
    if (status !== undefined) this.status = status
  }
}

/** The connection failed, so the request may be retried over HTTP. */
export class ConnectionError extends Error {
  readonly transport = 'websocket'
  readonly code: string

  constructor(message: string, code: string, options?: ErrorOptions) {
    super(message, options)
    this.code = code
  }
}
