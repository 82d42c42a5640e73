import type { RuntimeEventBus } from '#shared/core/events.ts'
import { draftSetupId } from '#shared/plugins/builder/plugin-setup.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import type { ToolDefinition } from '../../tools/tool-definition.ts'
import type { PluginMcpHost } from '../mcp/plugin-mcp-host.ts'
import type { PageDrafts } from '../pages/page-lookup.ts'
import type { PluginWrites } from '../pages/writes/plugin-writes.ts'
import type { PluginServices } from '../runtime/plugin-services.ts'
import { DraftCaptures } from './draft-captures.ts'
import { DraftRuns } from './draft-runs.ts'
import { PluginDrafts } from './plugin-drafts.ts'
import { pluginManageTool } from './plugin-manage-tool.ts'
import { PluginSetupManager, type BuilderProjects } from './plugin-setup.ts'
import { builderRoutes } from './routes.ts'
import { draftRunRoutes } from './run-routes.ts'

interface Needs {
  dataDirectory: string
  /** The built-in agent's folder. */
  agentDirectory: string
  events: RuntimeEventBus
  plugins: PluginServices
  writes: PluginWrites
  mcp: Pick<PluginMcpHost, 'probe'>
  projects: BuilderProjects
}

export type PluginBuilderServices = ReturnType<typeof createPluginBuilderServices>

/** The Plugin Builder: workspaces in which an agent makes a plugin, and the drafts that it writes there. */
export function createPluginBuilderServices(needs: Needs) {
  const { dataDirectory, agentDirectory, events, plugins, writes, mcp, projects } = needs
  const workspaces = new PluginSetupManager({ dataDirectory, plugins, projects })
  const changed = (projectId: string) => void events.publish(projectId, 'project.plugins.changed', {})
  const runs = new DraftRuns({ plugins, workspaces, changed })
  const drafts = new PluginDrafts({ agentDirectory, plugins, projects, workspaces, runs, changed, mcp })
  const captures = new DraftCaptures({
    workspaces,
    runs,
    publish: (projectId, request) => void events.publish(projectId, 'plugin.draft.capture', request),
  })
  const services = { plugins, workspaces, drafts, runs, captures }

  return {
    forPages: {
      draft: (id) => runs.draftRuntimeOf(id),
      ofProject: (projectId, options) => runs.draftRuntime(projectId, options),
    } satisfies PageDrafts,

    /** Whether a plugin id is that of a workspace's draft, valid or not. */
    async isDraft(plugin: string) {
      const workspace = draftSetupId(plugin)
      const state = workspace === undefined ? undefined : workspaces.load(workspace)
      return (await state?.catch(() => undefined)) !== undefined
    },

    /** For every agent that works on a workspace. */
    async agentTools({ id, type }: ProjectRecord): Promise<ToolDefinition[]> {
      const workspace = type === 'plugin' ? await workspaces.ofProject(id) : undefined
      return workspace ? [pluginManageTool(services, workspace.id)] : []
    },

    routes(server: HttpServer) {
      builderRoutes(server, { ...services, projects })
      draftRunRoutes(server, { workspaces, runs, writes, projects })
    },
  }
}
