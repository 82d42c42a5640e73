import type { CanvasEvent } from '#shared/canvas/api.ts'
import type { EventStreams } from '../../core/http/event-stream.ts'
import { findProject } from '../../core/http/find-project.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { route } from '../../core/http/route.ts'
import type { ProjectManager } from '../../projects/project-manager/index.ts'
import type { WatchCanvas } from '../canvas-watch.ts'
import type { CanvasStore } from '../canvas-workspace/index.ts'
import { unlessKnown } from './known-revision.ts'

export interface WorkspaceRouteServices {
  store: CanvasStore
  projects: Pick<ProjectManager, 'get'>
  streams: EventStreams
  watch: WatchCanvas
}

export function workspaceRoutes(
  server: HttpServer,
  { store, projects, streams, watch }: WorkspaceRouteServices,
) {
  route(server, 'GET /projects/:projectId/canvas/workspace', async ({ params, query }) =>
    unlessKnown(await store.workspace(params.projectId), query),
  )

  route(server, 'GET /projects/:projectId/canvas/events', (request, reply) => {
    const project = findProject(projects, request.params)
    const stream = streams.open(request, reply)
    const send = (data: CanvasEvent) => stream.send({ data })
    const stopWatching = watch(project.workspacePath, send)
    const stopListening = store.onOps(project.id, send)
    stream.keepOpen(() => {
      stopWatching()
      stopListening()
    })
  })
}
