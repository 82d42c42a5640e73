import type { RuntimeEvent, RuntimeEventBus } from '#shared/core/events.ts'
import { streamCursor, type EventStreams } from './event-stream.ts'
import type { HttpServer } from './http-server.ts'
import type { OpenProjects } from './open-projects.ts'
import type { ProjectActivity } from './project-activity.ts'

interface Services {
  events: RuntimeEventBus
  streams: EventStreams
  activity: ProjectActivity
  openProjects: OpenProjects
  epoch: () => string
  hasProject: (projectId: string) => boolean
}

/** What happens in one project, replayed from where the client was, and what happens in all of them. */
export function eventRoutes(server: HttpServer, services: Services) {
  const { events, streams, activity, openProjects, hasProject } = services

  server.get('/projects/:projectId/events', async (request, reply) => {
    const { projectId } = request.params as { projectId: string }
    if (!hasProject(projectId)) return reply.code(404).send({ error: 'Project not found' })
    const cursor = streamCursor(request)
    const { epoch } = request.query as { epoch?: string }
    // Event ids begin anew with each start of the service.
    if ((epoch && epoch !== services.epoch()) || !events.canReplay(projectId, cursor)) {
      return reply.code(409).send({ error: 'Event cursor expired' })
    }
    const stream = streams.open(request, reply)
    const send = (event: RuntimeEvent) => stream.send({ id: event.id, event: event.type, data: event })
    for (const event of events.since(projectId, cursor)) send(event)
    const unsubscribe = events.subscribe(projectId, send)
    const close = openProjects.opened(projectId)
    stream.keepOpen(() => {
      unsubscribe()
      close()
    })
    return reply
  })

  server.get('/projects/activity/events', async (request, reply) => {
    const stream = streams.open(request, reply)
    stream.keepOpen(activity.join(stream))
    return reply
  })
}
