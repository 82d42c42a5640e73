import { randomBytes, timingSafeEqual } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { createServer, request as httpRequest, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { extname, join, normalize } from 'node:path'
import { pipeline } from 'node:stream'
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
  /** The service as it is now: its address changes when it restarts. */
  runtime: () => ServiceRuntime
}

export interface WebHost {
  /** Opens the interface in a browser; the key in it lets that browser in. */
  url: string
  close(): void
}

/**
 * Shows the interface in a plain browser, with the service below "/api". Whoever reaches the service can run commands
 * as the person, so a browser gets in by a key that only the printed address holds.
 */
export async function startWebHost({ folder, port = 0, runtime }: WebHostOptions): Promise<WebHost> {
  const key = randomBytes(24).toString('base64url')
  const server = createServer((request, response) => {
    const url = URL.parse(request.url ?? '/', `http://${request.headers.host}`)
    if (!url || !isLoopbackHostname(url.hostname)) return refuse(response)
    const cookie = `brivalto-${port}`
    if (isSame(url.searchParams.get('key'), key)) {
      response.setHeader('set-cookie', `${cookie}=${key}; HttpOnly; SameSite=Strict; Path=/`)
      return response.writeHead(303, { location: '/' }).end()
    }
    if (!isSame(readCookie(request, cookie), key)) return refuse(response)
    if (url.pathname.startsWith('/api/')) return forward(request, response, runtime)
    serveFile(folder, url.pathname, response).catch(() => response.writeHead(400).end())
  })
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject).listen(port, '127.0.0.1', resolve)
  })
  port = (server.address() as AddressInfo).port
  return {
    url: `http://127.0.0.1:${port}/?key=${key}`,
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

function isSame(given: string | null | undefined, key: string) {
  return given?.length === key.length && timingSafeEqual(Buffer.from(given), Buffer.from(key))
}

function readCookie(request: IncomingMessage, name: string) {
  const cookies = request.headers.cookie?.split('; ') ?? []
  return cookies.find((cookie) => cookie.startsWith(`${name}=`))?.slice(name.length + 1)
}

function forward(request: IncomingMessage, response: ServerResponse, runtime: () => ServiceRuntime) {
  let service: ServiceRuntime
  try {
    service = runtime()
  } catch (error) {
    response.writeHead(503, { 'content-type': 'application/json' })
    return response.end(JSON.stringify({ error: (error as Error).message }))
  }
  const { origin: _origin, cookie: _cookie, host: _host, ...headers } = request.headers
  const upstream = httpRequest(
    service.url + request.url!.slice('/api'.length),
    { method: request.method, headers: { ...headers, authorization: `Bearer ${service.token}` } },
    (answer) => {
      response.writeHead(answer.statusCode ?? 502, answer.headers)
      pipeline(answer, response, () => {})
    },
  )
  upstream.on('error', () => {
    if (!response.headersSent) response.writeHead(502)
    response.end()
  })
  response.once('close', () => upstream.destroy())
  pipeline(request, upstream, () => {})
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
  })
  pipeline(createReadStream(path), response, () => {})
}
