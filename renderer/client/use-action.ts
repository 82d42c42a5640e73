import { useRef, useState } from 'react'
import { errorText } from './api-error.ts'

export interface Action {
  /**
   * Runs the work unless other work is still running, so a double click acts once. Resolves to whether it succeeded and
   * never rejects. `name` tells which of several controls shows the progress.
   */
  run: (work: () => Promise<unknown>, name?: string) => Promise<boolean>
  busy: boolean
  /** The `name` of the running work. */
  running: string | undefined
  /** The sentence for the last work, if it failed. */
  error: string | undefined
  /** Runs the failed work again. */
  retry: () => void
  /** Shows a failure that happened outside `run`, in the same place. */
  fail: (failure: unknown, retry?: () => void) => void
  clearError: () => void
}

type ActionState =
  | { status: 'idle' }
  | { status: 'running'; name?: string }
  | { status: 'failed'; error: string; retry?: () => void }

/** Acts on the service, one piece of work at a time. `describe` words a failure where the service's sentence won't do. */
export function useAction(describe: (failure: unknown) => string = errorText): Action {
  const isRunning = useRef(false) // state would lag behind a second click in the same frame
  const [state, setState] = useState<ActionState>({ status: 'idle' })

  const run: Action['run'] = async (work, name) => {
    if (isRunning.current) return false
    isRunning.current = true
    setState({ status: 'running', name })
    try {
      await work()
      setState({ status: 'idle' })
      return true
    } catch (failure) {
      setState({ status: 'failed', error: describe(failure), retry: () => void run(work, name) })
      return false
    } finally {
      isRunning.current = false
    }
  }
  return {
    run,
    busy: state.status === 'running',
    running: state.status === 'running' ? state.name : undefined,
    error: state.status === 'failed' ? state.error : undefined,
    retry: () => state.status === 'failed' && state.retry?.(),
    fail: (failure, retry) => setState({ status: 'failed', error: describe(failure), retry }),
    clearError: () => setState((before) => (before.status === 'failed' ? { status: 'idle' } : before)),
  }
}
