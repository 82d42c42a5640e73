import type { RuntimeEventBus } from '#shared/core/events.ts'
import { PageToolAnswer } from '#shared/plugins/pages/api.ts'
import { RequestError } from '../../core/http/error-reply.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { route } from '../../core/http/route.ts'
import type { ProjectManager } from '../../projects/project-manager/index.ts'
import type { PluginServices } from '../runtime/plugin-services.ts'
import { PageLookup } from './page-lookup.ts'
import { PageToolError, PluginPageTools } from './page-tools.ts'

interface Needs {
  events: RuntimeEventBus
  projects: ProjectManager
  plugins: PluginServices
  /** How many windows show a project. */
  windows: (projectId: string) => number
}

export type PluginPageServices = ReturnType<typeof createPluginPageServices>

/** Plugins' pages, and what they may ask of the service through their window. */
export function createPluginPageServices(needs: Needs) {
  const { events, projects, plugins, windows } = needs
  const pages = new PageLookup({ plugins, projects })
  const pageTools = new PluginPageTools({ events, windows })

  plugins.pageTools = async ({ id: plugin, version }, tool, { folder, input, signal, onProgress }) => {
    const project = await plugins.projectAt(folder)
    if (!project)
      throw new PageToolError(
        `${plugin}'s ${tool.name} runs in its panel, and this folder isn't a project in Brivalto`,
        409,
      )
    const timeoutMs = tool.timeoutSeconds && tool.timeoutSeconds * 1000
    const call = {
      plugin,
      version,
      panel: tool.panel!,
      tool: tool.name,
      input,
      signal,
      timeoutMs,
      onProgress,
    }
    return pageTools.call({ projectId: project.id, ...call })
  }

  return {
    pages,
    pageTools,

    routes(server: HttpServer) {
      route(
        server,
        'POST /projects/:projectId/plugin-page-tools/:request',
        { body: PageToolAnswer, bodyLimit: 4 * 1024 * 1024 },
        ({ params, body }) => {
          if (!pageTools.answer(params.projectId, params.request, body))
            throw new RequestError(404, 'Nothing waits for this answer')
        },
      )
    },
  }
}
