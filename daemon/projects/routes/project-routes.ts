import Type from 'typebox'
import type { RuntimeEventBus } from '#shared/core/events.ts'
import {
  AppearanceUpdate,
  GenerationModels,
  NewProject,
  ProjectFolder,
  ProjectName,
  RunSettings,
} from '#shared/projects/api.ts'
import type { ActivitySnapshot } from '#shared/projects/project-activity.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { clientSignal } from '../../core/http/client-signal.ts'
import { findProject } from '../../core/http/find-project.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { alwaysRefusedAs } from '../../core/http/refused-as.ts'
import { route } from '../../core/http/route.ts'
import { setGenerationModels, type GenerationModelServices } from '../requests/generation-models.ts'
import { leaveProject, type LeavingServices } from '../requests/leaving-project.ts'
import { startProject, suggestedType, type NewProjectServices } from '../requests/new-project.ts'
import { changeRunSettings, type RunSettingsServices } from '../requests/run-settings-change.ts'
import { logExampleFailure } from './catalog-routes.ts'
import { withProject } from './with-project.ts'

export interface ProjectRouteServices
  extends NewProjectServices, LeavingServices, RunSettingsServices, GenerationModelServices {
  agents: LeavingServices['agents'] & RunSettingsServices['agents']
  /** The returned function tells whether the agent has changed the project's files since. */
  watchAgent: (projectId: string) => () => Promise<boolean>
  events: Pick<RuntimeEventBus, 'publish'>
  /** What happens in all projects at this moment. */
  activity: { snapshot: () => ActivitySnapshot }
}

const Removal = Type.Object({ keep: Type.Optional(Type.Unknown()) })

export function projectRoutes(server: HttpServer, services: ProjectRouteServices) {
  const { projects, events, activity } = services
  const renamed = (project: ProjectRecord) => {
    events.publish(project.id, 'project.renamed', { project: { ...project } })
    return project
  }
  const updated = (project: ProjectRecord) => {
    events.publish(project.id, 'project.updated', { project: structuredClone(project) })
    return project
  }

  route(server, 'POST /projects', { body: NewProject }, async ({ body, log }, reply) => {
    const { project, isNew } = await startProject(services, body, clientSignal(reply)).catch(
      logExampleFailure(log),
    )
    if (isNew) reply.code(201)
    return project
  })
  route(server, 'GET /projects', () => projects.list().filter(({ type }) => type !== 'plugin'))
  route(server, 'GET /projects/activity', () => activity.snapshot())
  route(server, 'POST /projects/folder-type', { body: ProjectFolder }, async ({ body }) => ({
    type: await suggestedType(body.workspacePath, services.pluginTypes),
  }))

  route(server, 'GET /projects/:projectId', ({ params }) =>
    withProject(projects, params, ({ id }) => projects.refreshAvailability(id)),
  )
  route(server, 'PATCH /projects/:projectId', { body: ProjectName }, async ({ params, body }) => {
    const { id } = findProject(projects, params)
    return renamed(await projects.rename(id, body.name).catch(alwaysRefusedAs(400)))
  })
  route(server, 'DELETE /projects/:projectId', { query: Removal }, async ({ params, query }) => {
    const keepFiles = query.keep === '1'
    const result = await withProject(projects, params, (project) =>
      leaveProject(services, project, { keepFiles }),
    )
    events.publish(params.projectId, 'project.removed', {})
    return keepFiles ? result : undefined
  })
  route(server, 'POST /projects/:projectId/duplicate', { status: 201 }, ({ params }) =>
    projects.duplicate(findProject(projects, params).id).catch(alwaysRefusedAs(400)),
  )

  route(server, 'PUT /projects/:projectId/settings/run', { body: RunSettings }, async ({ params, body }) => {
    const { id } = findProject(projects, params)
    return updated(await changeRunSettings(services, id, body).catch(alwaysRefusedAs(400)))
  })
  route(
    server,
    'PUT /projects/:projectId/settings/generation-models',
    { body: GenerationModels },
    ({ params, body }) =>
      withProject(projects, params, async (project) =>
        updated(await setGenerationModels(services, project, body)),
      ),
  )
  route(server, 'PUT /projects/:projectId/appearance', { body: AppearanceUpdate }, ({ params, body }) =>
    withProject(projects, params, async ({ id }) => renamed(await projects.setAppearance(id, body))),
  )
}
