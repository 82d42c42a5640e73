import { CanvasJobsQuery } from '#shared/canvas/api.ts'
import { asRecord } from '#shared/core/record.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { route } from '../../core/http/route.ts'
import type { CanvasGeneration } from '../generation/index.ts'
import { runCanvasMedia, type MediaOperationServices } from '../generation/media-operations.ts'

const MAX_MEDIA_REQUEST_BYTES = 64 * 1024

export interface GenerationRouteServices extends MediaOperationServices {
  generation: CanvasGeneration
}

export function generationRoutes(server: HttpServer, services: GenerationRouteServices) {
  const { generation, mediaTools } = services
  route(
    server,
    'POST /projects/:projectId/canvas/boards/:boardId/nodes/:nodeId/generate',
    { status: 202 },
    ({ params, query }) => generation.generateNode(params, { reuse: asRecord(query).reuse === 'true' }),
  )
  route(
    server,
    'POST /projects/:projectId/canvas/boards/:boardId/nodes/:nodeId/regenerate',
    { status: 202 },
    ({ params }) => generation.regenerateFrom(params),
  )
  route(server, 'GET /projects/:projectId/canvas/boards/:boardId/versions', ({ params }) =>
    generation.versions(params.projectId, params.boardId),
  )
  route(server, 'GET /projects/:projectId/canvas/jobs', { query: CanvasJobsQuery }, ({ params, query }) =>
    generation.jobs(params.projectId, query.boardId),
  )
  route(server, 'POST /projects/:projectId/canvas/jobs/:jobId/cancel', ({ params }) =>
    generation.cancel(params.projectId, params.jobId),
  )

  route(
    server,
    'POST /projects/:projectId/canvas/media',
    { bodyLimit: MAX_MEDIA_REQUEST_BYTES },
    ({ params, body }) => {
      const request = asRecord(body)
      const run = () => runCanvasMedia(services, params.projectId, request)
      // A transcription waits for its provider, not for this computer, so it takes no slot.
      return request.operation === 'transcribe-audio' ? run() : mediaTools.withMediaTask(run)
    },
  )
}
