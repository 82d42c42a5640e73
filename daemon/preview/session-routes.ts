/*
 * Registers the HTTP routes for a running preview: stopping it, taking and giving up leases on it,
 * and reading or trying out tuning values. Each handler looks up its project from the path and
 * hands the work to `previews` or `tuning`; no state is kept here. An editor's lease lasts from
 * its PUT to its DELETE under the same id.
 */
import Type from 'typebox'
import type { PreviewState } from '#shared/preview/preview-state.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { withErrorReplies } from '../core/http/error-reply.ts'
import { findProject } from '../core/http/find-project.ts'
import type { HttpServer } from '../core/http/http-server.ts'

/**
 * Names just the methods that the routes call, so any objects of this shape will do.
 */
interface Services {
  projects: { get(id: string): (ProjectRecord & { preview: PreviewState }) | undefined }
  previews: {
    /** A manual stop: automatic starts wait until someone starts the preview by hand. */
    stop(project: ProjectRecord, reason: 'manual'): Promise<void>
    acquire(project: ProjectRecord, lease: string, automatic: boolean, paused: boolean): void
    release(project: ProjectRecord, lease: string): void
  }
  tuning: {
    state(project: ProjectRecord): Promise<unknown>
    setDraft(project: ProjectRecord, values: Record<string, unknown>): Promise<unknown>
  }
}

const closed = { additionalProperties: false }
const ProjectParams = Type.Object({ projectId: Type.String() })
/**
 * Has no pattern for the id, unlike the schema for new leases, so a release is not turned down for
 * the form of its id.
 */
const LeaseParams = Type.Object({ projectId: Type.String(), leaseId: Type.String() })
const NewLeaseParams = Type.Object({
  projectId: Type.String(),
  leaseId: Type.String({ pattern: '^[a-zA-Z0-9-]{1,100}$' }),
})
const Lease = Type.Object(
  { automatic: Type.Optional(Type.Boolean()), paused: Type.Optional(Type.Boolean()) },
  closed,
)
/** Null goes back to the saved value. */
const TuningDraft = Type.Object(
  { values: Type.Record(Type.String(), Type.Unknown(), { maxProperties: 100 }) },
  closed,
)

/** Keeps a preview alive while an editor shows it, stops it, and tries out other values in the running game. */
export function previewSessionRoutes(server: HttpServer, { projects, previews, tuning }: Services) {
  withErrorReplies(server, (scope) => {
    scope.delete(
      '/projects/:projectId/preview',
      { schema: { params: ProjectParams } },
      async ({ params }) => {
        const project = findProject(projects, params)
        // The reply is put together after the stop has finished, so it doesn't report the state
        // from before.
        await previews.stop(project, 'manual')
        return { preview: project.preview }
      },
    )
    scope.put(
      '/projects/:projectId/preview/leases/:leaseId',
      { schema: { params: NewLeaseParams, body: Lease } },
      async ({ params, body: { automatic = false, paused = false } }) => {
        const project = findProject(projects, params)
        // The `editor:` prefix keeps these leases apart from leases with other names. The release
        // below must build the same name, or the lease would stay.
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
    // The result of `tuning` is sent as it is, which is why its type can stay `unknown`.
    scope.get('/projects/:projectId/tuning', { schema: { params: ProjectParams } }, ({ params }) =>
      tuning.state(findProject(projects, params)),
    )
    scope.put(
      '/projects/:projectId/tuning/draft',
      { schema: { params: ProjectParams, body: TuningDraft } },
      ({ params, body }) => tuning.setDraft(findProject(projects, params), body.values),
    )
  })
}
