import { useRef, useState } from 'react'

/** Runs one action at a time. A failed one is kept, to be tried again. */
export function useFlowAction() {
  const isRunning = useRef(false)
  const [running, setRunning] = useState(false)
  const [failure, setFailure] = useState<{ message: string; retry: () => void }>()

  const run = async (action: () => Promise<unknown>) => {
    if (isRunning.current) return
    isRunning.current = true
    setRunning(true)
    setFailure(undefined)
    try {
      await action()
    } catch (error) {
      setFailure({ message: (error as Error).message, retry: () => void run(action) })
    } finally {
      isRunning.current = false
      setRunning(false)
    }
  }
  return { run, running, failure, setFailure, clear: () => setFailure(undefined) }
}
