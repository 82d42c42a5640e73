/*
 * Lets clients start and stop a project's preview over HTTP, hold it with leases, inspect run
 * settings and steer the shown pages. Each handler looks up the project from the URL first and
 * passes the work to the `PreviewManager`, which holds the running state; the routes keep none.
 * The status tells refusals apart: 400 for invalid input, 409 for a project or state that doesn't
 * allow the request, and 503 for a start that failed in another way.
 */
import Type from 'typebox'
import { PreviewLease, PreviewPicking } from '#shared/preview/api.ts'
import { isGamepadKeyMap } from '#shared/preview/preview-input.ts'
import { validatePreviewSettings } from '#shared/preview/preview-settings.ts'
import { RunSettings } from '#shared/projects/api.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { buildsWebPreview, isWebRuntimeProjectType, startRefusal } from '#shared/projects/project-runtime.ts'
import { RequestError } from '../core/http/error-reply.ts'
import { findProject } from '../core/http/find-project.ts'
import type { HttpServer } from '../core/http/http-server.ts'
import { alwaysRefusedAs } from '../core/http/refused-as.ts'
import { route } from '../core/http/route.ts'
import { ProjectWorkspaceError } from '../projects/errors.ts'
import { inspectPreviewConfiguration } from './preview-configuration.ts'
import type { PreviewManager } from './preview-manager/index.ts'
import { PreviewCancelledError } from './preview-manager/project-preview.ts'

interface Services {
  /**
   * `get` gives `undefined` for an unknown id, which `findProject` turns into a 404. `engage` may
   * reject, and the start route goes on regardless.
   */
  projects: { get(id: string): ProjectRecord | undefined; engage(id: string): Promise<boolean> }
  previews: PreviewManager
  /** Brings a game's local multiplayer service back before the game starts; never fails. */
  restoreLocalMultiplayer: (project: ProjectRecord) => Promise<void>
}

/**
 * The lease id is chosen by the client and becomes part of the key under which the manager holds
 * the lease, hence the narrow pattern.
 */
const NewLeaseParams = Type.Object({
  projectId: Type.String(),
  leaseId: Type.String({ pattern: '^[a-zA-Z0-9-]{1,100}$' }),
})
/**
 * Query values arrive as text, and only exactly `1` turns a flag on: `reuse=true` counts as off.
 */
const StartQuery = Type.Object({
  background: Type.Optional(Type.String()),
  reuse: Type.Optional(Type.String()),
  reinstall: Type.Optional(Type.String()),
})
/**
 * The shape of `map` is left open here because the handler checks it with `isGamepadKeyMap`, after
 * letting `null` through.
 */
const InputMapChoice = Type.Object({ map: Type.Unknown() }, { additionalProperties: false })
/**
 * Applies to the whole request body, not just the map: 16 × 1024 = 16,384 bytes.
 */
const MAX_INPUT_MAP_BYTES = 16 * 1024

/** Starts and stops a project's game, keeps it running while an editor shows it, and steers the pages that do. */
export function previewRoutes(server: HttpServer, { projects, previews, restoreLocalMultiplayer }: Services) {
  route(
    server,
    'POST /projects/:projectId/preview',
    { query: StartQuery },
    async ({ params, query, log }) => {
      const project = findProject(projects, params)
      const [inBackground, reuse] = [query.background === '1', query.reuse === '1']
      // Only background starts can be refused here. A start by the person skips the check, since
      // it is the very step that lifts this refusal.
      const refusal = inBackground ? startRefusal(project) : undefined
      if (refusal) throw new RequestError(409, refusal, { code: 'PROJECT_NOT_STARTED' })
      if (reuse && !isWebRuntimeProjectType(project.type) && !buildsWebPreview(project))
        throw new RequestError(409, 'Play requires a Web Game or General Game project.')
      // Comes after the refusals because `engage` opens the project to later background starts,
      // which a refused request must not do. If recording it fails, the game starts anyway.
      if (!inBackground) {
        await projects
          .engage(project.id)
          .catch((err) => log.warn({ err }, 'Could not record the first run of a project'))
      }
      await restoreLocalMultiplayer(project)
      // `ensureStarted` settles for a preview that already runs. Only `start` takes the reinstall
      // flag, so `reinstall=1` has an effect only without `reuse=1`.
      const starting = reuse
        ? previews.ensureStarted(project)
        : previews.start(project, query.reinstall === '1')
      return { url: await starting.catch(refuseStart), title: project.name }
    },
  )
  route(server, 'DELETE /projects/:projectId/preview', async ({ params }) => {
    const project = findProject(projects, params)
    await previews.stop(project, 'manual') // automatic starts stay off until the person starts it again
    // Read after the stop has finished, so the answer shows the resulting state, such as
    // `stopped`.
    return { preview: project.preview }
  })
  route(
    server,
    'PUT /projects/:projectId/preview/leases/:leaseId',
    { params: NewLeaseParams, body: PreviewLease },
    ({ params, body }) => {
      const project = findProject(projects, params)
      // The release route must build the same `editor:` key, or the lease would stay held.
      previews.acquire(project, `editor:${params.leaseId}`, body.automatic, body.paused)
      return { preview: project.preview }
    },
  )
  route(server, 'DELETE /projects/:projectId/preview/leases/:leaseId', ({ params }) => {
    previews.release(findProject(projects, params), `editor:${params.leaseId}`)
  })
  route(server, 'POST /projects/:projectId/preview/inspect', { body: RunSettings }, ({ params, body }) => {
    const project = findProject(projects, params)
    try {
      validatePreviewSettings(body)
    } catch (error) {
      // This throws, so the inspection below sees only settings that passed validation.
      alwaysRefusedAs(400)(error)
    }
    // The order of the spreads matters: the body lies over the project's record, and the saved
    // package manager is cleared in between. A body without one therefore gets an answer that
    // doesn't depend on the saved choice. The record itself stays unchanged, as this is a copy.
    return inspectPreviewConfiguration({ ...project, packageManager: undefined, ...body })
  })
  route(server, 'PUT /projects/:projectId/preview/picking', { body: PreviewPicking }, ({ params, body }) => {
    // A preview that isn't shown is an error only when picking is turned on; turning it off has
    // then nothing left to do.
    const isShown = previews.setPicking(findProject(projects, params), body.client, body.active)
    if (!isShown && body.active) throw new RequestError(409, 'The preview is not running')
  })
  route(
    server,
    'PUT /projects/:projectId/preview/input-map',
    { body: InputMapChoice, bodyLimit: MAX_INPUT_MAP_BYTES },
    ({ params, body: { map } }) => {
      const project = findProject(projects, params)
      // `null` is a valid request to drop the map, so it is tested before the shape and reaches
      // the manager as `undefined`.
      if (map !== null && !isGamepadKeyMap(map)) throw new RequestError(400, 'Invalid input map')
      previews.setInputMap(project, map ?? undefined)
    },
  )
}

/**
 * Gives a failed start its HTTP status. It never returns, so the caller can pass it straight to
 * `catch` and still treat the result as a URL. A cancelled start gets its own code, which lets a
 * client tell it from a start that went wrong.
 */
function refuseStart(error: unknown): never {
  if (error instanceof PreviewCancelledError)
    throw new RequestError(409, error.message, { code: 'PREVIEW_CANCELLED' })
  return alwaysRefusedAs(error instanceof ProjectWorkspaceError ? 409 : 503)(error)
}
