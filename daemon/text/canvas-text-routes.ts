import { ResourceRequest, TextRequest } from '#shared/canvas/text-api.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { findProject } from '../core/http/find-project.ts'
import type { HttpServer } from '../core/http/http-server.ts'
import { route } from '../core/http/route.ts'
import {
  generateCanvasText,
  reviseCanvasDocument,
  reviseCanvasTable,
  type CanvasRequestServices,
} from './text-generation/canvas-request.ts'
import { UnreceivedTexts } from './unreceived-texts.ts'

const MAX_BODY_BYTES = 32_000

interface CanvasTextRouteServices extends CanvasRequestServices {
  projects: { get(id: string): ProjectRecord | undefined }
}

/** Texts, documents and tables that a language model writes for the Canvas. */
export function canvasTextRoutes(server: HttpServer, services: CanvasTextRouteServices) {
  const { projects } = services
  const bodyLimit = MAX_BODY_BYTES
  const texts = new UnreceivedTexts<Awaited<ReturnType<typeof generateCanvasText>>>()

  route(
    server,
    'POST /projects/:projectId/canvas/text/generate',
    { bodyLimit, body: TextRequest },
    ({ params, body }, reply) =>
      texts.answer({ params, body }, reply.raw, () =>
        generateCanvasText(services, findProject(projects, params), body),
      ),
  )
  route(
    server,
    'POST /projects/:projectId/canvas/documents/:id/generate',
    { bodyLimit, body: ResourceRequest },
    ({ params, body }) =>
      reviseCanvasDocument(services, findProject(projects, params), { ...body, id: params.id }),
  )
  route(
    server,
    'POST /projects/:projectId/canvas/tables/:id/generate',
    { bodyLimit, body: ResourceRequest },
    ({ params, body }) =>
      reviseCanvasTable(services, findProject(projects, params), { ...body, id: params.id }),
  )
}
