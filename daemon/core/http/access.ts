import { timingSafeEqual } from 'node:crypto'
import type { IncomingHttpHeaders } from 'node:http'
import { isLoopbackHostname } from '#shared/core/local-debug.ts'
import { EXTERNAL_MCP_PATH } from '#shared/mcp/external-mcp.ts'
import type { HttpServer } from './http-server.ts'

interface AccessOptions {
  /** Without a token, only local programs are admitted, and no foreign web page. */
  accessToken?: string
  allowedOrigins: ReadonlySet<string>
}

/** Endpoints that check a token of their own; compared with the whole request target. */
const SELF_CHECKED = new Set(['/agent-runtime-bridge/mcp', EXTERNAL_MCP_PATH])

const CROSS_ORIGIN_HEADERS = {
  'access-control-allow-headers':
    'authorization, content-type, last-event-id, x-workspace-version, x-publish-access-token, x-plugin-panel',
  'access-control-expose-headers': 'x-workspace-version, x-left-out',
  'access-control-allow-methods': 'GET, POST, PUT, PATCH, DELETE, OPTIONS',
  vary: 'Origin',
}

/** Checks the bearer token of every request, before its body is read. */
export function checkAccess(server: HttpServer, { accessToken, allowedOrigins }: AccessOptions) {
  server.addHook('onRequest', async (request, reply) => {
    const { origin, authorization, host } = request.headers
    const isAllowedOrigin = origin !== undefined && allowedOrigins.has(origin)
    if (isAllowedOrigin) reply.headers({ ...CROSS_ORIGIN_HEADERS, 'access-control-allow-origin': origin })
    if (request.method === 'OPTIONS') return reply.code(204).send()
    if (accessToken === undefined) {
      // DNS rebinding: a web page can point its own host name at this computer, but `Host` still carries that name.
      const isForeign = !isAllowedOrigin && isSentByAnotherSite(request.headers)
      if (!isThisComputer(request.ip) || !isLocalHost(host) || isForeign) {
        return reply.code(403).send({ error: 'Only this computer can use the service.' })
      }
      return
    }
    if (SELF_CHECKED.has(request.raw.url ?? '')) return
    if (!matchesBearerToken(authorization, accessToken))
      return reply.code(401).send({ error: 'Unauthorized' })
  })
}

export function matchesBearerToken(header: string | undefined, token: string): boolean {
  const given = /^bearer (.+)$/i.exec(header ?? '')?.[1]
  if (given === undefined) return false
  const [left, right] = [Buffer.from(given), Buffer.from(token)]
  return left.length === right.length && timingSafeEqual(left, right)
}

/** Whether a `Host` header names this computer. Guards against DNS rebinding. */
export function isLocalHost(host: string | undefined) {
  const address = URL.parse(`http://${host}`)
  return address !== null && isLoopbackHostname(address.hostname)
}

/**
 * Whether a page of another origin sent the request; a game on another local port counts as one. Browsers say so in
 * `Sec-Fetch-Site`; older ones at least send `Origin` with every request that isn't a plain read.
 */
export function isSentByAnotherSite(
  { origin, 'sec-fetch-site': relation }: IncomingHttpHeaders,
  ownOrigin?: string,
) {
  if (relation === 'same-site' || relation === 'cross-site') return true
  if (origin === undefined) return false
  return ownOrigin === undefined ? !isLocalOrigin(origin) : origin !== ownOrigin
}

function isThisComputer(address: string) {
  return address === '::1' || /^(?:::ffff:)?127\./.test(address)
}

function isLocalOrigin(origin: string) {
  const address = URL.parse(origin)
  return address !== null && isLoopbackHostname(address.hostname)
}
