/** Codes are stable, so a game may branch on them. Messages are English and may change. */
export type ErrorCode =
  | 'not_configured'
  | 'invalid_manifest'
  | 'network'
  | 'unauthorized'
  | 'invalid_request'
  | 'too_large'
  | 'rate_limited'
  | 'not_found'
  | 'not_allowed'
  | 'server_error'
  | 'sign_in_cancelled'
  | 'sign_in_failed'
  | 'storage_full'
  | 'room_not_found'
  | 'room_full'
  | 'room_started'
  | 'not_connected'
  | 'not_owner'
  | 'not_enough_players'
  | 'not_playing'
  | 'seat_expired'
  | 'replaced'
  | 'rejected'
  | 'rules_error'
  | 'desync'

/** An error as it travels between a page and the service. */
export interface Failure {
  code: ErrorCode
  message: string
}

/** Every failure of the SDK. */
export class BrivaltoError extends Error {
  override readonly name: string = 'BrivaltoError'
  readonly code: ErrorCode

  constructor(code: ErrorCode, message: string, options?: { cause?: unknown }) {
    super(message, options)
    this.code = code
  }
}

/** The JSON text of a value that the game passed in; `undefined` for one that JSON leaves out. */
export function jsonText(value: unknown): string | undefined {
  try {
    return JSON.stringify(value) as string | undefined
  } catch (cause) {
    const message = 'Only JSON values can be saved or sent: no object that contains itself, and no BigInt.'
    throw new BrivaltoError('invalid_request', message, { cause })
  }
}
