import type { FastifyReply } from 'fastify'
import Type from 'typebox'
import type { RuntimeEventBus } from '#shared/core/events.ts'
import { sniffImageType } from '#shared/core/image-type.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { RequestError } from '../../core/http/error-reply.ts'
import { findProject } from '../../core/http/find-project.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { MAX_PROJECT_LOGO_BYTES, type CoverMode } from '../project-covers.ts'
import type { ProjectManager } from '../project-manager/index.ts'
import { projectParams as params } from './schemas.ts'

interface Services {
  projects: ProjectManager
  events: Pick<RuntimeEventBus, 'publish'>
}

const CoverSource = Type.Object({ source: Type.Optional(Type.Unknown()) })

/** A project's cover and logo. */
export function imageRoutes(server: HttpServer, { projects, events }: Services) {
  const cover = '/projects/:projectId/cover'
  const logo = '/projects/:projectId/logo'
  const changed = (project: ProjectRecord) => {
    events.publish(project.id, 'project.renamed', { project: { ...project } })
    return project
  }

  server.get(cover, { schema: { params } }, async (request, reply) => {
    const image = await projects.cover(findProject(projects, request.params).id)
    if (!image) throw new RequestError(404, 'Project cover not found')
    return sendWebp(reply, image)
  })
  server.put(cover, { schema: { params, querystring: CoverSource } }, async (request, reply) => {
    const { id } = findProject(projects, request.params)
    const { source = 'custom' } = request.query
    if (!isCoverMode(source)) throw new RequestError(400, 'Invalid cover source')
    if (!isWebp(request.body)) throw new RequestError(400, 'Project cover must be a WebP image')
    await projects.setCover(id, request.body, source)
    return reply.code(204).send()
  })
  server.delete(cover, { schema: { params } }, async (request, reply) => {
    await projects.setCoverMode(findProject(projects, request.params).id, 'auto')
    return reply.code(204).send()
  })
  server.get(`${cover}/state`, { schema: { params } }, async (request, reply) => {
    const mode = await projects.coverState(findProject(projects, request.params).id)
    return reply.header('cache-control', 'no-store').send({ mode })
  })
  server.put(`${cover}/state`, { schema: { params } }, async (request, reply) => {
    const { id } = findProject(projects, request.params)
    const { mode } = (request.body ?? {}) as { mode?: unknown }
    if (!isCoverMode(mode)) throw new RequestError(400, 'Invalid cover mode')
    await projects.setCoverMode(id, mode)
    return reply.code(204).send()
  })

  server.get(logo, { schema: { params } }, async (request, reply) => {
    const image = await projects.logo(findProject(projects, request.params).id)
    if (!image) throw new RequestError(404, 'Project logo not found')
    return sendWebp(reply, image)
  })
  server.put(logo, { schema: { params } }, async (request) => {
    const { id } = findProject(projects, request.params)
    const image = request.body
    if (!isWebp(image)) throw new RequestError(400, 'Project logo must be a WebP image')
    if (image.length > MAX_PROJECT_LOGO_BYTES) throw new RequestError(413, 'Project logo is too large')
    return changed(await projects.setLogo(id, image))
  })
  server.delete(logo, { schema: { params } }, async (request) =>
    changed(await projects.setLogo(findProject(projects, request.params).id, undefined)),
  )
}

/** An image that the browser must neither keep nor take for anything else. */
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
