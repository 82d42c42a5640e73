import type { CanvasEvent, CanvasOpsEvent, CanvasScope } from '#shared/canvas/api.ts'
import { followSnapshotStream } from '../../client/event-followers.ts'
import { closeGuardRegistry, isWindowClosing } from '../../shell/window/close-guard.ts'

/** The stream may miss a change, so every loop also polls. */
const REFRESH_INTERVAL = 60_000

type Listener = (event: CanvasEvent) => void

const streams = new Map<string, { controller: AbortController; listeners: Set<Listener> }>()

/**
 * Calls `run` at once, whenever the scope changes, every minute and when the page becomes visible; one call at a time,
 * and none while the window is closing, nor while the page is hidden unless `runsHidden`. `run` shows its own failures.
 * Returns the function that stops the loop.
 */
export function startCanvasRefreshLoop(
  projectId: string,
  scope: CanvasScope,
  run: () => Promise<unknown>,
  { runsHidden = (): boolean => false } = {},
): () => void {
  let active = true
  let running = false
  let pending = false
  let forced = scope === 'workspace' // a canvas that opens in the background still gets its listing

  async function drain() {
    if (running) return
    running = true
    while (active && pending && !isWindowClosing() && (forced || !document.hidden || runsHidden())) {
      forced = pending = false
      await run().catch(() => {})
    }
    running = false
  }
  function trigger() {
    pending = true
    void drain()
  }

  const leaveStream = subscribe(projectId, (event) => {
    if (Array.isArray(event) && event.includes(scope)) trigger()
  })
  const leaveGuard = closeGuardRegistry.subscribe(() => void drain()) // closing may be cancelled
  const timer = setInterval(trigger, REFRESH_INTERVAL)
  document.addEventListener('visibilitychange', trigger)
  trigger()

  return () => {
    active = false
    clearInterval(timer)
    document.removeEventListener('visibilitychange', trigger)
    leaveGuard()
    leaveStream()
  }
}

export function onBoardOperations(projectId: string, listener: (event: CanvasOpsEvent) => void): () => void {
  return subscribe(projectId, (event) => {
    if (!Array.isArray(event)) listener(event)
  })
}

/** All listeners of a project share one connection. */
function subscribe(projectId: string, listener: Listener) {
  const stream = streams.get(projectId) ?? openStream(projectId)
  stream.listeners.add(listener)
  return () => {
    if (!stream.listeners.delete(listener) || stream.listeners.size > 0) return
    stream.controller.abort()
    streams.delete(projectId)
  }
}

function openStream(projectId: string) {
  const stream = { controller: new AbortController(), listeners: new Set<Listener>() }
  streams.set(projectId, stream)
  void followSnapshotStream(
    'GET /projects/:projectId/canvas/events',
    { params: { projectId }, signal: stream.controller.signal },
    (event) => stream.listeners.forEach((listener) => listener(event)),
  )
  return stream
}
