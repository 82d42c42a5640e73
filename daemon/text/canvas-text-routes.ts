import type { FastifyReply } from 'fastify'
import Type from 'typebox'
import { AGENT_REASONING_LEVELS } from '#shared/core/contracts.ts'
import { ModelRef } from '#shared/models/model-ref.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { RequestError } from '../core/http/error-reply.ts'
import type { HttpServer } from '../core/http/http-server.ts'
import {
  generateForCanvas,
  type CanvasRequest,
  type CanvasRequestServices,
  type CanvasTarget,
} from './text-generation/canvas-request.ts'

const MAX_BODY_BYTES = 32_000
const closed = { additionalProperties: false }

const textGenerationOptions = {
  instruction: Type.String({ minLength: 1, maxLength: 12_000 }),
  referenceSource: Type.Optional(
    Type.Object(
      {
        boardId: Type.String({ pattern: '^[a-zA-Z0-9_-]{1,100}$' }),
        nodeId: Type.String({ minLength: 1, maxLength: 120 }),
      },
      closed,
    ),
  ),
  reasoningLevel: Type.Optional(Type.Enum([...AGENT_REASONING_LEVELS])),
  nativeReasoningLevel: Type.Optional(Type.String({ minLength: 1, maxLength: 100 })),
  model: Type.Optional(ModelRef),
}
const TextRequest = Type.Object(textGenerationOptions, closed)
const ResourceRequest = Type.Object(
  { ...textGenerationOptions, revision: Type.String({ minLength: 1, maxLength: 100 }) },
  closed,
)
const params = Type.Object({ projectId: Type.String() })

interface CanvasTextRouteServices extends CanvasRequestServices {
  projects: { get(id: string): ProjectRecord | undefined }
}

/** Texts, documents and tables that a language model writes for the Canvas. */
export function canvasTextRoutes(server: HttpServer, services: CanvasTextRouteServices) {
  const canvas = '/projects/:projectId/canvas'
  const bodyLimit = MAX_BODY_BYTES

  const answer = async (
    reply: FastifyReply,
    projectId: string,
    target: CanvasTarget,
    request: CanvasRequest,
  ) => {
    const project = services.projects.get(projectId)
    if (!project) return reply.code(404).send({ error: 'Project not found' })
    try {
      return await generateForCanvas(services, project, target, request)
    } catch (error) {
      if (!(error instanceof RequestError)) throw error
      return reply.code(error.statusCode).send({ error: error.message, ...error.details })
    }
  }

  server.post(
    `${canvas}/text/generate`,
    { bodyLimit, schema: { params, body: TextRequest } },
    (request, reply) => answer(reply, request.params.projectId, { kind: 'text' }, request.body),
  )
  for (const kind of ['document', 'table'] as const) {
    server.post(
      `${canvas}/${kind}s/:id/generate`,
      {
        bodyLimit,
        schema: { params: Type.Object({ ...params.properties, id: Type.String() }), body: ResourceRequest },
      },
      (request, reply) => {
        const { revision, ...wanted } = request.body
        const { projectId, id } = request.params
        return answer(reply, projectId, { kind, id, revision }, wanted)
      },
    )
  }
}
