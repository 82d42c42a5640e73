import type { RuntimeEvent } from '#shared/core/events.ts'
import { streamCursor } from '../core/http/event-stream.ts'
import type { HttpServer } from '../core/http/http-server.ts'
import type { Services } from './services.ts'

type EventServices = Pick<Services, 'events' | 'streams' | 'projects' | 'activity' | 'agent' | 'openProjects'>

/** What happens in one project, replayed from where the client was, and what happens in all of them. */
export function eventRoutes(server: HttpServer, services: EventServices) {
  const { events, streams, projects, activity, agent, openProjects } = services

  server.get('/projects/:projectId/events', async (request, reply) => {
    const { projectId } = request.params as { projectId: string }
    if (!projects.get(projectId)) return reply.code(404).send({ error: 'Project not found' })
    const cursor = streamCursor(request)
    const { epoch } = request.query as { epoch?: string }
    // Event ids begin anew with each start of the service.
    if ((epoch && epoch !== agent.notices.epoch) || !events.canReplay(projectId, cursor)) {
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
