export type Limiter = <T>(operation: () => Promise<T>) => Promise<T>

/**
 * Runs at most `limit` operations at a time, first come, first served. An operation is one step that never waits for
 * another slot, so however deeply calls are nested they can't hold each other up.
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

/** Waits until every operation has ended and then fails with the first failure, so that nothing runs on behind it. */
export async function all<T>(operations: Iterable<Promise<T>>): Promise<T[]> {
  const results = await Promise.allSettled(operations)
  return results.map((result) => {
    if (result.status === 'rejected') throw result.reason
    return result.value
  })
}
