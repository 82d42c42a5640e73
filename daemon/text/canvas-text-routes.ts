/*
 * Registers the routes that have a text, document or table written, and those that later fetch or
 * stop such a writing by its id. The writing runs through one shared `UnreceivedTexts`, which
 * hands each job its signal; the job then finds the project and passes the work to the generation
 * functions.
 */
import { ResourceRequest, ResumeQuery, TextRequest } from '#shared/canvas/text-api.ts'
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

/**
 * Counts the whole JSON body in bytes, not the instruction's characters. A larger body is answered
 * with 413 before the handler runs.
 */
const MAX_BODY_BYTES = 32_000

interface CanvasTextRouteServices extends CanvasRequestServices {
  projects: { get(id: string): ProjectRecord | undefined }
}

/** Texts, documents and tables that a language model writes for the Canvas. */
export function canvasTextRoutes(server: HttpServer, services: CanvasTextRouteServices) {
  const { projects } = services
  const options = { bodyLimit: MAX_BODY_BYTES, query: ResumeQuery }
  // One instance for all the routes below: a text ordered through one of them must be found by the
  // GET and DELETE routes.
  const texts = new UnreceivedTexts()

  route(
    server,
    'POST /projects/:projectId/canvas/text/generate',
    { ...options, body: TextRequest },
    (request) =>
      texts.order(request, (signal) =>
        generateCanvasText(services, findProject(projects, request.params), request.body, signal),
      ),
  )
  route(
    server,
    'POST /projects/:projectId/canvas/documents/:id/generate',
    { ...options, body: ResourceRequest },
    (request) =>
      texts.order(request, (signal) => {
        // The id from the path is spread in after the body, so it decides which document is
        // revised.
        const { params, body } = request
        return reviseCanvasDocument(
          services,
          findProject(projects, params),
          { ...body, id: params.id },
          signal,
        )
      }),
  )
  route(
    server,
    'POST /projects/:projectId/canvas/tables/:id/generate',
    { ...options, body: ResourceRequest },
    (request) =>
      texts.order(request, (signal) => {
        const { params, body } = request
        return reviseCanvasTable(services, findProject(projects, params), { ...body, id: params.id }, signal)
      }),
  )
  route(server, 'GET /projects/:projectId/canvas/writing/:id', ({ params }) => texts.receive(params.id))
  route(server, 'DELETE /projects/:projectId/canvas/writing/:id', ({ params }) => texts.stop(params.id))
}
