import {
  routeAddress,
  routePath,
  type AnyRouteInput,
  type RouteAnswering,
  type RouteEvent,
  type RouteInput,
} from '#shared/api.ts'
import type { RuntimeEvent } from '#shared/core/events.ts'
import type { EventStream } from '#shared/core/route-content.ts'
import type { ModelAuthEvent } from '#shared/models/sign-in.ts'
import type { ActivitySnapshot } from '#shared/projects/project-activity.ts'
import { ApiError } from './api-error.ts'
import {
  eventDataText,
  parseDataFrame,
  parseRuntimeEventFrame,
  readEventStream,
  reconnectPause,
} from './event-stream.ts'
import { getRuntimeState, subscribeRuntimeState } from './runtime-state.ts'
import { authHeaders, serviceUrl } from './service-connection.ts'
import { inStreamPlace } from './stream-places.ts'

export interface EventPosition {
  cursor: number
  /** Changes with each start of the service. */
  eventEpoch?: string
}

export interface ProjectEventHandlers {
  onEvent: (event: RuntimeEvent) => void
  onOpen: () => void
  onError: (error?: unknown) => void
  /** Reloads what the caller shows, after events were lost, and returns the position from which to go on. */
  onReset: () => Promise<EventPosition>
}

/** Follows a project's events from a position on, across failures and restarts, until the signal aborts. */
export async function subscribeProjectEvents(
  projectId: string,
  start: EventPosition,
  signal: AbortSignal,
  { onEvent, onOpen, onError, onReset }: ProjectEventHandlers,
): Promise<void> {
  let position = start
  let { generation } = getRuntimeState()

  while (!signal.aborted) {
    try {
      const restarted = getRuntimeState().generation
      if (getRuntimeState().status === 'ready' && restarted !== generation) {
        position = await onReset()
        generation = restarted
        if (signal.aborted) return
      }
      const result = await withinRuntimeState(signal, async (connection) => {
        const path = routePath('GET /projects/:projectId/events', {
          params: { projectId },
          query: { cursor: position.cursor, epoch: position.eventEpoch },
        })
        const response = await openEventStream(path, connection)
        if (response.status === 409) return 'expired'

        const body = streamBody(response, 'Event stream')
        onOpen()
        await readEventStream(
          body,
          (frame) => {
            const event = parseRuntimeEventFrame(frame)
            if (!event || event.id <= position.cursor) return
            // Advance the cursor first, so that an event whose handler throws isn't delivered twice.
            position = { ...position, cursor: event.id }
            onEvent(event)
          },
          connection,
        )
        return 'ended'
      })
      if (signal.aborted) return
      if (result === undefined) continue // another window took over the connection
      if (result === 'expired') {
        position = await onReset()
        continue
      }
      onError()
    } catch (error) {
      if (signal.aborted) return
      onError(error)
    }
    await reconnectPause(signal)
  }
}

/**
 * Follows a stream whose every frame is a whole JSON value. Failures are silent; it connects again until the signal
 * aborts.
 */
export async function followSnapshotStream<R extends RouteAnswering<EventStream<unknown>>>(
  route: R,
  input: RouteInput<R> & { signal: AbortSignal },
  onSnapshot: (snapshot: RouteEvent<R>) => void,
): Promise<void> {
  const { signal } = input
  const { path } = routeAddress(route, input as AnyRouteInput)
  while (!signal.aborted) {
    await withinRuntimeState(signal, async (connection) => {
      const body = streamBody(await openEventStream(path, connection), 'Snapshot stream')
      await readEventStream(
        body,
        (frame) => {
          const data = eventDataText(frame)
          if (data) onSnapshot(JSON.parse(data))
        },
        connection,
      )
    }).catch(() => {}) // the next connection begins with a whole snapshot again
    await reconnectPause(signal)
  }
}

interface ProviderLoginHandlers {
  onEvent: (event: ModelAuthEvent) => void
  onError: (error: unknown) => void
}

const LOGIN_END = ['completed', 'cancelled', 'error']

/** Follows one sign-in at a model provider until it has ended. */
export async function readModelAuthEvents(
  operationId: string,
  signal: AbortSignal,
  { onEvent, onError }: ProviderLoginHandlers,
): Promise<void> {
  let cursor = 0
  let finished = false

  while (!signal.aborted) {
    try {
      const path = routePath('GET /settings/model-auth/:operationId/events', {
        params: { operationId },
        query: { cursor },
      })
      const body = streamBody(await openEventStream(path, signal), 'Authentication stream')
      await readEventStream(
        body,
        (frame) => {
          const event = parseDataFrame<ModelAuthEvent>(frame)
          if (!event) return
          if (LOGIN_END.includes(event.type)) finished = true
          if (event.id <= cursor) return
          cursor = event.id
          onEvent(event)
        },
        signal,
      )
    } catch (error) {
      if (signal.aborted) return
      onError(error)
    }
    if (finished) return
    await reconnectPause(signal)
  }
}

/** These two start a subscription and return the function that ends it. */
export function watchProjectEvents(projectId: string, start: EventPosition, handlers: ProjectEventHandlers) {
  return untilStopped((signal) => subscribeProjectEvents(projectId, start, signal, handlers))
}

export function followProviderLogin(operationId: string, handlers: ProviderLoginHandlers) {
  return untilStopped((signal) => readModelAuthEvents(operationId, signal, handlers))
}

interface SharedActivity {
  latest?: ActivitySnapshot
  stream: AbortController
}

const activityListeners = new Set<(snapshot: ActivitySnapshot) => void>()
let activity: SharedActivity | undefined

/** All who follow the projects' activity share one stream. */
export function followProjectActivity(signal: AbortSignal, onSnapshot: (snapshot: ActivitySnapshot) => void) {
  activityListeners.add(onSnapshot)
  signal.addEventListener('abort', () => {
    activityListeners.delete(onSnapshot)
    if (activityListeners.size > 0) return
    activity?.stream.abort()
    activity = undefined
  })
  if (activity) {
    if (activity.latest !== undefined) onSnapshot(activity.latest)
    return
  }
  const current: SharedActivity = { stream: new AbortController() }
  activity = current
  void followSnapshotStream(
    'GET /projects/activity/events',
    { signal: current.stream.signal },
    (snapshot) => {
      current.latest = snapshot
      for (const listener of activityListeners) listener(snapshot)
    },
  )
}

function untilStopped(follow: (signal: AbortSignal) => Promise<void>) {
  const controller = new AbortController()
  void follow(controller.signal)
  return () => controller.abort()
}

/** Runs one connection and aborts it when the service's state changes, since its address and token may have too. */
async function withinRuntimeState<Result>(
  signal: AbortSignal,
  connect: (connection: AbortSignal) => Promise<Result>,
): Promise<Result | undefined> {
  const change = new AbortController()
  const unsubscribe = subscribeRuntimeState(() => change.abort())
  try {
    return await inStreamPlace(AbortSignal.any([signal, change.signal]), connect)
  } finally {
    unsubscribe()
  }
}

function openEventStream(path: string, signal: AbortSignal) {
  return fetch(serviceUrl(path), { headers: { accept: 'text/event-stream', ...authHeaders() }, signal })
}

function streamBody(response: Response, stream: string) {
  if (!response.ok || !response.body)
    throw new ApiError(`${stream} failed with ${response.status}`, response.status)
  return response.body
}
