/*
 * Registers two routes that put a media file into a project and answer 201 with its new path. One
 * takes the bytes from the request body, the other copies a file that a project's workspace
 * already has. Both end in projects.addMedia, and what fails there goes through explainFailure.
 */
import { basename } from 'node:path'
import { withCode } from '#shared/core/known-errors.ts'
import { MediaCopy, MediaUploadQuery } from '#shared/media/files-api.ts'
import { LIBRARY_UPLOAD_MAX_BYTES } from '#shared/media/media-files.ts'
import { RequestError } from '../../core/http/error-reply.ts'
import { findProject } from '../../core/http/find-project.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { route } from '../../core/http/route.ts'
import type { ProjectManager } from '../../projects/project-manager/index.ts'
import { getWorkspaceMedia, WorkspaceError } from '../../projects/workspace/resolve.ts'
import { explainFailure } from './explain-failure.ts'
import { readMediaFile } from './media-file-check.ts'

export function mediaFileRoutes(server: HttpServer, projects: Pick<ProjectManager, 'get' | 'addMedia'>) {
  route(
    server,
    'POST /projects/:projectId/media',
    { query: MediaUploadQuery, takesFile: true, bodyLimit: LIBRARY_UPLOAD_MAX_BYTES, status: 201 },
    async ({ params, query, body }) => {
      const { id } = findProject(projects, params)
      if (!Buffer.isBuffer(body) || body.length === 0)
        throw withCode('file_empty', new RequestError(400, 'File is empty'))
      // From here on use file.name, not query.name: folders are gone and an image's extension may
      // have changed to fit its data.
      const file = readMediaFile(query.name, body, query.mediaType)
      if (!file.ok) throw new RequestError(400, file.error)
      return { path: await projects.addMedia(id, file.name, { bytes: body }).catch(explainFailure) }
    },
  )

  route(
    server,
    'POST /projects/:projectId/media/copy',
    { body: MediaCopy, status: 201 },
    async ({ params, body }) => {
      const { id } = findProject(projects, params)
      // Two projects take part: the URL names the one that receives the copy, the body the one
      // that holds the source.
      const { workspacePath } = findProject(projects, body)
      const { absolutePath } = await getWorkspaceMedia(workspacePath, body.path).catch(missingAsNotFound)
      return {
        path: await projects
          .addMedia(id, basename(absolutePath), { file: absolutePath })
          .catch(explainFailure),
      }
    },
  )
}

/**
 * Only a WorkspaceError with code ENOENT becomes a 404; explainFailure rethrows an error that has
 * its own status and makes other errors a 500.
 */
function missingAsNotFound(error: unknown): never {
  if (error instanceof WorkspaceError && error.code === 'ENOENT') throw new RequestError(404, error.message)
  return explainFailure(error)
}
