/** Why a request failed: the reason below the client's own error, with its code. */
export function networkErrorDetail(failure: unknown): string {
  const cause = firstReason(
    failure instanceof Error && failure.cause instanceof Error ? failure.cause : failure,
  )
  if (!(cause instanceof Error)) return String(cause)
  const { code } = cause as { code?: unknown }
  return typeof code === 'string' && !cause.message.includes(code)
    ? `${code}: ${cause.message}`
    : cause.message
}

/** The error's message; the HTTP client's bare "fetch failed" gets its reason. */
export function errorMessageWithCause(failure: unknown): string {
  const error = firstReason(failure)
  if (!(error instanceof Error)) return String(error)
  if (error.message !== 'fetch failed' || !(error.cause instanceof Error)) return error.message
  return `fetch failed (${networkErrorDetail(error)})`
}

/** When all addresses of a host refuse, as those of "localhost" do, Node's error for them has no message. */
function firstReason(error: unknown): unknown {
  return error instanceof AggregateError && !error.message ? (error.errors[0] ?? error) : error
}
