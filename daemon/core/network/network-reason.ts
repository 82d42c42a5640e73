import { errorMessage } from '#shared/core/error-message.ts'

/** Why a request got no answer. `fetch` itself only says "fetch failed". */
export function networkReason(error: unknown): string {
  const { cause } = error as { cause?: unknown }
  if (!(cause instanceof Error)) return errorMessage(error)
  // A name with several addresses fails without a message.
  return cause.message || (cause as NodeJS.ErrnoException).code || errorMessage(error)
}
