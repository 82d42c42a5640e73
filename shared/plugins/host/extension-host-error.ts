export type ExtensionHostErrorCode =
  | 'unavailable'
  | 'failed'
  | 'crashed'
  | 'timeout'
  | 'cancelled'
  | 'quarantined'

/** A plugin's own code could not do what it was asked for. "unavailable": it can't run here now. */
export class ExtensionHostError extends Error {
  readonly code: ExtensionHostErrorCode

  constructor(code: ExtensionHostErrorCode, message: string) {
    super(message)
    this.name = 'ExtensionHostError'
    this.code = code
  }
}
