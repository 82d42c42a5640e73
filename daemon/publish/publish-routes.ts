/*
 * Connects HTTP requests for publishing, its state, cancelling, the contents and a zip export to
 * the publishing code. Each handler first finds the project from the request's parameters and
 * passes on either the project or its id. Only the export does more, since it streams a file that
 * has to be removed afterwards.
 */
import { createReadStream } from 'node:fs'
import Type from 'typebox'
import { GameDetails } from '#shared/publish/api.ts'
import {
  MULTIPLAYER_MANIFEST_SCHEMA,
  type MultiplayerManifestConfig,
} from '../../packages/game-sdk/src/manifest.ts'
import { clientSignal } from '../core/http/client-signal.ts'
import { findProject } from '../core/http/find-project.ts'
import type { HttpServer } from '../core/http/http-server.ts'
import { route } from '../core/http/route.ts'
import type { ProjectManager } from '../projects/project-manager/index.ts'
import { projectZipDisposition } from '../projects/routes/archive-routes.ts'
import { publishContents } from './artifact/contents.ts'
import type { PublishingService } from './publishing.ts'

/**
 * Combines the game details with an optional deployment and admits no other field. `Type.Unsafe`
 * gives the existing JSON schema its TypeScript type.
 */
const publishProjectSchema = Type.Object(
  {
    ...GameDetails.properties,
    multiplayer: Type.Optional(Type.Unsafe<MultiplayerManifestConfig>(MULTIPLAYER_MANIFEST_SCHEMA)),
  },
  { additionalProperties: false },
)

export function publishRoutes(
  server: HttpServer,
  projects: Pick<ProjectManager, 'get'>,
  publishing: PublishingService,
) {
  route(
    server,
    'POST /projects/:projectId/publish',
    { body: publishProjectSchema, status: 201 },
    ({ params, body }) => publishing.publish(findProject(projects, params), body),
  )

  route(server, 'GET /projects/:projectId/publish/state', ({ params }) =>
    publishing.publishState(findProject(projects, params).id),
  )

  route(server, 'DELETE /projects/:projectId/publish', ({ params }) =>
    publishing.cancel(findProject(projects, params).id),
  )

  route(server, 'GET /projects/:projectId/publish/contents', ({ params }) =>
    publishContents(findProject(projects, params)),
  )

  route(server, 'POST /projects/:projectId/build', async ({ params, log }, reply) => {
    const project = findProject(projects, params)
    // The signal ties the build to the client's connection.
    const archive = await publishing.exportWebBuild(project, clientSignal(reply))
    // A file stream emits 'close' after its last byte and also after `destroy()`, so the archive
    // is removed either way. A failed removal is only logged, as the response may already be sent.
    const stream = createReadStream(archive.file).once('close', () => {
      archive.dispose().catch((err: unknown) => log.warn({ err }, 'Could not remove game archive'))
    })
    // Destroying the stream also triggers the removal above; returning without it would leave the
    // archive behind.
    if (reply.raw.destroyed) return void stream.destroy() // the client left during the build
    return reply
      .type('application/zip')
      .header('content-length', archive.byteLength)
      .header('content-disposition', projectZipDisposition(project.name))
      .send(stream)
  })
}
