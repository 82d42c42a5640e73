import { type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { Socket } from 'node:net'
import type { GameTuningValue } from '#shared/preview/game-tuning.ts'
import { MAX_PREVIEW_DIAGNOSTIC_LENGTH } from '#shared/preview/preview-diagnostics.ts'
import type { GamepadKeyMap } from '#shared/preview/preview-input.ts'
import { isLocalHost, isSentByAnotherSite } from '../../core/http/access.ts'
import { closeServer, createPageServer, listen } from '../../core/http/loopback.ts'
import { receiveBridgeMessage, type BridgeMessage } from './bridge-message.ts'
import { BRIDGE_PATH, loadPageBridge } from './bridge-script.ts'
import { GameForwarder } from './forward.ts'
import type { OnDiagnostic } from './page-diagnostics.ts'
import { PreviewPages, type PageListener } from './pages.ts'

/** A page's longest error text, escaped as JSON can need it, and its address. */
const MAX_MESSAGE_BYTES = 6 * MAX_PREVIEW_DIAGNOSTIC_LENGTH + 2256

export interface PreviewProxyOptions extends Omit<PageListener, 'onDiagnostic'> {
  /** Tried first: on the same port the game keeps its origin, and with it what its pages stored. */
  port?: number
  /** Pages that know another revision load again. */
  revision?: number
}

export interface PreviewProxy {
  url: string
  /** Rises with every `reload`. */
  readonly revision: number
  setPicking(client: string, active: boolean): void
  setTuning(values: Record<string, GameTuningValue>): void
  /** Without a map, gamepad input is off. */
  setInputMap(map?: GamepadKeyMap | null): void
  /** Makes every page load again. */
  reload(): void
  close(): Promise<void>
}

/** Starts a proxy in front of a game's server; every page that passes gets the page bridge. */
export async function createPreviewProxy(
  targetUrl: string,
  onDiagnostic: OnDiagnostic,
  { port = 0, revision = 0, ...listener }: PreviewProxyOptions = {},
): Promise<PreviewProxy> {
  const bridgeScript = await loadPageBridge()
  const pages = new PreviewPages({ onDiagnostic, ...listener }, revision)
  const server = createPageServer()
  const sockets = new Set<Socket>()
  server.on('connection', (socket) => {
    sockets.add(socket)
    socket.once('close', () => sockets.delete(socket))
  })
  const url = await listenPreferring(server, port)
  const forwarder = new GameForwarder({ target: new URL(targetUrl), origin: url, pages }, BRIDGE_PATH)
  const bridge = { origin: url, pages, script: bridgeScript }
  let isClosed = false

  server.on('error', (error) => {
    if (!isClosed) onDiagnostic({ kind: 'load', message: error.message })
  })
  server.on('request', (request, response) => {
    if (!isAllowed(request)) return refuse(request, response, 403)
    if (request.url?.split('?', 1)[0] === BRIDGE_PATH) return void answerBridge(bridge, request, response)
    try {
      forwarder.forward(request, response)
    } catch {
      refuse(request, response, 400, 'Invalid preview request.')
    }
  })
  server.on('upgrade', (request, socket, head) => {
    try {
      if (isAllowed(request)) forwarder.upgrade(request, socket, head)
      else socket.destroy()
    } catch {
      socket.destroy()
    }
  })

  return {
    url,
    get revision() {
      return pages.revision
    },
    setPicking: (client, active) => pages.setPicking(client, active),
    setTuning: (values) => pages.setTuning(values),
    setInputMap: (map = null) => pages.setInputMap(map),
    reload: () => pages.reload(),
    async close() {
      if (isClosed) return
      isClosed = true
      pages.close()
      forwarder.close()
      for (const socket of sockets) socket.destroy()
      await closeServer(server)
    },
  }
}

/** Anybody on this computer may open the game. Only its own pages may read its files, or another game could. */
function isAllowed({ headers }: IncomingMessage) {
  const { host, referer } = headers
  if (!isLocalHost(host)) return false
  const origin = `http://${host}`
  // A sandboxed frame of the game has no origin, but names the game as its referrer.
  const isOwn = headers['sec-fetch-mode'] === 'navigate' || URL.parse(referer ?? '')?.origin === origin
  return isOwn || !isSentByAnotherSite(headers, origin)
}

async function listenPreferring(server: Server, port: number) {
  return listen(server, port).catch((error) => {
    if (port === 0 || error.code !== 'EADDRINUSE') throw error
    return listen(server, 0)
  })
}

interface Bridge {
  origin: string
  pages: PreviewPages
  script: (page: number, context: ReturnType<PreviewPages['get']>) => string
}

/** The proxy's own endpoint: serves the bridge script and each page's event stream, and receives pages' messages. */
async function answerBridge(
  { origin, pages, script }: Bridge,
  request: IncomingMessage,
  response: ServerResponse,
) {
  const query = new URLSearchParams(request.url?.slice(BRIDGE_PATH.length))
  const document = query.get('document')
  const page = document === null ? pages.newest : Number(document)

  if (request.method === 'POST') {
    if (request.headers.origin !== origin) return refuse(request, response, 403)
    const message = await readMessage(request)
    if (!message) return response.writeHead(400, { connection: 'close' }).end()
    pages.receive(page, message, BRIDGE_PATH)
    return response
      .writeHead(200, { 'content-type': 'application/json', 'cache-control': 'no-store' })
      .end(JSON.stringify({ reload: pages.revision }))
  }
  if (request.method === 'GET' && query.get('events') === '1') {
    if (!pages.connect(page, response)) response.writeHead(404).end()
    return
  }
  response
    .writeHead(200, { 'content-type': 'text/javascript; charset=utf-8', 'cache-control': 'no-store' })
    .end(script(page, pages.get(page)))
}

async function readMessage(request: IncomingMessage): Promise<BridgeMessage | undefined> {
  const chunks: Buffer[] = []
  let length = 0
  try {
    for await (const chunk of request.iterator({ destroyOnReturn: false }) as AsyncIterable<Buffer>) {
      length += chunk.length
      if (length > MAX_MESSAGE_BYTES) return undefined
      chunks.push(chunk)
    }
    return receiveBridgeMessage(JSON.parse(Buffer.concat(chunks).toString()))
  } catch {
    return undefined
  }
}

function refuse(request: IncomingMessage, response: ServerResponse, status: number, text?: string) {
  request.resume()
  response.writeHead(status).end(text)
}
