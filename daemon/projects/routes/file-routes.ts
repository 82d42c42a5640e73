import { createReadStream } from 'node:fs'
import type { FastifyReply } from 'fastify'
import Type from 'typebox'
import { LIBRARY_UPLOAD_MAX_BYTES } from '#shared/media/media-files.ts'
import { EntryName, NewEntry, PathQuery } from '#shared/projects/api.ts'
import { isConversationReferencePath } from '#shared/projects/project-layout.ts'
import type { WorkspaceFile } from '#shared/projects/workspace-files.ts'
import { RequestError } from '../../core/http/error-reply.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { route } from '../../core/http/route.ts'
import type { ProjectManager } from '../project-manager/index.ts'
import { listWorkspaceGitChanges, readWorkspaceGitFile } from '../workspace/git/index.ts'
import { workspaceImageThumbnail } from '../workspace/image-thumbnail.ts'
import { listWorkspaceFiles } from '../workspace/listing.ts'
import { readWorkspaceFile } from '../workspace/read-file.ts'
import { getWorkspaceMedia, locateWorkspaceEntry, WorkspaceError } from '../workspace/resolve.ts'
import { withProject } from './with-project.ts'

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
const NO_STORE = { 'cache-control': 'no-store', 'x-content-type-options': 'nosniff' }

/** The files of a project's workspace, its media, and what git says of them. */
export function fileRoutes(server: HttpServer, { projects, videoPoster }: FileRouteServices) {
  const byPath = { query: PathQuery }
  const renaming = { query: PathQuery, body: EntryName }

  route(server, 'GET /projects/:projectId/files', { query: ListQuery }, ({ params, query }) =>
    withProject(projects, params, async ({ workspacePath }) => {
      const listed = await missingIs404(listWorkspaceFiles(workspacePath, query.directory))
      return listed.map(withMediaFacts)
    }),
  )
  route(
    server,
    'POST /projects/:projectId/files',
    { body: NewEntry, status: 201 },
    ({ params, body: { parent = '', name, kind } }) =>
      withProject(projects, params, async ({ id }) => ({
        path: await projects.createWorkspaceEntry(id, parent, name, kind),
      })),
  )
  route(server, 'PATCH /projects/:projectId/files', renaming, ({ params, query, body }) =>
    withProject(projects, params, async ({ id }) => ({
      path: await projects.renameWorkspaceEntry(id, query.path, body.name),
    })),
  )
  route(server, 'DELETE /projects/:projectId/files', byPath, ({ params, query }) =>
    withProject(projects, params, ({ id }) => projects.deleteWorkspaceEntry(id, query.path)),
  )
  route(server, 'GET /projects/:projectId/files/location', byPath, ({ params, query }) =>
    withProject(projects, params, async ({ workspacePath }) => ({
      path: await locateWorkspaceEntry(workspacePath, query.path),
    })),
  )

  route(server, 'PATCH /projects/:projectId/assets', renaming, ({ params, query, body }) =>
    withProject(projects, params, async ({ id }) => ({
      path: await projects.renameAsset(id, query.path, body.name),
    })),
  )
  route(server, 'DELETE /projects/:projectId/assets', byPath, ({ params, query }) =>
    withProject(projects, params, ({ id }) => projects.deleteAsset(id, query.path)),
  )

  route(server, 'GET /projects/:projectId/files/content', { query: FileQuery }, ({ params, query }) =>
    withProject(projects, params, ({ workspacePath }) =>
      readWorkspaceFile(workspacePath, requirePath(query)),
    ),
  )
  route(server, 'GET /projects/:projectId/files/raw', { query: FileQuery }, async (request, reply) => {
    const media = await withProject(projects, request.params, ({ workspacePath }) =>
      getWorkspaceMedia(workspacePath, requirePath(request.query)),
    )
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
    // A file that grows meanwhile is cut at the announced length.
    const content = size > 0 ? createReadStream(absolutePath, { end: size - 1 }) : ''
    return reply
      .type(contentType)
      .headers({ ...NO_STORE, 'content-length': size })
      .send(content)
  })

  route(server, 'GET /projects/:projectId/git/changes', ({ params }) =>
    withProject(projects, params, (project) => listWorkspaceGitChanges(project)),
  )
  route(server, 'GET /projects/:projectId/git/file', byPath, ({ params, query }) =>
    withProject(projects, params, (project) => missingIs404(readWorkspaceGitFile(project, query.path))),
  )
}

/** Media without a record counts as the person's own asset. */
function withMediaFacts(file: WorkspaceFile): WorkspaceFile {
  if (!file.mediaType) return file
  if (isConversationReferencePath(file.path)) return { ...file, origin: 'uploaded', purpose: 'reference' }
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
