import { timingSafeEqual } from 'node:crypto'
import type { IncomingHttpHeaders } from 'node:http'
import { isLoopbackHostname } from '#shared/core/local-debug.ts'
import type { HttpServer } from './http-server.ts'

interface AccessOptions {
  /** Without a token only programs of this computer that aren't web pages of others get in. */
  accessToken?: string
  allowedOrigins: ReadonlySet<string>
}

/** Endpoints that check a token of their own; compared with the whole request target. */
const SELF_CHECKED = new Set(['/agent-runtime-bridge/mcp', '/external-mcp'])

const CROSS_ORIGIN_HEADERS = {
  'access-control-allow-headers':
    'authorization, content-type, last-event-id, x-workspace-version, x-publish-access-token, x-plugin-panel',
  'access-control-expose-headers': 'x-workspace-version',
  'access-control-allow-methods': 'GET, POST, PUT, PATCH, DELETE, OPTIONS',
  vary: 'Origin',
}

/** Lets only the holder of the token in, before any body is read. */
export function checkAccess(server: HttpServer, { accessToken, allowedOrigins }: AccessOptions) {
  server.addHook('onRequest', async (request, reply) => {
    const { origin, authorization, host } = request.headers
    const isAllowedOrigin = origin !== undefined && allowedOrigins.has(origin)
    if (isAllowedOrigin) reply.headers({ ...CROSS_ORIGIN_HEADERS, 'access-control-allow-origin': origin })
    if (request.method === 'OPTIONS') return reply.code(204).send()
    if (accessToken === undefined) {
      // A web page can point a name of its own at this computer; its requests then still carry that name.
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

/** Whether a request names this computer: a web page can point a name of its own at it, which then stands here. */
export function isLocalHost(host: string | undefined) {
  const address = URL.parse(`http://${host}`)
  return address !== null && isLoopbackHostname(address.hostname)
}

/**
 * Whether the page of another server sent a request. Another port of this computer is another server: a game's page may
 * hold anything. Browsers tell by themselves; those that don't still name the origin of what isn't only read.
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
