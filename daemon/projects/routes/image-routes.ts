import type { FastifyReply } from 'fastify'
import Type from 'typebox'
import type { RuntimeEventBus } from '#shared/core/events.ts'
import { sniffImageType } from '#shared/core/image-type.ts'
import { isRecord } from '#shared/core/record.ts'
import type { CoverMode } from '#shared/projects/api.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { NormalStateError, RequestError } from '../../core/http/error-reply.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { route } from '../../core/http/route.ts'
import { MAX_PROJECT_LOGO_BYTES } from '../project-covers.ts'
import type { ProjectManager } from '../project-manager/index.ts'
import { withProject } from './with-project.ts'

interface Services {
  projects: ProjectManager
  events: Pick<RuntimeEventBus, 'publish'>
}

const CoverSource = Type.Object({ source: Type.Optional(Type.Unknown()) })

/** A project's cover and logo. */
export function imageRoutes(server: HttpServer, { projects, events }: Services) {
  const changed = (project: ProjectRecord) => {
    events.publish(project.id, 'project.renamed', { project: { ...project } })
    return project
  }

  route(server, 'GET /projects/:projectId/cover', async ({ params }, reply) => {
    const image = await withProject(projects, params, ({ id }) => projects.cover(id))
    if (!image) throw new NormalStateError(404, 'Project cover not found')
    return sendWebp(reply, image)
  })
  route(
    server,
    'PUT /projects/:projectId/cover',
    { query: CoverSource, takesFile: true },
    ({ params, query, body }) =>
      withProject(projects, params, async ({ id }) => {
        const { source = 'custom' } = query
        if (!isCoverMode(source)) throw new RequestError(400, 'Invalid cover source')
        if (!isWebp(body)) throw new RequestError(400, 'Project cover must be a WebP image')
        await projects.setCover(id, body, source)
      }),
  )
  route(server, 'DELETE /projects/:projectId/cover', ({ params }) =>
    withProject(projects, params, ({ id }) => projects.setCoverMode(id, 'auto')),
  )
  route(server, 'GET /projects/:projectId/cover/state', async ({ params }, reply) => {
    const mode = await withProject(projects, params, ({ id }) => projects.coverState(id))
    reply.header('cache-control', 'no-store')
    return { mode }
  })
  route(server, 'PUT /projects/:projectId/cover/state', ({ params, body }) =>
    withProject(projects, params, async ({ id }) => {
      const mode = isRecord(body) && body.mode
      if (!isCoverMode(mode)) throw new RequestError(400, 'Invalid cover mode')
      await projects.setCoverMode(id, mode)
    }),
  )

  route(server, 'GET /projects/:projectId/logo', async ({ params }, reply) => {
    const image = await withProject(projects, params, ({ id }) => projects.logo(id))
    if (!image) throw new NormalStateError(404, 'Project logo not found')
    return sendWebp(reply, image)
  })
  route(server, 'PUT /projects/:projectId/logo', { takesFile: true }, ({ params, body }) =>
    withProject(projects, params, async ({ id }) => {
      if (!isWebp(body)) throw new RequestError(400, 'Project logo must be a WebP image')
      if (body.length > MAX_PROJECT_LOGO_BYTES) throw new RequestError(413, 'Project logo is too large')
      return changed(await projects.setLogo(id, body))
    }),
  )
  route(server, 'DELETE /projects/:projectId/logo', ({ params }) =>
    withProject(projects, params, async ({ id }) => changed(await projects.setLogo(id, undefined))),
  )
}

/** Sends an image that the browser must neither cache nor sniff. */
export function sendWebp(reply: FastifyReply, image: Buffer) {
  return reply
    .type('image/webp')
    .headers({ 'cache-control': 'no-store', 'x-content-type-options': 'nosniff' })
    .send(image)
}

function isCoverMode(value: unknown): value is CoverMode {
  return value === 'auto' || value === 'custom'
}

function isWebp(body: unknown): body is Buffer {
  return Buffer.isBuffer(body) && sniffImageType(body) === 'image/webp'
}
