import {
  Agent,
  request as httpRequest,
  type IncomingHttpHeaders,
  type IncomingMessage,
  type ServerResponse,
} from 'node:http'
import type { Duplex } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { urlToHttpOptions } from 'node:url'
import { errorMessage } from '#shared/core/error-message.ts'
import type { KnownError } from '#shared/core/known-errors.ts'
import { PREVIEW_CLIENT_QUERY, PREVIEW_SOURCE_QUERY, previewPagePath } from '#shared/preview/preview-page.ts'
import { needsPackage, PACKAGE_REFUSED } from '../needed-package.ts'
import { cookiePrefix } from './game-cookies.ts'
import {
  upstreamHeaders,
  pathForGame,
  readIncoming,
  type IncomingRequest,
  type ProxiedGame,
} from './incoming-request.ts'
import { compilationMessage, insertBridge, readBody } from './page-body.ts'
import { DEFAULT_CLIENT } from './page-diagnostics.ts'

const MODULE_ADDRESS = /\.(?:[cm]?[jt]sx?|css)(?:\?|$)/i
const UNREACHABLE = 'The preview server could not be reached.'

/** Hands requests of the game's pages to its server, and the answers back. */
export class GameForwarder {
  #game: ProxiedGame
  #bridgePath: string
  /** Keep-alive connections, for idempotent requests only: the server may close one just as it is reused. */
  #kept = new Agent({ keepAlive: true })
  #single = new Agent({ keepAlive: false })

  constructor(game: ProxiedGame, bridgePath: string) {
    this.#game = game
    this.#bridgePath = bridgePath
  }

  /** Fails for a request whose address or referer can't be read. */
  forward(request: IncomingMessage, response: ServerResponse) {
    const incoming = readIncoming(this.#game, request)
    const { connection: _, ...headers } = upstreamHeaders(this.#game, request.headers)
    const path = pathForGame(request)
    const agent = hasNoBody(request) ? this.#kept : this.#single
    const upstream = this.#request(agent, path, request, { ...headers, 'accept-encoding': 'identity' })
    upstream.once('response', (answer) => {
      // A response that can't be relayed, such as one with status 42, only ends this connection.
      this.#relay(incoming, answer, response).catch(() => response.destroy())
    })
    upstream.once('error', (error) => {
      if (response.destroyed) return // the page went away itself
      // The server closed a keep-alive connection just as this request reused it: retry.
      if (upstream.reusedSocket) return this.forward(request, response)
      this.#report(incoming, `${UNREACHABLE.slice(0, -1)}: ${error.message}`)
      if (response.headersSent) response.destroy() // what has arrived must not look like the whole file
      else response.writeHead(502, { 'content-type': 'text/plain' }).end(UNREACHABLE)
    })
    response.once('close', () => {
      if (!response.writableFinished) upstream.destroy()
    })
    request.pipe(upstream)
  }

  /** Joins a page's WebSocket with the game's server; the proxy doesn't read what passes. */
  upgrade(request: IncomingMessage, socket: Duplex, head: Buffer) {
    const headers = upstreamHeaders(this.#game, request.headers)
    const upstream = this.#request(this.#single, request.url ?? '/', request, headers)
    const end = () => void socket.destroy()
    socket.once('error', end).once('close', () => upstream.destroy())
    upstream.once('error', end).once('response', end)
    upstream.once('upgrade', (answer, gameSocket, gameHead) => {
      const lines = Array.from({ length: answer.rawHeaders.length / 2 }, (_, index) =>
        answer.rawHeaders.slice(index * 2, index * 2 + 2).join(': '),
      )
      const status = `HTTP/1.1 ${answer.statusCode} ${answer.statusMessage}`
      socket.write([status, ...lines, '', ''].join('\r\n'))
      socket.write(gameHead)
      gameSocket.write(head)
      pipeline(socket, gameSocket, socket).catch(() => {}) // either side may leave at any time
    })
    upstream.end()
  }

  close() {
    this.#kept.destroy()
    this.#single.destroy()
  }

  #request(agent: Agent, path: string, { method }: IncomingMessage, headers: IncomingHttpHeaders) {
    const { hostname, port } = urlToHttpOptions(this.#game.target) // "::1" without brackets
    return httpRequest({ hostname, port, path, method, headers, agent })
  }

  #report({ page, pathname }: IncomingRequest, message: string, knownError?: KnownError) {
    this.#game.pages.report(page, pathname, { kind: 'load', message, ...(knownError && { knownError }) })
  }

  async #relay(incoming: IncomingRequest, answer: IncomingMessage, response: ServerResponse) {
    const { pages } = this.#game
    const { method, destination, pathname, resource } = incoming
    const status = answer.statusCode ?? 502
    // Hop-by-hop headers aren't forwarded.
    const { connection: _, 'keep-alive': _keepAlive, ...headers } = answer.headers
    if (headers.location !== undefined) headers.location = this.#redirect(headers.location, incoming)
    const prefix = cookiePrefix(this.#game.origin)
    headers['set-cookie'] &&= headers['set-cookie'].map((cookie) => prefix + cookie)

    const isHtml = headers['content-type']?.includes('text/html') ?? false
    const isModule = destination === 'script' || MODULE_ADDRESS.test(resource)
    const isLoad = isHtml && !isModule && method === 'GET' && isNavigation(destination)
    const page = isLoad ? this.#openPage(incoming) : incoming.page
    pages.remember(resource, page)

    const isPage = isHtml && method !== 'HEAD' && headers['content-encoding'] === undefined
    const hasFailed = status >= 500 && (isPage || isModule)
    if (isPage || hasFailed)
      return this.#relayBuffered({ ...incoming, page }, answer, response, {
        status,
        headers,
        isPage,
        hasFailed,
      })
    if (status < 400) pages.clearReport(page, pathname)
    if (answer.statusMessage === PACKAGE_REFUSED) {
      const path = pathname.slice(1)
      this.#report(incoming, needsPackage(path), { code: 'build_needs_package', values: { path } })
    }
    // Either side may leave at any time; the other one's connection then ends too.
    await pipeline(answer, response.writeHead(status, headers)).catch(() => {})
  }

  /** Relays a page with the bridge injected, or an error response that becomes a diagnostic. */
  async #relayBuffered(
    { page, pathname, resource, destination }: IncomingRequest,
    answer: IncomingMessage,
    response: ServerResponse,
    { status, headers, isPage, hasFailed }: AnswerHead,
  ) {
    const { pages } = this.#game
    try {
      const { start, isWhole } = await readBody(answer)
      if (!isWhole) {
        response.writeHead(status, headers).write(start)
        return await pipeline(answer, response)
      }
      if (hasFailed)
        pages.report(page, pathname, { kind: 'compile', message: compilationMessage(start, resource) })
      else if (status < 400) pages.clearReport(page, pathname)

      // HTML that a script fetched is a fragment, and gets no bridge.
      if (!isPage || destination === 'empty') return void response.writeHead(status, headers).end(start)
      const { 'content-length': _length, etag: _etag, ...kept } = headers
      response.writeHead(status, { ...kept, 'cache-control': 'no-store' })
      response.end(insertBridge(start, `${this.#bridgePath}?document=${page}`))
    } catch (error) {
      if (response.destroyed) return // the page went away itself
      const message = `The preview response failed: ${errorMessage(error)}`
      pages.report(page, pathname, { kind: 'load', message })
      response.destroy()
    }
  }

  /** Rewrites a redirect within the game so that it stays on the proxy and keeps its client id. */
  #redirect(location: string, { client, view, page, pathname, destination }: IncomingRequest) {
    const { target, origin, pages } = this.#game
    const url = URL.parse(location, target.origin + pathname)
    if (url?.origin !== target.origin) return location
    if (client !== undefined && isNavigation(destination)) {
      url.searchParams.set(PREVIEW_CLIENT_QUERY, client)
      url.searchParams.set(PREVIEW_SOURCE_QUERY, view ?? pages.get(page)?.source ?? 'external')
    }
    return origin + url.pathname + url.search + url.hash
  }

  #openPage({ previous, client, view, resource }: IncomingRequest) {
    const { pages } = this.#game
    const earlier = pages.get(previous ?? 0)
    const owner = client ?? earlier?.client ?? DEFAULT_CLIENT
    return pages.open({
      client: owner,
      source: view ?? earlier?.source ?? 'external',
      path: previewPagePath(resource),
      playtest: view === 'playtest' || (earlier?.client === owner && earlier.playtest),
      reload: pages.revision,
    })
  }
}

interface AnswerHead {
  status: number
  headers: IncomingHttpHeaders
  /** HTML that the bridge can be injected into. */
  isPage: boolean
  hasFailed: boolean
}

function hasNoBody({ method, headers }: IncomingMessage) {
  const isReading = method === 'GET' || method === 'HEAD'
  return isReading && !headers['content-length'] && !headers['transfer-encoding']
}

function isNavigation(destination: string | undefined) {
  return destination === undefined || destination === 'document' || destination === 'iframe'
}
