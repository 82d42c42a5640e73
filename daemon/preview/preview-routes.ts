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
import type { ProjectWrites } from '../history/project-writes.ts'
import { ProjectWorkspaceError } from '../projects/errors.ts'
import { runSettingsSchema } from '../projects/routes/schemas.ts'
import type { GameTuning } from './game-tuning/index.ts'
import { inspectPreviewConfiguration } from './preview-configuration.ts'
import type { PreviewManager } from './preview-manager/index.ts'
import { PreviewCancelledError } from './preview-manager/project-preview.ts'

const TUNING_SAVE = {
  plugin: 'brivalto/tuning',
  action: 'tuning:save',
  title: 'Save tuning values',
  inPlace: true,
} as const

export interface PreviewRouteServices {
  projects: { get(id: string): ProjectRecord | undefined; engage(id: string): Promise<boolean> }
  previews: PreviewManager
  tuning: GameTuning
  /** Brings a game's local multiplayer service back before the game starts; never fails. */
  restoreLocalMultiplayer?: (project: ProjectRecord) => Promise<void>
  writes: Pick<ProjectWrites, 'write'>
  /** Runs a change of the project's files so that it can be undone; without it, a save is a plain write. */
  pluginWrites?: {
    run<T>(
      project: ProjectRecord,
      action: typeof TUNING_SAVE,
      change: () => Promise<T>,
    ): Promise<{ result: T; change?: { id: string } }>
  }
}

const closed = { additionalProperties: false }
const ProjectParams = Type.Object({ projectId: Type.String() })
/** Each is on with "1". */
const StartQuery = Type.Object({
  /** Asked by the interface itself, as for a thumbnail. */
  background: Type.Optional(Type.String()),
  /** Play: a game that runs already will do. */
  reuse: Type.Optional(Type.String()),
  reinstall: Type.Optional(Type.String()),
})
const Picking = Type.Object(
  { client: Type.String({ pattern: PREVIEW_CLIENT_PATTERN }), active: Type.Boolean() },
  closed,
)
const InputMapChoice = Type.Object({ map: Type.Unknown() }, closed)
const MAX_INPUT_MAP_BYTES = 16 * 1024

/** Starts a project's game, tells how it would start, and steers the pages that show it. */
export function previewRoutes(server: HttpServer, services: PreviewRouteServices) {
  const { projects, previews, tuning, restoreLocalMultiplayer, writes, pluginWrites } = services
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
    scope.post(
      '/projects/:projectId/tuning/save',
      { schema: { params: ProjectParams } },
      async ({ params }) => {
        const project = findProject(projects, params)
        const undoable = async (save: () => Promise<void>) =>
          pluginWrites
            ? (await pluginWrites.run(project, TUNING_SAVE, save)).change?.id
            : writes.write(project.id, save)
        const changeId = await tuning.save(project, undoable)
        return { state: await tuning.state(project), ...(changeId && { changeId }) }
      },
    )
  })
}
