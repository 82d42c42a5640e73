import { randomBytes } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { readFile, stat } from 'node:fs/promises'
import { request as httpRequest, type IncomingMessage, type ServerResponse } from 'node:http'
import type { Socket } from 'node:net'
import { join, normalize } from 'node:path'
import { pipeline } from 'node:stream'
import { errorMessage } from '#shared/core/error-message.ts'
import { isLoopbackHostname } from '#shared/core/local-debug.ts'
import type { ServiceRuntime } from '#shared/core/runtime-service.ts'
import { writeFileAtomic } from '../../../daemon/core/files/atomic-file.ts'
import { ifMissing } from '../../../daemon/core/files/if-missing.ts'
import { isSentByAnotherSite, matchesBearerToken } from '../../../daemon/core/http/access.ts'
import { contentType } from '../../../daemon/core/http/content-types.ts'
import { createPageServer, listen } from '../../../daemon/core/http/loopback.ts'
import { peerUser } from './peer-user.ts'

const FIRST_PORT = 43_120

interface WebHostOptions {
  /** The built interface. */
  folder: string
  port?: number
  /** The service as it is now: its address changes when it restarts. */
  runtime: () => ServiceRuntime
}

export interface WebHost {
  origin: string
  /** Opens the interface in a browser; the key in it lets that browser in. */
  url: string
  /** A single-use URL for the browser's command line. Every local user can read that, so only the own one is let in. */
  singleUseUrl(): string
  close(): void
}

/**
 * Serves the interface, and for a plain tab the service below "/api". Whoever reaches the service can run commands as
 * the person, so a tab sends a key as its bearer token. It gets the key in the fragment of the printed address. Each
 * start has a new one: after the end, open tabs send theirs to whoever takes the port.
 */
async function startWebHost({ folder, runtime, port = 0 }: WebHostOptions): Promise<WebHost> {
  const key = newKey()
  const singleUseKeys = new Set<string>()
  async function tradeKey({ socket, headers }: IncomingMessage, response: ServerResponse) {
    const given = headers.authorization?.slice('Bearer '.length) ?? ''
    const isLetIn =
      matchesBearerToken(headers.authorization, key) ||
      (singleUseKeys.has(given) && (await isOwnUser(socket)) && singleUseKeys.delete(given))
    return isLetIn ? response.writeHead(200, { 'cache-control': 'no-store' }).end(key) : refuse(response)
  }
  const server = createPageServer((request, response) => {
    const { host, authorization } = request.headers
    const url = URL.parse(request.url ?? '/', `http://${host}`)
    if (!url || !isLoopbackHostname(url.hostname)) return refuse(response)
    // An account sign-in in a plain tab ends with another site's redirect to the interface.
    const opensInterface = url.pathname === '/' && request.headers['sec-fetch-dest'] === 'document'
    if (!opensInterface && isSentByAnotherSite(request.headers, url.origin)) return refuse(response)

    if (url.pathname === '/browser-key') return void tradeKey(request, response)
    if (url.pathname.startsWith('/api/')) {
      const hasKey = matchesBearerToken(authorization, key)
      return hasKey ? forward(request, url, response, runtime) : refuse(response)
    }
    serveFile(folder, url.pathname, response).catch(() => response.writeHead(400).end())
  })
  const origin = await listen(server, port)
  const address = (secret: string) => `${origin}/#key=${secret}`
  return {
    origin,
    url: address(key),
    singleUseUrl() {
      const singleUseKey = newKey()
      singleUseKeys.add(singleUseKey)
      return address(singleUseKey)
    },
    close() {
      server.close()
      server.closeAllConnections()
    },
  }
}

export interface LastingWebHost extends WebHost {
  /** With the port of the first start, where `origin` has another while a different program uses that one. */
  lastingOrigin: string
}

/**
 * The host on the port that it had the first time, since drafts and preferences belong to the interface's origin.
 * While that port is taken it uses any other.
 */
export async function startLastingWebHost(
  options: Pick<WebHostOptions, 'folder' | 'runtime'>,
  stateFolder: string,
): Promise<LastingWebHost> {
  const portFile = join(stateFolder, 'interface-port')
  const kept = Number(await readFile(portFile, 'utf8').catch(ifMissing('')))
  const isKept = Number.isInteger(kept) && kept > 0 && kept < 65_536
  const host = await startWebHost({ ...options, port: isKept ? kept : FIRST_PORT }).catch(
    (error: NodeJS.ErrnoException) => {
      if (error.code !== 'EADDRINUSE' && error.code !== 'EACCES') throw error // Windows reserves ranges of ports
      return startWebHost(options)
    },
  )
  if (isKept) return { ...host, lastingOrigin: `http://127.0.0.1:${kept}` }
  await writeFileAtomic(portFile, new URL(host.origin).port)
  return { ...host, lastingOrigin: host.origin }
}

function refuse(response: ServerResponse) {
  response.writeHead(403, { 'content-type': 'application/json' })
  const error = 'Open the address that Brivalto printed when it started.'
  response.end(JSON.stringify({ error, code: 'address_outdated' }))
}

function newKey() {
  return randomBytes(24).toString('base64url')
}

async function isOwnUser(socket: Socket) {
  const user = await peerUser(socket)
  return user === undefined || user === 0 || user === process.getuid?.()
}

function forward(
  request: IncomingMessage,
  { pathname, search }: URL,
  response: ServerResponse,
  runtime: () => ServiceRuntime,
) {
  let service: ServiceRuntime
  try {
    service = runtime()
  } catch (error) {
    response.writeHead(503, { 'content-type': 'application/json' })
    return response.end(JSON.stringify({ error: errorMessage(error) }))
  }
  const { origin: _origin, cookie: _cookie, host: _host, ...headers } = request.headers
  const upstream = httpRequest(
    service.url + pathname.slice('/api'.length) + search,
    { method: request.method, headers: { ...headers, authorization: `Bearer ${service.token}` } },
    (answer) => {
      // A project's own file, opened as a page, would otherwise act as the interface.
      const headers = { ...answer.headers, 'content-security-policy': 'sandbox' }
      response.writeHead(answer.statusCode ?? 502, headers)
      pipeline(answer, response, () => {})
    },
  )
  upstream.on('error', () => {
    if (response.headersSent) response.destroy() // half a download must not look whole
    else response.writeHead(502).end()
  })
  response.once('close', () => {
    // After an early refusal the browser is still sending, and reads the answer only once it has finished.
    request.unpipe(upstream).resume()
    upstream.destroy()
  })
  request.pipe(upstream)
}

async function serveFile(folder: string, pathname: string, response: ServerResponse) {
  const path = join(folder, normalize(decodeURIComponent(pathname === '/' ? '/index.html' : pathname)))
  const status = path.startsWith(folder) ? await stat(path).catch(() => undefined) : undefined
  if (response.destroyed) return // the page was left meanwhile, and `pipeline` throws for a closed destination
  if (!status?.isFile()) return response.writeHead(404).end()
  response.writeHead(200, {
    'content-type': contentType(path),
    'content-length': status.size,
    // Built files carry their content's hash in their names, the pages don't.
    'cache-control': pathname.startsWith('/assets/') ? 'max-age=31536000, immutable' : 'no-cache',
    'x-content-type-options': 'nosniff',
    'x-frame-options': 'DENY',
    // A browser process of its own: an endless loop in a game, which is of the same site, must not freeze the interface.
    'origin-agent-cluster': '?1',
  })
  pipeline(createReadStream(path), response, () => {})
}
