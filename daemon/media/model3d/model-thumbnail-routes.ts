import type { FastifyReply } from 'fastify'
import { ModelThumbnailQuery } from '#shared/media/providers-api.ts'
import { RequestError } from '../../core/http/error-reply.ts'
import { findProject } from '../../core/http/find-project.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { route } from '../../core/http/route.ts'
import { ModelThumbnailStore, modelVersion } from './model-thumbnails.ts'

const MAX_IMAGE_BYTES = 1024 * 1024

interface ThumbnailProjects {
  get(id: string): { id: string; workspacePath: string } | undefined
}

export function registerModelThumbnailRoutes(
  server: HttpServer,
  folder: string,
  projects: ThumbnailProjects,
) {
  const thumbnails = new ModelThumbnailStore(folder)
  const options = {
    query: ModelThumbnailQuery,
    bodyLimit: MAX_IMAGE_BYTES,
    onRequest: async (_request: unknown, reply: FastifyReply) =>
      void reply.header('cache-control', 'no-store'),
  }
  const currentVersion = ({ project, path }: ModelThumbnailQuery) => {
    if (!project || !path) throw new RequestError(400, 'Expected one model source')
    return modelVersion(findProject(projects, { projectId: project }), path)
  }

  route(server, 'GET /model-thumbnails', options, async ({ query }, reply) => {
    const version = await currentVersion(query)
    const picture = await thumbnails.read(version, query.size)
    if (!picture) return { version }
    return reply
      .type('image/png')
      .headers({ etag: `"${version}"`, 'access-control-expose-headers': 'etag' })
      .send(picture)
  })
  route(server, 'PUT /model-thumbnails', { ...options, takesFile: true }, async ({ query, body }) => {
    const version = await currentVersion(query)
    if (query.version !== version) throw new RequestError(409, 'Model has changed')
    await thumbnails.write(version, query.size, body)
  })
}
