/*
 * Provides the MCP servers that tests connect to: one over HTTP inside the test process, and a
 * plugin whose manifest has `node` run two more as child processes. The HTTP server records a
 * request before routing it, so a test can check afterwards what a client sent. Its open and
 * private paths end in the same `answer`, which shares one `ping` spy across calls. The demo OAuth
 * provider holds the sign-in state, and replacing its methods changes what "/private" accepts
 * while the server is running.
 */
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { fileURLToPath } from 'node:url'
import { DemoInMemoryAuthProvider } from '@modelcontextprotocol/sdk/examples/server/demoInMemoryOAuthProvider.js'
import { InvalidTokenError } from '@modelcontextprotocol/sdk/server/auth/errors.js'
import { requireBearerAuth } from '@modelcontextprotocol/sdk/server/auth/middleware/bearerAuth.js'
import { mcpAuthRouter } from '@modelcontextprotocol/sdk/server/auth/router.js'
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js'
import express, { type Request, type Response } from 'express'
import { onTestFinished, vi } from 'vitest'
import type { TestPlugin } from './plugin-folders.ts'

/** The protocol's reference server, for `node` to run. */
export const EVERYTHING_SERVER = fileURLToPath(
  new URL('../../node_modules/@modelcontextprotocol/server-everything/dist/index.js', import.meta.url),
)

/**
 * An MCP server over HTTP with one tool: open at "/mcp", behind OAuth at "/private". "/moved" redirects to "/mcp".
 * `tokens` joins what a sign-in gives.
 */
export async function startHttpMcpServer(tokens?: { refresh_token: string }) {
  const app = express()
  const server = app.listen(0, '127.0.0.1')
  await once(server, 'listening')
  // `close` stops new connections but waits for open ones, so those are cut as well; a client's
  // open stream would otherwise keep the server alive.
  onTestFinished(() => server.close().closeAllConnections())
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const requests: Pick<Request, 'url' | 'headers'>[] = []
  const provider = new DemoInMemoryAuthProvider()
  // Bound before the method is replaced, because the replacement calls the original, which needs
  // its `this`.
  const exchange = provider.exchangeAuthorizationCode.bind(provider)
  provider.exchangeAuthorizationCode = async (...code) => ({
    ...(await exchange(...code)),
    ...tokens,
  })
  const ping = vi.fn(() => 'pong')

  // Comes ahead of the auth router and the routes, so sign-in steps, redirects and refused calls
  // are recorded too.
  app.use((request, _response, next) => {
    requests.push({ url: request.url, headers: request.headers })
    next()
  })
  app.use(mcpAuthRouter({ provider, issuerUrl: new URL(url) }))
  // A 307 keeps the method and body, so a POST to "/moved" arrives at "/mcp" as the same POST.
  app.all('/moved', (_request, response) => response.redirect(307, '/mcp'))
  const serve = (request: Request, response: Response) => answer(request, response, ping)
  app.post('/mcp', serve)
  app.post('/private', requireBearerAuth({ verifier: provider }), serve)
  // This server offers no stream to open with GET. The 405 tells a client so, and it goes on with
  // POST alone.
  app.get(['/mcp', '/private'], (_request, response) => void response.sendStatus(405))
  /** Makes "/private" refuse every token that it has given. */
  const revoke = () =>
    vi.spyOn(provider, 'verifyAccessToken').mockRejectedValue(new InvalidTokenError('Revoked'))
  /** Makes "/private" refuse its token once, and renew it for a `refresh_token`. */
  const expire = () => {
    // Needs a finished sign-in, as `token` is undefined while the map is empty. The brackets reach
    // a member that is private in the type. Renewal can hand back the same token because the
    // rejection below covers one check, after which the provider's own check accepts it again.
    const [token] = provider['tokens'].keys()
    vi.spyOn(provider, 'verifyAccessToken').mockRejectedValueOnce(new InvalidTokenError('Expired'))
    vi.spyOn(provider, 'exchangeRefreshToken').mockResolvedValueOnce({
      access_token: token!,
      token_type: 'bearer',
    })
  }
  return { url, requests, ping, revoke, expire }
}

async function answer(request: Request, response: Response, ping: () => string) {
  // Built anew for each request and without a session id, so no MCP state passes from one call to
  // the next.
  const server = new McpServer({ name: 'test', version: '1.0.0' })
  server.registerTool('ping', {}, () => ({ content: [{ type: 'text', text: ping() }] }))
  const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: undefined })
  await server.connect(transport)
  await transport.handleRequest(request, response)
}

/** A plugin with the reference server, a server that prints its secret and ends, and a gate against one word. */
export function mcpPlugin(): TestPlugin {
  // The single quotes keep `${config.key}` as plain text, for the service to fill in from the
  // plugin's configuration. `tools` names two of the reference server's tools; a call to another
  // one, such as `get-sum`, is expected to fail as not found.
  const common = { command: 'node', env: { KEY: '${config.key}' }, tools: ['echo', 'get-env'] }
  return {
    manifest: {
      capabilities: { secrets: true, processes: ['node'] },
      configuration: { key: { type: 'secret', title: 'Key' } },
      contributes: {
        hooks: ['tool.beforeCall'],
        mcpServers: [
          { id: 'everything', title: 'Everything', args: [EVERYTHING_SERVER], ...common },
          {
            id: 'leaky',
            title: 'Leaky',
            args: ['-e', 'console.error(process.env.KEY, process.env.KEY)'],
            ...common,
          },
        ],
      },
    },
    native: `export function activate(context) {
      context.registerHook('tool.beforeCall', ({ source, tool, args }) => {
        console.log('gate', source, tool)
        return args.message === 'forbidden' ? { decision: 'deny', reason: 'Not that word.' } : { decision: 'allow' }
      })
    }`,
  }
}
