import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { RequestError } from '../../../core/http/error-reply.ts'
import { findProject } from '../../../core/http/find-project.ts'
import type { HttpServer } from '../../../core/http/http-server.ts'
import { refusedAs } from '../../../core/http/refused-as.ts'
import { route } from '../../../core/http/route.ts'
import { CheckpointConflictError } from '../../../history/checkpoint-store/undo.ts'
import type { PluginServices } from '../../runtime/plugin-services.ts'
import { pluginIdOf } from '../../runtime/routes/store-routes.ts'
import type { PluginWrites } from './plugin-writes.ts'

interface Services {
  plugins: PluginServices
  projects: { get(id: string): ProjectRecord | undefined }
  writes: PluginWrites
}

/** A project's plugin changes, and the two that the person makes directly: copying a plugin and deleting the copy. */
export function pluginChangeRoutes(server: HttpServer, { plugins, projects, writes }: Services) {
  route(server, 'GET /projects/:projectId/plugin-changes', ({ params }) =>
    writes.history(findProject(projects, params)),
  )
  route(server, 'POST /projects/:projectId/plugin-changes/:changeId/undo', ({ params }) =>
    writes.undo(findProject(projects, params), params.changeId).catch(conflictAsReply),
  )
  route(server, 'POST /projects/:projectId/plugins/:publisher/:name/fork', async ({ params }) => {
    const project = findProject(projects, params)
    const plugin = pluginIdOf(params)
    const action = { plugin, action: 'fork', title: 'Copy the plugin into the project' }
    const fork = () => forkWithConsent(plugins, project.workspacePath, plugin)
    return (await writes.run(project, action, fork).catch(refusedAs(409))).result
  })
  route(server, 'DELETE /projects/:projectId/plugins/:publisher/:name/fork', async ({ params }) => {
    const project = findProject(projects, params)
    const plugin = pluginIdOf(params)
    const action = { plugin, action: 'fork:delete', title: "Delete the project's copy of the plugin" }
    await writes
      .run(project, action, () => plugins.copies.deleteCopy(project.workspacePath, plugin))
      .catch(refusedAs(409))
  })
}

/**
 * Copies in a project from elsewhere wait for consent, and the person's own fork gives it. It is given after the copy is
 * made: a refused fork must not allow a copy that came with the project.
 */
async function forkWithConsent(plugins: PluginServices, folder: string, id: string) {
  const copy = await plugins.copies.forkPlugin(folder, id)
  const grants = await plugins.copies.grants(folder)
  if (grants) {
    await grants.allow(await plugins.requireInstalled(id))
    await plugins.changed(folder)
  }
  return copy
}

function conflictAsReply(error: unknown): never {
  if (!(error instanceof CheckpointConflictError)) throw error
  throw new RequestError(409, 'Files this change wrote were changed again', { conflicts: error.conflicts })
}
