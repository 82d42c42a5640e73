/** For a transfer that may take long, but not stand still: `signal` ends it after this time without a call of `moved`. */
export function silenceLimit(milliseconds: number): { signal: AbortSignal; moved: () => void } {
  const limit = new AbortController()
  const timer = setTimeout(() => limit.abort(new Error('No answer in time')), milliseconds).unref()
  return { signal: limit.signal, moved: () => void timer.refresh() }
}
