import { useRef, useState } from 'react'

/** Runs one action at a time. Another one that starts meanwhile is dropped. */
export function useOneAction() {
  const isRunning = useRef(false)
  const [running, setRunning] = useState<string>()
  const [error, setError] = useState<string>()
  /** True once it is done; a failure is in `error`. */
  const run = async (key: string, action: () => Promise<unknown>): Promise<boolean> => {
    if (isRunning.current) return false
    isRunning.current = true
    setRunning(key)
    setError(undefined)
    try {
      await action()
      return true
    } catch (failure) {
      setError((failure as Error).message)
      return false
    } finally {
      isRunning.current = false
      setRunning(undefined)
    }
  }
  return { running, error, run, clearError: () => setError(undefined) }
}

export type OneAction = ReturnType<typeof useOneAction>
