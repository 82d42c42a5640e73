import { createReadStream } from 'node:fs'
import type { FastifyReply } from 'fastify'
import Type from 'typebox'
import { LIBRARY_UPLOAD_MAX_BYTES } from '#shared/media/media-files.ts'
import type { WorkspaceFile } from '#shared/projects/workspace-files.ts'
import { RequestError } from '../../core/http/error-reply.ts'
import { findProject } from '../../core/http/find-project.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import type { ProjectManager } from '../project-manager/index.ts'
import { listWorkspaceGitChanges, readWorkspaceGitFile } from '../workspace/git/index.ts'
import { workspaceImageThumbnail } from '../workspace/image-thumbnail.ts'
import { listWorkspaceFiles } from '../workspace/listing.ts'
import { readWorkspaceFile } from '../workspace/read-file.ts'
import { getWorkspaceMedia, locateWorkspaceEntry, WorkspaceError } from '../workspace/resolve.ts'
import { assetPathQuerySchema, projectParams as params, renameAssetSchema } from './schemas.ts'

export interface FileRouteServices {
  projects: ProjectManager
  /** One picture of a video as JPEG, if it has one that can be shown. */
  videoPoster: (path: string, contentType: string, signal: AbortSignal) => Promise<Buffer | undefined>
}

const ListQuery = Type.Object({ directory: Type.Optional(Type.String({ maxLength: 4096 })) })
const FileQuery = Type.Object({
  path: Type.Optional(Type.String()),
  thumbnail: Type.Optional(Type.Unknown()),
})
const NewEntry = Type.Object(
  {
    parent: Type.Optional(Type.String({ maxLength: 1000 })),
    name: Type.String({ minLength: 1, maxLength: 200 }),
    kind: Type.Enum(['file', 'folder']),
  },
  { additionalProperties: false },
)
const NO_STORE = { 'cache-control': 'no-store', 'x-content-type-options': 'nosniff' }

/** The files of a project's workspace, its media, and what git says of them. */
export function fileRoutes(server: HttpServer, { projects, videoPoster }: FileRouteServices) {
  const files = '/projects/:projectId/files'
  const assets = '/projects/:projectId/assets'
  const byPath = { params, querystring: assetPathQuerySchema }

  server.get(files, { schema: { params, querystring: ListQuery } }, async (request) => {
    const { workspacePath } = findProject(projects, request.params)
    const listed = await missingIs404(listWorkspaceFiles(workspacePath, request.query.directory))
    return listed.map(withMediaFacts)
  })
  server.post(files, { schema: { params, body: NewEntry } }, async (request, reply) => {
    const { id } = findProject(projects, request.params)
    const { parent = '', name, kind } = request.body
    return reply.code(201).send({ path: await projects.createWorkspaceEntry(id, parent, name, kind) })
  })
  server.patch(files, { schema: { params, ...renameAssetSchema } }, async ({ params: ids, query, body }) => {
    const { id } = findProject(projects, ids)
    return { path: await projects.renameWorkspaceEntry(id, query.path, body.name) }
  })
  server.delete(files, { schema: byPath }, async (request, reply) => {
    await projects.deleteWorkspaceEntry(findProject(projects, request.params).id, request.query.path)
    return reply.code(204).send()
  })
  server.get(`${files}/location`, { schema: byPath }, async (request) => {
    const { workspacePath } = findProject(projects, request.params)
    return { path: await locateWorkspaceEntry(workspacePath, request.query.path) }
  })

  server.patch(assets, { schema: { params, ...renameAssetSchema } }, async ({ params: ids, query, body }) => {
    const { id } = findProject(projects, ids)
    return { path: await projects.renameAsset(id, query.path, body.name) }
  })
  server.delete(assets, { schema: byPath }, async (request, reply) => {
    await projects.deleteAsset(findProject(projects, request.params).id, request.query.path)
    return reply.code(204).send()
  })

  server.get(`${files}/content`, { schema: { params, querystring: FileQuery } }, async (request) => {
    const { workspacePath } = findProject(projects, request.params)
    return readWorkspaceFile(workspacePath, requirePath(request.query))
  })
  server.get(`${files}/raw`, { schema: { params, querystring: FileQuery } }, async (request, reply) => {
    const { workspacePath } = findProject(projects, request.params)
    const media = await getWorkspaceMedia(workspacePath, requirePath(request.query))
    const { absolutePath, contentType, mediaType, size } = media
    const isTile = request.query.thumbnail === 'tile'
    if (isTile && mediaType === 'video') {
      const poster =
        size <= LIBRARY_UPLOAD_MAX_BYTES && (await videoPoster(absolutePath, contentType, request.signal))
      if (poster) return sendImage(reply, 'image/jpeg', poster)
      return reply.code(204).header('cache-control', 'no-store').send()
    }
    if (isTile && mediaType === 'image') {
      const thumbnail = await workspaceImageThumbnail(absolutePath, contentType, size, request.signal)
      if (thumbnail) return sendImage(reply, 'image/webp', thumbnail)
    }
    // A file that grows meanwhile is sent as long as was announced.
    const content = size > 0 ? createReadStream(absolutePath, { end: size - 1 }) : ''
    return reply
      .type(contentType)
      .headers({ ...NO_STORE, 'content-length': size })
      .send(content)
  })

  server.get('/projects/:projectId/git/changes', { schema: { params } }, async (request) =>
    listWorkspaceGitChanges(findProject(projects, request.params)),
  )
  server.get('/projects/:projectId/git/file', { schema: byPath }, async (request) => {
    const project = findProject(projects, request.params)
    return missingIs404(readWorkspaceGitFile(project, request.query.path))
  })
}

/** Media that nothing is recorded of is the person's own, to be used in the game. */
function withMediaFacts(file: WorkspaceFile): WorkspaceFile {
  if (!file.mediaType) return file
  const { origin = 'unknown', purpose = 'asset' } = file
  return { ...file, origin: origin === 'unknown' ? 'workspace' : origin, purpose }
}

function requirePath({ path }: { path?: string }): string {
  if (!path) throw new RequestError(400, 'File path is required')
  return path
}

function sendImage(reply: FastifyReply, type: string, image: Buffer) {
  return reply.type(type).headers(NO_STORE).send(image)
}

async function missingIs404<T>(reading: Promise<T>): Promise<T> {
  return reading.catch((error) => {
    if (error instanceof WorkspaceError && error.code === 'ENOENT') throw new RequestError(404, error.message)
    throw error
  })
}
