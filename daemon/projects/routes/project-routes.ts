import Type from 'typebox'
import type { RuntimeEventBus } from '#shared/core/events.ts'
import { ModelRef } from '#shared/models/model-ref.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { clientSignal } from '../../core/http/client-signal.ts'
import { findProject } from '../../core/http/find-project.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { alwaysRefusedAs } from '../../core/http/refused-as.ts'
import { setGenerationModels, type GenerationModelServices } from '../requests/generation-models.ts'
import { leaveProject, type LeavingServices } from '../requests/leaving-project.ts'
import { startProject, suggestedType, type NewProjectServices } from '../requests/new-project.ts'
import { changeRunSettings, type RunSettingsServices } from '../requests/run-settings-change.ts'
import {
  createProjectSchema,
  projectAppearanceSchema,
  projectParams as params,
  renameProjectSchema,
  runSettingsSchema,
} from './schemas.ts'

export interface ProjectRouteServices
  extends NewProjectServices, LeavingServices, RunSettingsServices, GenerationModelServices {
  agents: LeavingServices['agents'] & RunSettingsServices['agents']
  events: Pick<RuntimeEventBus, 'publish'>
  /** What happens in all projects at this moment. */
  activity: { snapshot: () => unknown }
}

const FolderType = Type.Object(
  { workspacePath: Type.String({ minLength: 1 }) },
  { additionalProperties: false },
)
const GenerationModels = Type.Record(Type.String(), Type.Union([ModelRef, Type.Literal('off')]))
const Removal = Type.Object({ keep: Type.Optional(Type.Unknown()) })

export function projectRoutes(server: HttpServer, services: ProjectRouteServices) {
  const { projects, events, activity } = services
  const one = '/projects/:projectId'
  const renamed = (project: ProjectRecord) => {
    events.publish(project.id, 'project.renamed', { project: { ...project } })
    return project
  }

  server.post('/projects', { schema: { body: createProjectSchema } }, async ({ body }, reply) => {
    const { project, isNew } = await startProject(services, body, clientSignal(reply))
    return reply.code(isNew ? 201 : 200).send(project)
  })
  server.get('/projects', async () => projects.list().filter(({ type }) => type !== 'plugin'))
  server.get('/projects/activity', async () => activity.snapshot())
  server.post('/projects/folder-type', { schema: { body: FolderType } }, async ({ body }) => {
    const type = await suggestedType(body.workspacePath, services.pluginTypes)
    return type === undefined ? {} : { type }
  })

  server.get(one, { schema: { params } }, async (request) =>
    projects.refreshAvailability(findProject(projects, request.params).id),
  )
  server.patch(one, { schema: { params, body: renameProjectSchema } }, async (request) => {
    const { id } = findProject(projects, request.params)
    return renamed(await projects.rename(id, request.body.name).catch(alwaysRefusedAs(400)))
  })
  server.delete(one, { schema: { params, querystring: Removal } }, async (request, reply) => {
    const project = findProject(projects, request.params)
    const keepFiles = request.query.keep === '1'
    const result = await leaveProject(services, project, { keepFiles })
    return keepFiles ? result : reply.code(204).send()
  })
  server.post(`${one}/duplicate`, { schema: { params } }, async (request, reply) => {
    const { id } = findProject(projects, request.params)
    return reply.code(201).send(await projects.duplicate(id).catch(alwaysRefusedAs(400)))
  })

  server.put(`${one}/settings/run`, { schema: { params, body: runSettingsSchema } }, async (request) => {
    const { id } = findProject(projects, request.params)
    const project = await changeRunSettings(services, id, request.body).catch(alwaysRefusedAs(400))
    events.publish(id, 'project.updated', { project: structuredClone(project) })
    return project
  })
  server.put(
    `${one}/settings/generation-models`,
    { schema: { params, body: GenerationModels } },
    async (request) => setGenerationModels(services, findProject(projects, request.params), request.body),
  )
  server.put(`${one}/appearance`, { schema: { params, body: projectAppearanceSchema } }, async (request) => {
    const { id } = findProject(projects, request.params)
    return renamed(await projects.setAppearance(id, request.body))
  })
}
