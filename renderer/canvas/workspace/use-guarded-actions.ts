import { useCallback, useState } from 'react'
import { errorText } from '../../client/api-error.ts'

/** A board, document or table couldn't be saved. Its own notice already says so. */
export class FlushError extends Error {}

export type Guarded = <Result>(work: () => Promise<Result>) => Promise<Result | undefined>

/** Unlike `useAction`, work may overlap (an import adds tables while a menu is used), and its result is given back. */
export function useGuardedActions() {
  const [running, setRunning] = useState(0)
  const [failure, setFailure] = useState<unknown>()
  const guarded: Guarded = useCallback(async (work) => {
    setRunning((count) => count + 1)
    setFailure(undefined)
    try {
      return await work()
    } catch (thrown) {
      setFailure(thrown)
      return undefined
    } finally {
      setRunning((count) => count - 1)
    }
  }, [])
  return {
    guarded,
    busy: running > 0,
    error: failure === undefined ? undefined : errorText(failure),
    /** The board or its documents have a notice of their own for it. */
    isNoticed: failure instanceof FlushError,
    clearError: () => setFailure(undefined),
  }
}

/** Waits for all, even after one has failed. */
export async function settleAll(work: (Promise<unknown> | undefined)[]) {
  const results = await Promise.allSettled(work.filter((each) => each !== undefined))
  const failed = results.find((result) => result.status === 'rejected')
  if (failed) throw failed.reason
}
