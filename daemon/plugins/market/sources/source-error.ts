import type { PluginSourceErrorCode } from '#shared/plugins/market/sources.ts'

/** A refused review, add or lookup. The interface picks its title by `code`. */
export class PluginSourceError extends Error {
  readonly statusCode = 400
  readonly code: PluginSourceErrorCode | undefined

  constructor(message: string, { code, ...options }: ErrorOptions & { code?: PluginSourceErrorCode } = {}) {
    super(message, options)
    this.code = code
  }
}
