/**
 * Pairs a message with an HTTP status, 400 by default.
 */
export class AgentAttachmentError extends Error {
  statusCode: number

  constructor(message: string, statusCode = 400) {
    super(message)
    this.statusCode = statusCode
  }
}
