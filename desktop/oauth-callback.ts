/*
 * Receives the browser's return from a sign-in on a short-lived loopback server. `callbackUrl`
 * starts the server, the first request to its random path is stored and announced through
 * `notify`, and `takeCallback` hands it over. The server's promise doubles as the identity of the
 * current sign-in, so whatever comes from a cancelled or replaced one is ignored.
 */
import { randomBytes } from 'node:crypto'
import { closeServer, createPageServer, listen } from '../daemon/core/http/loopback.ts'

const CALLBACK_PREFIX = '/auth/callback/'
const page = (text: string) => `<!doctype html><meta charset="utf-8"><title>Brivalto</title><p>${text}</p>`
const COMPLETE_PAGE = page('Sign-in complete. You can close this window and return to Brivalto.')
const DECLINED_PAGE = page('You are not signed in. You can close this window and return to Brivalto.')

interface CallbackServer {
  url: string
  close(): Promise<void>
}

/** A sign-in in the person's browser comes back to a loopback address that is used once. One at a time. */
export class OAuthCallbackFlow {
  #notify: () => void
  /** A callback counts only while its server is this one. */
  #server: Promise<CallbackServer> | undefined
  #callback: string | undefined

  constructor(notify: () => void) {
    this.#notify = notify
  }

  async callbackUrl(): Promise<string> {
    // Calls made before the callback arrives share one server and get the same address.
    return (await (this.#server ??= this.#start())).url
  }

  /** Handed out once. */
  takeCallback(): string | undefined {
    const callback = this.#callback
    this.#callback = undefined
    return callback
  }

  async cancel(): Promise<void> {
    const starting = this.#server
    // Cleared before the wait below, so a late callback fails the check in `#start`, and a new
    // sign-in can begin while the old server closes.
    this.#server = this.#callback = undefined
    const server = await starting?.catch(() => undefined) // `callbackUrl` has reported it
    await server?.close()
  }

  #start() {
    const starting = startOAuthCallbackServer((callback) => {
      if (this.#server !== starting) return
      // Both fields are set before `notify`, so the code it calls can take the callback or start
      // another sign-in at once.
      this.#server = undefined
      this.#callback = callback
      this.#notify()
      void starting.then((server) => server.close())
    })
    // Lets the next `callbackUrl` try again after a failed start. The caller still gets the error
    // from the returned promise.
    starting.catch(() => {
      if (this.#server === starting) this.#server = undefined
    })
    return starting
  }
}

export async function startOAuthCallbackServer(
  onCallback: (callback: string) => void,
): Promise<CallbackServer> {
  // The 24 random bytes become 32 characters, new for each server, so an address from an earlier
  // sign-in gets a 404.
  const path = CALLBACK_PREFIX + randomBytes(24).toString('base64url')
  let isCompleted = false
  const server = createPageServer((request, response) => {
    const callback = URL.parse(request.url ?? '', origin)
    if (isCompleted || callback?.pathname !== path) return void response.writeHead(404).end()
    // Set before the page is sent, so a repeated request meanwhile gets a 404 and `onCallback`
    // runs at most once.
    isCompleted = true
    // Only once the page is sent: the callback closes the server with all its connections.
    response.once('close', () => onCallback(callback.href))
    // `code` decides only which page is shown; the callback is passed on in both cases.
    response
      .writeHead(200, { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-store' })
      .end(callback.searchParams.has('code') ? COMPLETE_PAGE : DECLINED_PAGE)
  })
  const origin = await listen(server, 0).catch((cause: unknown) => {
    throw new Error('Could not start the OAuth callback server', { cause })
  })
  return { url: origin + path, close: () => closeServer(server) }
}

/**
 * Anything but a string, an address that can't be parsed and any scheme other than https give
 * `false`.
 */
export function isOAuthAuthorizationUrl(value: unknown): value is string {
  return typeof value === 'string' && URL.parse(value)?.protocol === 'https:'
}
