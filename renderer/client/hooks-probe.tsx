// Only for `tests/interface/hooks.test.ts`, which runs the hooks in a real browser. No page imports it.
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { useAction, type Action } from './use-action.ts'
import { FOLLOW_MODELS, useRead, type Read } from './use-read.ts'

export type Probe = ReturnType<typeof createProbe>

/** A component on both hooks, whose requests the test answers by hand. */
export function createProbe() {
  const root = createRoot(document.createElement('div'))
  const calls: (PromiseWithResolvers<string> & { signal?: AbortSignal })[] = []
  const call = (signal?: AbortSignal) => {
    calls.push({ ...Promise.withResolvers<string>(), signal })
    return calls.at(-1)!.promise
  }
  const hooks = {} as { read: Read<string>; action: Action }
  function Reader({ id }: { id: string }) {
    Object.assign(hooks, { read: useRead(['probe', id], call, FOLLOW_MODELS), action: useAction() })
    return null
  }
  return { calls, call, hooks, show: (id?: string) => flushSync(() => root.render(id && <Reader id={id} />)) }
}
