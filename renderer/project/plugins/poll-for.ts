const POLL_INTERVAL = 100

/** Reads until there is a value. Returns `undefined` once the deadline (a `Date.now()`) has passed or the signal is aborted. */
export async function pollFor<Value>(
  read: () => Value | undefined,
  deadline: number,
  signal?: AbortSignal,
): Promise<Value | undefined> {
  while (!signal?.aborted) {
    const value = read()
    if (value !== undefined || Date.now() >= deadline) return value
    await new Promise((resolve) => setTimeout(resolve, POLL_INTERVAL))
  }
  return undefined
}
