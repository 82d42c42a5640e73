import type { RuntimeServiceState } from '#shared/core/runtime-service.ts'
import { desktopBridge } from './desktop-bridge.ts'

// One state per window. State objects are replaced, never changed, so that readers can compare them.
// Until the shell reports one, the service counts as ready at the address that the page was opened with.
let current: RuntimeServiceState = { status: 'ready', generation: 0, recovered: false }
let readyGeneration = 0
let started: Promise<void> | undefined
const listeners = new Set<() => void>()

/**
 * Follows the local service's restarts. Resolves when its first state is known; later calls share the first one's
 * promise.
 */
export function initRuntimeService({ followService = true } = {}): Promise<void> {
  return (started ??= start(followService))
}

export function getRuntimeState(): RuntimeServiceState {
  return current
}

/** The generation of the last start that became ready: a new one means that the service's data must be read again. */
export function getReadyGeneration(): number {
  return readyGeneration
}

export function subscribeRuntimeState(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

async function start(followService: boolean) {
  const service = desktopBridge()?.runtimeService
  if (!followService || !service) return

  let pushed = false
  service.onState((state) => {
    pushed = true
    accept(state)
  })
  const answer = await service.state().catch(() => undefined) // the shell pushes the next state anyway
  if (answer && !pushed) accept(answer) // a pushed state may be newer than the answer
}

function accept(state: RuntimeServiceState) {
  // A late report of a service that is gone must not bring back its address.
  if (state.generation < current.generation) return

  current = state
  if (state.status === 'ready') readyGeneration = state.generation
  for (const listener of listeners) listener()
}
