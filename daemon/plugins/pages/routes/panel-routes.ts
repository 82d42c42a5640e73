/*
 * Registers four HTTP routes by which a window lists a project's plugin panels, asks to open one,
 * and sends back what the service asked of it. The list and open routes work on the project's
 * record, while the two answer routes pass the ids in the address straight on. The object that
 * asked then reports with a boolean whether it was waiting, and a false becomes a 404.
 */
import { LocaleQuery } from '#shared/core/api.ts'
import { interfaceLocale } from '#shared/core/interface-locale.ts'
import { PageToolAnswer, PanelCaptureAnswer, PluginPanelOpenBody } from '#shared/plugins/pages/api.ts'
import { isPluginId } from '#shared/plugins/plugin-id.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { RequestError } from '../../../core/http/error-reply.ts'
import { findProject } from '../../../core/http/find-project.ts'
import type { HttpServer } from '../../../core/http/http-server.ts'
import { alwaysRefusedAs } from '../../../core/http/refused-as.ts'
import { route } from '../../../core/http/route.ts'
import { projectFolderKey } from '../../../projects/project-file.ts'
import type { PanelScreenshots } from '../../../tools/agent-tools/panel-screenshots.ts'
import type { PluginServices } from '../../runtime/plugin-services.ts'
import type { PluginPageTools } from '../page-tools.ts'
import type { PanelList } from '../panel-list.ts'

/**
 * The limits below come to 4,194,304 for a page tool's answer and 12,582,912 for a panel capture.
 */
const MIB = 1024 * 1024

interface Services {
  plugins: PluginServices
  projects: { get(id: string): ProjectRecord | undefined }
  panelList: PanelList
  pageTools: PluginPageTools
  panelScreenshots: Pick<PanelScreenshots, 'answer'>
  syncFileWatch: (projectId: string) => void
}

/** A project's panels, and a window's answers to what the service asks of them. */
export function panelRoutes(server: HttpServer, services: Services) {
  const { plugins, projects, panelList, pageTools, panelScreenshots } = services

  route(server, 'GET /projects/:projectId/plugin-panels', { query: LocaleQuery }, ({ params, query }) => {
    const project = findProject(projects, params)
    // Listing has a side effect: each request also syncs the project's file watch before the list
    // is made.
    services.syncFileWatch(project.id)
    return panelList.list(project, interfaceLocale(query.locale))
  })
  route(
    server,
    'POST /projects/:projectId/plugin-panel-open',
    { body: PluginPanelOpenBody },
    async ({ params, body }) => {
      const { workspacePath } = findProject(projects, params)
      // Thrown outside the chain below, so a malformed id is answered with 400 and doesn't pass
      // through the chain's 409 handler.
      if (!isPluginId(body.plugin)) throw new RequestError(400, 'Plugin id is required')
      // A folder key that can't be made and a refused authorization end in the same catch.
      await projectFolderKey(workspacePath)
        .then((folder) => plugins.native.authorizePanelOpen(folder, body.plugin, body.panel))
        .catch(alwaysRefusedAs(409))
    },
  )
  route(
    server,
    'POST /projects/:projectId/plugin-page-tools/:request',
    { body: PageToolAnswer, bodyLimit: 4 * MIB },
    ({ params, body }) => assertAwaited(pageTools.answer(params.projectId, params.request, body)),
  )
  route(
    server,
    'POST /projects/:projectId/plugin-panel-captures/:request',
    { body: PanelCaptureAnswer, bodyLimit: 12 * MIB },
    ({ params, body }) => assertAwaited(panelScreenshots.answer(params.projectId, params.request, body)),
  )
}

/**
 * Both answer routes share this, so a window learns in the same way that its answer reached
 * nobody.
 */
function assertAwaited(wasAwaited: boolean) {
  if (!wasAwaited) throw new RequestError(404, 'Nothing waits for this answer')
}
