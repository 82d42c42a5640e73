import type { Readable } from 'node:stream'
import Type from 'typebox'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { AttachmentId, type AgentAttachmentStore } from './index.ts'

const Upload = Type.Object(
  {
    batchId: AttachmentId,
    name: Type.String({ minLength: 1, maxLength: 255 }),
    /** The file's path in an attached folder. */
    relativePath: Type.Optional(Type.String({ minLength: 1, maxLength: 1000 })),
  },
  { additionalProperties: false },
)

interface AttachmentServices {
  projects: { get(id: string): ProjectRecord | undefined }
  attachments: AgentAttachmentStore
}

export function attachmentRoutes(server: HttpServer, { projects, attachments }: AttachmentServices) {
  server.post(
    '/projects/:projectId/attachments',
    { schema: { params: Type.Object({ projectId: Type.String() }), querystring: Upload } },
    async ({ params, query, body }, reply) => {
      const project = projects.get(params.projectId)
      if (!project) return reply.code(404).send({ message: 'Project not found' })
      const contents = body as Buffer | Readable // by the content types that the server reads
      return reply.code(201).send(await attachments.store(project, { ...query, contents }))
    },
  )
}
