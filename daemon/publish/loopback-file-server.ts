/*
 * Answers HTTP requests with files from mounted folders. The first `mount` starts the one server
 * and later ones share it; each folder gets a random token, which is the first part of its URL. A
 * request has its method checked, then its path is resolved to a mount and a file, and its headers
 * decide whether the entry callback runs and whether the leave-key script is inserted. `unmount`
 * withdraws one folder, `close` all of them and the server.
 */
import { randomBytes } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import { LEAVE_GAME_KEY, LEAVE_GAME_MESSAGE } from '#shared/preview/preview-page.ts'
import { containedPath } from '../core/files/contained-path.ts'
import { contentType } from '../core/http/content-types.ts'
import { closeServer, createPageServer, listen } from '../core/http/loopback.ts'
import { insertBridge } from '../preview/preview-proxy/page-body.ts'

/** For a game in a frame, which may take every other key for itself. */
const LEAVE_KEY_SCRIPT = `data:text/javascript,${encodeURIComponent(`
  addEventListener('keydown', (event) => {
    if (event.key !== '${LEAVE_GAME_KEY}' || !event.isTrusted) return
    event.preventDefault()
    event.stopImmediatePropagation()
    top.postMessage('${LEAVE_GAME_MESSAGE}', '*')
  }, true)`)}`

interface Mount {
  folder: string
  onEntry?: () => void
}

/**
 * Serves folders read-only on the loopback interface. The pages open where no token can be sent, so the random part of
 * each URL is the credential.
 */
export class LoopbackFileServer {
  #mounts = new Map<string, Mount>()
  /**
   * The promise is kept rather than its result, so that mounts made at the same time wait for one
   * start instead of opening two servers.
   */
  #running: Promise<{ server: Server; url: string }> | undefined

  /** `onEntry` is called when a person opens the folder's page. */
  async mount(folder: string, onEntry?: () => void): Promise<{ token: string; url: string }> {
    const { url } = await (this.#running ??= this.#start())
    // 24 bytes give 32 base64url characters, none of which is a slash or needs escaping in a URL.
    const token = randomBytes(24).toString('base64url')
    this.#mounts.set(token, { folder, ...(onEntry && { onEntry }) })
    return { token, url: `${url}/${token}/` }
  }

  unmount(token: string) {
    this.#mounts.delete(token)
  }

  async close(): Promise<void> {
    // Cleared before the wait, so requests that come in while the server closes find no folder. A
    // start under way is awaited, or its server would be left running.
    this.#mounts.clear()
    const running = await this.#running?.catch(() => undefined)
    this.#running = undefined
    if (running) await closeServer(running.server)
  }

  async #start() {
    const server = createPageServer((request, response) => void this.#answer(request, response))
    return { server, url: await listen(server, 0) }
  }

  async #answer(request: IncomingMessage, response: ServerResponse) {
    const isHead = request.method === 'HEAD'
    // A HEAD request gets the headers of the full answer, its length included, but no body.
    const send = (status: number, type: string, body: string | Buffer) =>
      response
        .writeHead(status, {
          'content-type': type,
          'cache-control': 'no-store',
          'x-content-type-options': 'nosniff',
          'content-length': Buffer.byteLength(body),
        })
        .end(isHead ? undefined : body)
    if (request.method !== 'GET' && !isHead)
      return send(405, 'text/plain; charset=utf-8', 'Method not allowed')

    // An unknown token, a malformed escape and an unreadable file all end in the same 404.
    const file = await this.#read(request.url ?? '').catch(() => undefined)
    if (!file) return send(404, 'text/plain; charset=utf-8', 'Not found')
    // Only the page at the mount's root counts as an entry: `levels/` resolves to
    // `levels/index.html` and doesn't.
    if (!isHead && file.path === 'index.html' && isNavigation(request)) {
      try {
        file.mount.onEntry?.()
      } catch {} // the page opens all the same
    }
    const type = contentType(file.path)
    const isFramed = type === contentType('index.html') && request.headers['sec-fetch-dest'] === 'iframe'
    send(200, type, isFramed ? insertBridge(file.content, LEAVE_KEY_SCRIPT) : file.content)
  }

  async #read(url: string) {
    // Decoding comes before splitting, so an escaped slash separates segments too and can't hide a
    // `..` from the check below. `/abc/levels/?x=1` gives the token `abc` and the path
    // `levels/index.html`.
    const [token = '', ...segments] = decodeURIComponent(url.split('?')[0]!).slice(1).split('/')
    if (segments.at(-1) === '') segments[segments.length - 1] = 'index.html'
    const mount = this.#mounts.get(token)
    // `/abc` without its final slash has no segments and is refused, as is `a//b` with its empty
    // one.
    const isPlain = segments.length > 0 && segments.every((segment) => !['', '.', '..'].includes(segment))
    const path = segments.join('/')
    const real = mount && isPlain ? await containedPath(mount.folder, path) : undefined
    return mount && real ? { mount, path, content: await readFile(real) } : undefined
  }
}

/** Whether this is a top-level navigation, as opposed to a subresource or a prefetch. */
function isNavigation({ headers }: IncomingMessage) {
  const target = headers['sec-fetch-dest']
  // A missing header becomes the text "undefined", which doesn't match.
  const isAhead = [headers.purpose, headers['sec-purpose']].some((purpose) =>
    /prefetch|prerender/i.test(String(purpose)),
  )
  // A client that doesn't send `sec-fetch-dest` is taken to be navigating.
  return !isAhead && (target === undefined || ['document', 'iframe', 'frame'].includes(String(target)))
}
