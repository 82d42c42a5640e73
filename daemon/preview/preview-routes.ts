import Type from 'typebox'
import { isGamepadKeyMap } from '#shared/preview/preview-input.ts'
import { PREVIEW_CLIENT_PATTERN } from '#shared/preview/preview-page.ts'
import { validatePreviewSettings } from '#shared/preview/preview-settings.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import {
  buildsWebPreview,
  isWebRuntimeProjectType,
  projectEngaged,
} from '#shared/projects/project-runtime.ts'
import { RequestError, withErrorReplies } from '../core/http/error-reply.ts'
import { findProject } from '../core/http/find-project.ts'
import type { HttpServer } from '../core/http/http-server.ts'
import { ProjectWorkspaceError } from '../projects/errors.ts'
import { runSettingsSchema } from '../projects/routes/schemas.ts'
import { inspectPreviewConfiguration } from './preview-configuration.ts'
import type { PreviewManager } from './preview-manager/index.ts'
import { PreviewCancelledError } from './preview-manager/project-preview.ts'

interface Services {
  projects: { get(id: string): ProjectRecord | undefined; engage(id: string): Promise<boolean> }
  previews: PreviewManager
  /** Brings a game's local multiplayer service back before the game starts; never fails. */
  restoreLocalMultiplayer?: (project: ProjectRecord) => Promise<void>
}

const closed = { additionalProperties: false }
const ProjectParams = Type.Object({ projectId: Type.String() })
const LeaseParams = Type.Object({ projectId: Type.String(), leaseId: Type.String() })
const NewLeaseParams = Type.Object({
  projectId: Type.String(),
  leaseId: Type.String({ pattern: '^[a-zA-Z0-9-]{1,100}$' }),
})
/** Each is on with "1". */
const StartQuery = Type.Object({
  /** Asked by the interface itself, as for a thumbnail. */
  background: Type.Optional(Type.String()),
  /** Play: a game that runs already will do. */
  reuse: Type.Optional(Type.String()),
  reinstall: Type.Optional(Type.String()),
})
const Lease = Type.Object(
  { automatic: Type.Optional(Type.Boolean()), paused: Type.Optional(Type.Boolean()) },
  closed,
)
const Picking = Type.Object(
  { client: Type.String({ pattern: PREVIEW_CLIENT_PATTERN }), active: Type.Boolean() },
  closed,
)
const InputMapChoice = Type.Object({ map: Type.Unknown() }, closed)
const MAX_INPUT_MAP_BYTES = 16 * 1024

/** Starts and stops a project's game, keeps it running while an editor shows it, and steers the pages that do. */
export function previewRoutes(server: HttpServer, { projects, previews, restoreLocalMultiplayer }: Services) {
  withErrorReplies(server, (scope) => {
    scope.post(
      '/projects/:projectId/preview',
      { schema: { params: ProjectParams, querystring: StartQuery } },
      async ({ params, query, log }, reply) => {
        const project = findProject(projects, params)
        const [inBackground, reuse] = [query.background === '1', query.reuse === '1']
        if (inBackground && !projectEngaged(project)) {
          const message = 'This project came from elsewhere and runs only once the person starts it.'
          throw new RequestError(409, message, { code: 'PROJECT_NOT_STARTED' })
        }
        if (reuse && !isWebRuntimeProjectType(project.type) && !buildsWebPreview(project))
          throw new RequestError(409, 'Play requires a Web Game or General Game project.')
        if (!inBackground) {
          await projects
            .engage(project.id)
            .catch((err) => log.warn({ err }, 'Could not record the first run of a project'))
        }
        await restoreLocalMultiplayer?.(project)
        try {
          const url = await (reuse
            ? previews.ensureStarted(project)
            : previews.start(project, query.reinstall === '1'))
          return { url, title: project.name }
        } catch (error) {
          const { message } = error as Error
          if (error instanceof PreviewCancelledError)
            throw new RequestError(409, message, { code: 'PREVIEW_CANCELLED' })
          return reply.code(error instanceof ProjectWorkspaceError ? 409 : 503).send({ error: message })
        }
      },
    )
    scope.delete(
      '/projects/:projectId/preview',
      { schema: { params: ProjectParams } },
      async ({ params }) => {
        const project = findProject(projects, params)
        await previews.stop(project, 'manual') // automatic starts wait until someone starts it by hand
        return { preview: project.preview }
      },
    )
    scope.put(
      '/projects/:projectId/preview/leases/:leaseId',
      { schema: { params: NewLeaseParams, body: Lease } },
      async ({ params, body: { automatic, paused } }) => {
        const project = findProject(projects, params)
        previews.acquire(project, `editor:${params.leaseId}`, automatic, paused)
        return { preview: project.preview }
      },
    )
    scope.delete(
      '/projects/:projectId/preview/leases/:leaseId',
      { schema: { params: LeaseParams } },
      async ({ params }, reply) => {
        previews.release(findProject(projects, params), `editor:${params.leaseId}`)
        return reply.code(204).send()
      },
    )
    scope.post(
      '/projects/:projectId/preview/inspect',
      { schema: { params: ProjectParams, body: runSettingsSchema } },
      ({ params, body }) => {
        const project = findProject(projects, params)
        try {
          validatePreviewSettings(body)
        } catch (error) {
          throw new RequestError(400, (error as Error).message)
        }
        return inspectPreviewConfiguration({ ...project, packageManager: undefined, ...body })
      },
    )
    scope.put(
      '/projects/:projectId/preview/picking',
      { schema: { params: ProjectParams, body: Picking } },
      async ({ params, body: { client, active } }, reply) => {
        const isShown = previews.setPicking(findProject(projects, params), client, active)
        if (!isShown && active) throw new RequestError(409, 'The preview is not running')
        return reply.code(204).send()
      },
    )
    scope.put(
      '/projects/:projectId/preview/input-map',
      { schema: { params: ProjectParams, body: InputMapChoice }, bodyLimit: MAX_INPUT_MAP_BYTES },
      async ({ params, body: { map } }, reply) => {
        const project = findProject(projects, params)
        if (map !== null && !isGamepadKeyMap(map)) throw new RequestError(400, 'Invalid input map')
        previews.setInputMap(project, map ?? undefined)
        return reply.code(204).send()
      },
    )
  })
}
