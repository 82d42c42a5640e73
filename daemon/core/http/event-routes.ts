/*
 * Registers two server-sent event routes. The first refuses an unknown project or an unusable
 * cursor, then replays what the client missed and passes on live events, while its stream counts
 * as a window in `openProjects`. The second hands its stream to `activity`, which sends the
 * snapshots. Both give `keepOpen` a function that undoes their registrations when the stream ends.
 */
import Type from 'typebox'
import type { RuntimeEvent, RuntimeEventBus } from '#shared/core/events.ts'
import { RequestError } from './error-reply.ts'
import { streamCursor, type EventStreams } from './event-stream.ts'
import type { HttpServer } from './http-server.ts'
import type { OpenProjects } from './open-projects.ts'
import type { ProjectActivity } from './project-activity.ts'
import { route } from './route.ts'

const ReplayQuery = Type.Object({
  cursor: Type.Optional(Type.Unknown()),
  epoch: Type.Optional(Type.Unknown()),
})

interface Services {
  events: RuntimeEventBus
  streams: EventStreams
  activity: ProjectActivity
  openProjects: OpenProjects
  epoch: () => string
  hasProject: (projectId: string) => boolean
}

/** The event streams: one project's events, replayed from the client's cursor, and the activity of all projects. */
export function eventRoutes(server: HttpServer, services: Services) {
  const { events, streams, activity, openProjects, hasProject } = services

  route(server, 'GET /projects/:projectId/events', { query: ReplayQuery }, (request, reply) => {
    const { projectId } = request.params
    if (!hasProject(projectId)) throw new RequestError(404, 'Project not found')
    const cursor = streamCursor(request)
    const { epoch } = request.query
    // Event ids start again with each run of the service.
    if ((epoch && epoch !== services.epoch()) || !events.canReplay(projectId, cursor)) {
      throw new RequestError(409, 'Event cursor expired')
    }
    // Opening takes the response over, so both refusals must come before it: afterwards no error
    // reply could be sent.
    const stream = streams.open(request, reply)
    const send = (event: RuntimeEvent) => stream.send({ id: event.id, event: event.type, data: event })
    // Nothing is awaited between the replay and the subscription, so no event can arrive between
    // them and get lost.
    for (const event of events.since(projectId, cursor)) send(event)
    const unsubscribe = events.subscribe(projectId, send)
    const close = openProjects.opened(projectId)
    stream.keepOpen(() => {
      unsubscribe()
      close()
    })
  })

  route(server, 'GET /projects/activity/events', (request, reply) => {
    const stream = streams.open(request, reply)
    stream.keepOpen(activity.join(stream))
  })
}
