import { randomBytes, timingSafeEqual } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { readFile, stat } from 'node:fs/promises'
import { createServer, request as httpRequest, type IncomingMessage, type ServerResponse } from 'node:http'
import { extname, join, normalize } from 'node:path'
import { pipeline } from 'node:stream'
import { writeFileAtomic } from '../daemon/core/files/atomic-file.ts'
import { ifMissing } from '../daemon/core/files/if-missing.ts'
import { isSentByAnotherSite } from '../daemon/core/http/access.ts'
import { listen } from '../daemon/core/http/loopback.ts'
import { isLoopbackHostname } from '../shared/core/local-debug.ts'
import type { ServiceRuntime } from '../shared/core/runtime-service.ts'

const CONTENT_TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
  '.wasm': 'application/wasm',
}

interface WebHostOptions {
  /** The built interface. */
  folder: string
  port?: number
  /** Lets browsers in. A key that outlives a restart lets open tabs go on. */
  key?: string
  /** The service as it is now: its address changes when it restarts. */
  runtime: () => ServiceRuntime
}

export interface WebHost {
  /** Opens the interface in a browser; the key in it lets that browser in. */
  url: string
  /** The same once, for a command line: everybody on this computer can read those. */
  singleUseUrl(): string
  close(): void
}

/**
 * Shows the interface in a plain browser, with the service below "/api". Whoever reaches the service can run commands
 * as the person, so a browser gets in by a key that only the printed address holds.
 */
export async function startWebHost(options: WebHostOptions): Promise<WebHost> {
  const { folder, runtime, key = newKey() } = options
  let { port = 0 } = options
  const singleUseKeys = new Set<string>()
  const server = createServer((request, response) => {
    const url = URL.parse(request.url ?? '/', `http://${request.headers.host}`)
    if (!url || !isLoopbackHostname(url.hostname)) return refuse(response)
    const cookie = `brivalto-${port}`
    const given = url.searchParams.get('key') ?? ''
    if (isSame(given, key) || singleUseKeys.delete(given)) {
      response.setHeader('set-cookie', `${cookie}=${key}; HttpOnly; SameSite=Strict; Path=/`)
      return response.writeHead(303, { location: '/' }).end()
    }
    // Cookies know no ports: the page of a game, or of anything else on this computer, sends this one too.
    if (isSentByAnotherSite(request.headers, url.origin)) return refuse(response)
    if (!isSame(readCookie(request, cookie), key)) return refuse(response)
    if (url.pathname.startsWith('/api/')) return forward(request, url, response, runtime)
    serveFile(folder, url.pathname, response).catch(() => response.writeHead(400).end())
  })
  const origin = await listen(server, port)
  port = Number(new URL(origin).port)
  const address = (secret: string) => `${origin}/?key=${secret}`
  return {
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

function refuse(response: ServerResponse) {
  response.writeHead(403, { 'content-type': 'text/plain; charset=utf-8' })
  response.end('Open the address that Brivalto printed when it started.\n')
}

function newKey() {
  return randomBytes(24).toString('base64url')
}

/** The key of a data folder, which only its owner can read: it opens nothing that the folder itself doesn't hold. */
export async function keptKey(dataDirectory: string): Promise<string> {
  const path = join(dataDirectory, 'browser-key')
  const kept = await readFile(path, 'utf8').catch(ifMissing(''))
  if (kept) return kept
  const key = newKey()
  await writeFileAtomic(path, key)
  return key
}

function isSame(given: string, key: string) {
  const [left, right] = [Buffer.from(given), Buffer.from(key)]
  return left.length === right.length && timingSafeEqual(left, right)
}

function readCookie(request: IncomingMessage, name: string) {
  const cookies = request.headers.cookie?.split('; ') ?? []
  return cookies.find((cookie) => cookie.startsWith(`${name}=`))?.slice(name.length + 1) ?? ''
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
    return response.end(JSON.stringify({ error: (error as Error).message }))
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
    if (!response.headersSent) response.writeHead(502)
    response.end()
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
  if (!status?.isFile()) return response.writeHead(404).end()
  response.writeHead(200, {
    'content-type': CONTENT_TYPES[extname(path)] ?? 'application/octet-stream',
    'content-length': status.size,
    // Built files carry their content's hash in their names, the pages don't.
    'cache-control': pathname.startsWith('/assets/') ? 'max-age=31536000, immutable' : 'no-cache',
    'x-content-type-options': 'nosniff',
    // A browser process of its own: an endless loop in a game, which is of the same site, must not freeze the interface.
    'origin-agent-cluster': '?1',
  })
  pipeline(createReadStream(path), response, () => {})
}
