/*
 * Builds the service for MCP connections and the service for outside agents from one set of needs,
 * and returns both with a function that registers their HTTP routes. Construction and registration
 * are separate steps, so the services exist before any server is passed in.
 */
import type { HttpServer } from '../core/http/http-server.ts'
import type { createPluginMcpServices } from '../plugins/mcp/index.ts'
import { connectionRoutes } from './connections/connection-routes.ts'
import { ConnectionService } from './connections/connection-service.ts'
import { externalMcpRoutes, type ExternalMcpRouteOptions } from './outside-agents/external-mcp-routes.ts'
import { ExternalMcpService, type ExternalMcpOptions } from './outside-agents/external-mcp-service.ts'

interface Needs extends Omit<ExternalMcpRouteOptions, 'external'> {
  dataDirectory: string
  agentDirectory: string
  pluginMcp: Pick<ReturnType<typeof createPluginMcpServices>, 'configuration' | 'host'>
  outsideAgents: Omit<ExternalMcpOptions, 'dataDirectory' | 'warn'>
  invalidateSessions: () => void
}

export type McpServices = ReturnType<typeof createMcpServices>

/** The MCP servers that the person adds for our agents, and our own for agents outside the application. */
export function createMcpServices(needs: Needs) {
  const { dataDirectory, agentDirectory, pluginMcp, outsideAgents, invalidateSessions, warn } = needs
  // Spreading `pluginMcp` hands over its `configuration` and `host` as options of their own.
  const connections = new ConnectionService({ dataDirectory, agentDirectory, ...pluginMcp })
  const external = new ExternalMcpService({ dataDirectory, warn, ...outsideAgents })
  return {
    connections,
    external,

    routes(server: HttpServer) {
      connectionRoutes(server, { connections, invalidateSessions })
      // `needs` carries the launcher, the skill directory and `warn`; `external` is added because
      // `Needs` leaves it out, as it is made here.
      externalMcpRoutes(server, { ...needs, external })
    },
  }
}
