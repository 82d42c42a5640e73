/*
 * Connects the HTTP server with the service for outside agents: one pair of routes reads and
 * changes the settings, and one path takes the calls of MCP clients. The handlers only translate
 * between HTTP and the service, which checks token and session itself and chooses the status. The
 * port is known only once the server listens, so the endpoint is published from the `onListen`
 * hook.
 */
import { ExternalAgentsChange } from '#shared/mcp/api.ts'
import {
  EXTERNAL_MCP_PATH,
  EXTERNAL_MCP_ROOTS_HEADER,
  type LauncherCommand,
} from '#shared/mcp/external-mcp.ts'
import { clientSignal } from '../../core/http/client-signal.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { route } from '../../core/http/route.ts'
import type { ExternalMcpService } from './external-mcp-service.ts'

const MAX_BODY_BYTES = 8 * 1024 * 1024

export interface ExternalMcpRouteOptions {
  external: ExternalMcpService
  /** Absent without the desktop shell, which installs it. */
  launcher: LauncherCommand | undefined
  skillDirectory: string | undefined
  warn: (message: string, error: unknown) => void
}

export function externalMcpRoutes(server: HttpServer, options: ExternalMcpRouteOptions) {
  const { external, launcher, skillDirectory, warn } = options
  // Built anew for each answer, so the reply to a PUT shows the switch after the change. A missing
  // launcher or skill directory leaves its key out.
  const settings = () => ({
    enabled: external.enabled,
    ...(launcher && { launcher }),
    ...(skillDirectory && { skillDirectory }),
    recent: external.recentClients(),
  })
  route(server, 'GET /settings/external-agents', settings)
  route(server, 'PUT /settings/external-agents', { body: ExternalAgentsChange }, async ({ body }) => {
    await external.setEnabled(body.enabled)
    return settings()
  })

  // An endpoint for MCP clients, with a token of its own; it is no part of the interface's API.
  server.post(EXTERNAL_MCP_PATH, { bodyLimit: MAX_BODY_BYTES }, async ({ headers, body }, reply) => {
    const answer = await external.handle({
      authorization: headers.authorization,
      sessionId: firstValue(headers['mcp-session-id']),
      roots: firstValue(headers[EXTERNAL_MCP_ROOTS_HEADER]),
      body,
      signal: clientSignal(reply),
    })
    return reply
      .code(answer.status)
      .headers(answer.headers ?? {})
      .send(answer.body)
  })
  server.delete(EXTERNAL_MCP_PATH, async ({ headers }, reply) => {
    const status = await external.end(headers.authorization, firstValue(headers['mcp-session-id']))
    return reply.code(status).send()
  })
  // Nothing is pushed to outside agents, so there is no event stream to open.
  server.get(EXTERNAL_MCP_PATH, (_request, reply) => reply.code(405).header('allow', 'POST, DELETE').send())

  server.addHook('onListen', async () => {
    const address = server.server.address()
    // Node gives null without a listening socket and a string for a pipe or Unix socket; neither
    // has a port for the URL.
    if (!address || typeof address === 'string') return
    // A failure is only reported and the server still starts; the service has switched itself off
    // by then.
    await external
      .listening(`http://127.0.0.1:${address.port}${EXTERNAL_MCP_PATH}`)
      .catch((error: unknown) => warn('Could not publish the endpoint for outside agents', error))
  })
}

function firstValue(header: string | string[] | undefined) {
  return Array.isArray(header) ? header[0] : header
}
