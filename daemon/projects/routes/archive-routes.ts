import { Readable } from 'node:stream'
import Type from 'typebox'
import { withCode } from '#shared/core/known-errors.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { clientSignal } from '../../core/http/client-signal.ts'
import { RequestError } from '../../core/http/error-reply.ts'
import { findProject } from '../../core/http/find-project.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { alwaysRefusedAs, refusedAs } from '../../core/http/refused-as.ts'
import { route } from '../../core/http/route.ts'
import { exportProjectArchive } from '../project-archive/export.ts'
import { importProjectArchive } from '../project-archive/import.ts'
import type { ProjectManager } from '../project-manager/index.ts'
import { recognizedType, type PluginProjectTypes } from '../project-types/index.ts'
import type { ProjectRouteServices } from './project-routes.ts'
import { withProject } from './with-project.ts'

interface Services {
  projects: ProjectManager
  agents: { isProjectBusy(projectId: string): boolean }
  watchAgent: ProjectRouteServices['watchAgent']
  pluginTypes: PluginProjectTypes
}

const ImportQuery = Type.Object(
  { name: Type.Optional(Type.String({ maxLength: 255 })) },
  { additionalProperties: false },
)

/** Export and import of a project as one archive. */
export function archiveRoutes(server: HttpServer, { projects, agents, watchAgent, pluginTypes }: Services) {
  route(
    server,
    'POST /projects/import',
    { query: ImportQuery, takesFile: true, status: 201 },
    async (request) => {
      const { query, log } = request
      const body: unknown = request.body
      if (!(body instanceof Uint8Array || body instanceof Readable))
        throw new RequestError(400, 'Choose a project archive to import.')

      const recognize = async (folder: string) => {
        const type = await recognizedType(pluginTypes, folder)
        if (type === undefined) return
        await pluginTypes
          .adopt({ folder, type })
          .catch((err: unknown) => log.warn({ err }, "Could not take on the imported folder's type"))
      }
      const project = await importProjectArchive(projects, body, { ...query, recognize })
      await refreshPluginType(project).catch((err: unknown) =>
        log.warn({ err, projectId: project.id }, "Could not update the project's plugin type"),
      )
      return project
    },
  )

  route(server, 'POST /projects/:projectId/export', async ({ params }, reply) => {
    const project = findProject(projects, params)
    if (agents.isProjectBusy(project.id))
      throw withCode(
        'agent_busy_exporting',
        new RequestError(409, 'Wait for the agent to finish before exporting'),
      )
    const hasAgentChanged = watchAgent(project.id)
    await projects.readySettings(project.id).catch(alwaysRefusedAs(409))
    await projects.keepMessageFiles(project.id)
    const { archive, leftOut } = await withProject(projects, params, () =>
      exportProjectArchive(project, { signal: clientSignal(reply) }),
    ).catch(refusedAs(409))
    if (await hasAgentChanged()) {
      archive.destroy()
      throw withCode(
        'agent_changed_files',
        new RequestError(
          409,
          'The agent changed the project meanwhile. Try again when the agent has finished.',
        ),
      )
    }
    if (leftOut) reply.header('x-left-out', encodeURIComponent(leftOut))
    return reply
      .type('application/zip')
      .header('content-disposition', projectZipDisposition(project.name))
      .send(archive)
  })

  /** What the plugin, carried or installed, says of the type now. */
  async function refreshPluginType({ id, pluginType, workspacePath }: ProjectRecord) {
    const current = pluginType && (await pluginTypes.kindAt(workspacePath))?.pluginType
    if (current) await projects.setPluginType(id, current)
  }
}

/** Offers a download under the project's name. */
export function projectZipDisposition(name: string): string {
  return `attachment; filename="${encodeURIComponent(name.toWellFormed())}.zip"`
}
