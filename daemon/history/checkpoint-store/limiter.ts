export type Limiter = <T>(operation: () => Promise<T>) => Promise<T>

/**
 * A FIFO concurrency limit. An operation must be a single step that never waits for another slot, or nested calls could
 * deadlock.
 */
export function limiter(limit: number): Limiter {
  let free = limit
  let waiting: (() => void)[] = []
  let served = 0 // taking from the front of a long list would copy it each time
  return async (operation) => {
    if (free > 0) free--
    else await new Promise<void>((resolve) => waiting.push(resolve))
    try {
      return await operation()
    } finally {
      const next = waiting[served++]
      if (next) next()
      else {
        free++
        waiting = []
        served = 0
      }
    }
  }
}

/** Like `Promise.all`, but rejects only after every operation has settled, so that none keeps running. */
export async function all<T>(operations: Iterable<Promise<T>>): Promise<T[]> {
  const results = await Promise.allSettled(operations)
  return results.map((result) => {
    if (result.status === 'rejected') throw result.reason
    return result.value
  })
}
