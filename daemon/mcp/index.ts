import type { HttpServer } from '../core/http/http-server.ts'
import type { createPluginMcpServices } from '../plugins/mcp/index.ts'
import { connectionRoutes } from './connections/connection-routes.ts'
import { ConnectionService } from './connections/connection-service.ts'

interface Needs {
  dataDirectory: string
  agentDirectory: string
  pluginMcp: Pick<ReturnType<typeof createPluginMcpServices>, 'configuration' | 'host'>
  invalidateSessions: () => void
}

export type McpServices = ReturnType<typeof createMcpServices>

/** The person's own MCP servers. */
export function createMcpServices({ dataDirectory, agentDirectory, pluginMcp, invalidateSessions }: Needs) {
  const connections = new ConnectionService({ dataDirectory, agentDirectory, ...pluginMcp })
  return {
    connections,

    routes(server: HttpServer) {
      connectionRoutes(server, { connections, invalidateSessions })
    },
  }
}
