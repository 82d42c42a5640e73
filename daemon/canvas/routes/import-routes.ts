import { CanvasFileQuery, CanvasMediaSource, CanvasUploadQuery, NewCanvasFolder } from '#shared/canvas/api.ts'
import { withCode } from '#shared/core/known-errors.ts'
import { findProject } from '../../core/http/find-project.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { route } from '../../core/http/route.ts'
import { readMediaFile } from '../../media/files/media-file-check.ts'
import { CanvasError } from '../../projects/canvas-files.ts'
import type { ProjectManager } from '../../projects/project-manager/index.ts'
import type { CanvasStore } from '../canvas-workspace/index.ts'
import type { CanvasGeneration } from '../generation/index.ts'

export interface ImportRouteServices {
  store: CanvasStore
  generation: Pick<CanvasGeneration, 'copyAsset'>
  projects: Pick<ProjectManager, 'get' | 'importWorkspaceFile' | 'createImportFolder'>
}

/** What the person drops on the canvas: media becomes an asset, anything else a file of the project. */
export function importRoutes(server: HttpServer, { store, generation, projects }: ImportRouteServices) {
  route(
    server,
    'POST /projects/:projectId/canvas/assets',
    { query: CanvasUploadQuery, takesFile: true, status: 201 },
    async ({ params: { projectId }, query, body }) => {
      if (!Buffer.isBuffer(body) || body.length === 0)
        throw withCode('file_empty', new CanvasError('File is empty'))
      const file = readMediaFile(query.name, body, query.mediaType)
      if (!file.ok) throw new CanvasError(file.error)
      const { id } = await store.addAsset(projectId, file.name, { bytes: body })
      return store.asset(projectId, id)
    },
  )

  route(
    server,
    'POST /projects/:projectId/canvas/assets/media',
    { body: CanvasMediaSource, status: 201 },
    async ({ params: { projectId }, body }) => {
      const source = findProject(projects, body)
      const id =
        source.id === projectId
          ? (await store.registerAsset(projectId, body.path)).id
          : await generation.copyAsset(projectId, source, body.path)
      return store.asset(projectId, id)
    },
  )

  route(
    server,
    'POST /projects/:projectId/canvas/files',
    { query: CanvasFileQuery, takesFile: true, status: 201 },
    async ({ params, query, body }) => {
      const bytes = body === undefined ? Buffer.alloc(0) : body
      if (!Buffer.isBuffer(bytes)) throw new CanvasError('Send the file as application/octet-stream', 415)
      return {
        path: await projects.importWorkspaceFile(params.projectId, query.name, bytes, query.directory),
      }
    },
  )

  route(
    server,
    'POST /projects/:projectId/canvas/folders',
    { body: NewCanvasFolder, status: 201 },
    async ({ params, body }) => ({ path: await projects.createImportFolder(params.projectId, body.name) }),
  )
}
