/*
 * Registers the HTTP routes for plugin workspaces: their life cycle, the draft inside each, its
 * icon, install and test, the permission to run its code, and the answers to captures. Handlers
 * pass the request's parts to the injected services and translate rejections into HTTP errors, so
 * the status for a failure is chosen here, route by route. The module holds no state; whatever
 * lasts between requests belongs to the services.
 */
import {
  AllowRunBody,
  DRAFT_ICON_MAX_LENGTH,
  DraftCaptureAnswer,
  DraftFileQuery,
  DraftIconChange,
  DraftIconQuery,
  DraftRevisionBody,
  NewWorkspaceBody,
} from '#shared/plugins/builder/api.ts'
import { PROJECT_PUBLISHER } from '#shared/plugins/plugin-id.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { isMissing } from '../../core/files/if-missing.ts'
import { RequestError } from '../../core/http/error-reply.ts'
import { findProject } from '../../core/http/find-project.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { alwaysRefusedAs } from '../../core/http/refused-as.ts'
import { route } from '../../core/http/route.ts'
import { IMAGE_SAFETY_HEADERS } from '../packages/image-routes.ts'
import type { PluginServices } from '../runtime/plugin-services.ts'
import type { DraftCaptures } from './draft-captures.ts'
import type { DraftRuns } from './draft-runs.ts'
import type { PluginDrafts } from './plugin-drafts.ts'
import type { PluginSetupManager } from './plugin-setup.ts'

const CAPTURE_BODY_LIMIT = 12 * 1024 * 1024

interface Services {
  plugins: PluginServices
  projects: { get(id: string): ProjectRecord | undefined }
  workspaces: PluginSetupManager
  drafts: PluginDrafts
  runs: DraftRuns
  captures: DraftCaptures
}

export function builderRoutes(server: HttpServer, services: Services) {
  const { plugins, projects, workspaces, drafts, runs, captures } = services
  // The first call fixes the message and the second throws, so the result fits straight into
  // `.catch`. It never returns, which leaves the type of a successful value unchanged. The
  // original failure is kept as `cause`.
  const notFound = (message: string) => (cause: unknown) => {
    throw new RequestError(404, message, {}, { cause })
  }

  route(server, 'GET /plugins/setup-sessions', () => workspaces.list())
  route(server, 'POST /plugins/setup-sessions', { body: NewWorkspaceBody, status: 201 }, ({ body }) =>
    workspaces.create(body ?? {}).catch(refusedInFull(400)),
  )
  route(server, 'GET /plugins/setup-sessions/:id', ({ params }) =>
    workspaces.read(params.id).catch(notFound('Plugin assistant session not found')),
  )
  // The status depends on the error, so it is picked inside the handler: something already missing
  // gives 404, another failure to remove gives 409.
  route(server, 'DELETE /plugins/setup-sessions/:id', ({ params }) =>
    workspaces
      .remove(params.id)
      .catch((error: unknown) => alwaysRefusedAs(isMissing(error) ? 404 : 409)(error)),
  )

  route(server, 'GET /plugins/setup-sessions/:id/draft', ({ params }) =>
    drafts.draft(params.id).catch(refusedInFull(400)),
  )
  route(server, 'GET /plugins/setup-sessions/:id/file', { query: DraftFileQuery }, ({ params, query }) =>
    drafts.file(params.id, query.path).catch(refusedInFull(400)),
  )
  route(server, 'GET /plugins/setup-sessions/:id/icon', { query: DraftIconQuery }, async (request, reply) => {
    const { params, query } = request
    const noIcon = notFound('Plugin icon not found')
    // A rejected read and an empty result end in the same 404. Since `noIcon` never returns,
    // `icon` is defined from here on.
    const icon = (await workspaces.icon(params.id, query.path).catch(noIcon)) ?? noIcon(undefined)
    // `no-store`, because the PUT route below can change the icon behind the same path.
    reply.headers({ 'content-type': icon.mediaType, 'cache-control': 'no-store', ...IMAGE_SAFETY_HEADERS })
    return reply.send(icon.bytes)
  })
  route(
    server,
    'PUT /plugins/setup-sessions/:id/icon',
    { body: DraftIconChange, bodyLimit: DRAFT_ICON_MAX_LENGTH + 2048 },
    ({ params, body }) => drafts.updateIcon(params.id, body).catch(alwaysRefusedAs(409)),
  )
  route(server, 'POST /plugins/setup-sessions/:id/install', { body: DraftRevisionBody }, ({ params, body }) =>
    drafts.installDraft(params.id, body.revision).catch(refusedInFull(409)),
  )
  route(
    server,
    'POST /plugins/setup-sessions/:id/test/:server',
    { body: DraftRevisionBody },
    ({ params, body }) => drafts.testDraft(params.id, params.server, body.revision).catch(refusedInFull(400)),
  )

  route(
    server,
    'POST /plugins/setup-sessions/:id/allow-run',
    { body: AllowRunBody },
    async ({ params, body }) => {
      // Permission comes first, so that the draft returned is read after it. When `allowRun`
      // rejects, the reply is a 409 and the draft isn't read.
      await runs.allowRun(params.id, body.key).catch(alwaysRefusedAs(409))
      return drafts.draft(params.id)
    },
  )
  route(
    server,
    'POST /plugins/setup-sessions/:id/captures/:request',
    { body: DraftCaptureAnswer, bodyLimit: CAPTURE_BODY_LIMIT },
    ({ params, body }) => {
      if (!captures.answerCapture(params.id, params.request, body))
        throw new RequestError(404, 'No capture is waiting for this answer')
    },
  )

  route(
    server,
    'POST /projects/:projectId/plugins/project/:name/builder',
    { status: 201 },
    async ({ params }) => {
      const { workspacePath } = findProject(projects, params)
      const id = `${PROJECT_PUBLISHER}/${params.name}`
      // A failed lookup becomes `undefined`, so the check below answers it with the same 404 as a
      // plugin whose source isn't the project.
      const plugin = await plugins.projectPlugin(workspacePath, id).catch(() => undefined)
      if (plugin?.source !== 'project') throw new RequestError(404, 'The project has no such plugin')
      return drafts.createFromProjectPlugin(plugin).catch(alwaysRefusedAs(409))
    },
  )
}

/** These routes name the error's kind before its message: "Error: …". */
function refusedInFull(status: number) {
  // `String(new TypeError('bad'))` gives "TypeError: bad", where the message alone would be "bad".
  return alwaysRefusedAs(status, String)
}
