import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { LocaleQuery } from '#shared/core/api.ts'
import { interfaceLocale } from '#shared/core/interface-locale.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { SessionFactoryServices } from '../../agent/session-factory.ts'
import type { ToolHooks } from '../../agent/tool-hooks.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { alwaysRefusedAs } from '../../core/http/refused-as.ts'
import { route } from '../../core/http/route.ts'
import { mcpServers, testMcpServer } from '../runtime/contributions/mcp-servers.ts'
import type { PluginServices } from '../runtime/plugin-services.ts'
import { pluginIdOf } from '../runtime/routes/store-routes.ts'
import type { McpConfig } from './adapter-config.ts'
import { PluginConfigurationStore } from './plugin-configuration.ts'
import { PluginMcpHost } from './plugin-mcp-host.ts'

const PLUGINS_CHANGED =
  "The project's plugins changed during this turn, so their MCP tools are unavailable until the next message."

interface Needs {
  dataDirectory: string
  agentDirectory: string
  environment: NodeJS.ProcessEnv
  plugins: PluginServices
  /** The person's own servers, by name. Built later, so never called during construction. */
  connections: (project: ProjectRecord) => McpConfig['mcpServers']
}

/** MCP servers for the agents' sessions and for the tests in a plugin's settings. */
export function createPluginMcpServices(needs: Needs) {
  const { dataDirectory, agentDirectory, environment, plugins, connections } = needs
  const host = new PluginMcpHost({ environment, cacheDirectory: join(dataDirectory, 'cache/mcp-adapter') })

  async function projectMcp(project: ProjectRecord): Promise<McpConfig> {
    const fromPlugins = await mcpServers(plugins, project.workspacePath).catch(() => ({}))
    return { mcpServers: { ...connections(project), ...fromPlugins } }
  }

  /** The servers that a new session gets, and the guard that stops their calls once one has changed or gone. */
  async function sessionServers(project: ProjectRecord) {
    const config = await projectMcp(project)
    const started = Object.entries(config.mcpServers)
    if (started.length === 0) return undefined
    const guard = async () => {
      const { mcpServers: current } = await projectMcp(project)
      const isSame = started.every(([name, server]) => isDeepStrictEqual(server, current[name]))
      return isSame ? undefined : PLUGINS_CHANGED
    }
    return { config, guard }
  }

  const forBuiltInAgent: SessionFactoryServices['mcp'] = async (project, gates) => {
    const servers = await sessionServers(project)
    if (!servers) return undefined
    const factory = await host.extension(servers.config, { ...gates, guard: servers.guard })
    return { factory, manage: (session) => host.manage(session) }
  }

  return {
    host,
    configuration: new PluginConfigurationStore(dataDirectory),
    forBuiltInAgent,

    async forOutsideAgents(this: void, project: ProjectRecord) {
      const servers = await sessionServers(project)
      if (!servers) return undefined
      return (toolHooks: ToolHooks) =>
        host.tool(servers.config, agentDirectory, { guard: servers.guard, toolHooks })
    },

    routes(server: HttpServer) {
      route(
        server,
        'POST /plugin-store/:publisher/:name/mcp-servers/:server/test',
        { query: LocaleQuery },
        ({ params, query }) => {
          const target = {
            id: pluginIdOf(params),
            serverId: params.server,
            locale: interfaceLocale(query.locale),
          }
          return testMcpServer(plugins, target, (name, definition, redact) =>
            host.probe({
              key: `plugin-test:${name}`,
              name,
              definition,
              agentDir: agentDirectory,
              action: 'test',
              redact,
            }),
          ).catch(alwaysRefusedAs(409))
        },
      )
    },
  }
}
