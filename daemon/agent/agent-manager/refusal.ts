/** The request is refused for now; the message tells the person what to wait for. */
export class AgentRefusal extends Error {
  readonly statusCode = 409
}

export const CLOSING = 'Agent manager is closing'
export const ARCHIVING = 'This conversation is being archived'
export const PUTTING_BACK = "Wait until the project's files have been put back"
