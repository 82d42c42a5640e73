/*
 * Registers the plugin routes of a single project: its plugin sheet, the switch for one plugin,
 * the preview and browser shortcuts of its active plugins, and the permission to open the browser.
 * Each request looks up the project by the id in its URL and uses its workspace path to ask the
 * plugin services. Changing a plugin is refused while the project's agent is busy, and is followed
 * by a sync of the project's type.
 */
import { LocaleQuery } from '#shared/core/api.ts'
import { interfaceLocale } from '#shared/core/interface-locale.ts'
import { withCode } from '#shared/core/known-errors.ts'
import { asRecord } from '#shared/core/record.ts'
import { PluginSwitchBody } from '#shared/plugins/api.ts'
import { isPluginId } from '#shared/plugins/plugin-id.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { RequestError } from '../../../core/http/error-reply.ts'
import { findProject } from '../../../core/http/find-project.ts'
import type { HttpServer } from '../../../core/http/http-server.ts'
import { alwaysRefusedAs } from '../../../core/http/refused-as.ts'
import { route } from '../../../core/http/route.ts'
import { projectFolderKey } from '../../../projects/project-file.ts'
import { browserShortcuts, preview } from '../contributions/views.ts'
import type { PluginServices } from '../plugin-services.ts'
import { projectSheet } from './project-sheet.ts'
import { pluginIdOf } from './store-routes.ts'

interface Services {
  plugins: PluginServices
  projects: { get(id: string): ProjectRecord | undefined }
  isAgentBusy: (projectId: string) => boolean
  syncPluginType: (project: ProjectRecord) => Promise<void>
  /** A desktop shell serves the Browser panel. */
  hasBrowser: boolean
}

export function projectPluginRoutes(server: HttpServer, services: Services) {
  const { plugins, projects } = services
  // Looks the project up again on each call, so a changed workspace path takes effect with the
  // next request.
  const active = (params: { projectId: string }) =>
    plugins.active(findProject(projects, params).workspacePath)

  route(server, 'GET /projects/:projectId/plugins', { query: LocaleQuery }, async ({ params, query }) => ({
    plugins: await projectSheet(plugins, findProject(projects, params), interfaceLocale(query.locale)),
  }))
  route(
    server,
    'PUT /projects/:projectId/plugins/:publisher/:name',
    { body: PluginSwitchBody },
    async ({ params, body }) => {
      const project = findProject(projects, params)
      // Checked before anything is written, so a refused request leaves the project as it was. The
      // code lets a client tell this 409 from the others.
      if (services.isAgentBusy(project.id))
        throw withCode('agent_busy', new RequestError(409, 'Wait for the agent to finish first'))
      // The sync must wait for the switch, whose result it works from. The catch comes last and so
      // covers both steps: a 409 can also mean that the plugin was switched but the sync failed.
      // `initialType` follows the spread, so the body can't replace it.
      await plugins
        .setProjectPlugin({
          folder: project.workspacePath,
          id: pluginIdOf(params),
          ...body,
          initialType: 'general',
        })
        .then(() => services.syncPluginType(project))
        .catch(alwaysRefusedAs(409))
    },
  )
  route(
    server,
    'GET /projects/:projectId/plugin-preview',
    { query: LocaleQuery },
    async ({ params, query }) => preview(await active(params), interfaceLocale(query.locale)),
  )
  route(
    server,
    'GET /projects/:projectId/plugin-browser-shortcuts',
    { query: LocaleQuery },
    async ({ params, query }) => browserShortcuts(await active(params), interfaceLocale(query.locale)),
  )
  route(server, 'POST /projects/:projectId/plugin-browser-open', async ({ params, body }) => {
    const { workspacePath } = findProject(projects, params)
    if (!services.hasBrowser) throw new RequestError(409, 'The browser is only in the desktop app')
    // This route declares no body schema, so the plugin id is checked by hand here.
    const { plugin } = asRecord(body)
    if (typeof plugin !== 'string' || !isPluginId(plugin))
      throw new RequestError(400, 'Plugin id is required')
    // The permission is tied to the folder's key, not to the raw workspace path. A failure to get
    // that key is refused in the same way as a failed authorization.
    await projectFolderKey(workspacePath)
      .then((folder) => plugins.native.authorizeBrowserOpen(folder, plugin))
      .catch(alwaysRefusedAs(409))
  })
}
