/*
 * Settles who the player is and sends requests in that name. `asPlayer` takes the signed-in
 * account or else a guest, found in the browser store or made on the service, and hands that
 * identity to its callback. `request` turns failed calls into a `BrivaltoError`, and the code
 * `unauthorized` makes `asPlayer` drop the identity and try again. `setAccount` keeps memory,
 * store and listeners in step.
 */
import type { BrowserStore } from './browser-store.ts'
import { BrivaltoError, type Failure } from './errors.ts'
import { Listeners } from './listeners.ts'
import type { CloudConfig } from './manifest.ts'
import { NAME_PATTERN, type AccountUser } from './protocol.ts'

/** A player and the token that proves it. */
export interface Identity {
  user: AccountUser
  token: string
}

export interface RequestOptions {
  method?: string
  body?: unknown
  token?: string
}

const REQUEST_TIMEOUT = 10_000

/** Who this browser is to the game's services: the signed-in player, or else a guest. */
export class Session {
  readonly changed: Listeners<[AccountUser | null]> = new Listeners()
  #store: BrowserStore
  #account: Identity | undefined
  /**
   * Guests being created, by store key, so that calls made at the same time share one instead of
   * making several.
   */
  #newGuests = new Map<string, Promise<Identity>>()

  constructor(store: BrowserStore) {
    this.#store = store
    this.#account = store.get('account')
  }

  get account(): Identity | undefined {
    return this.#account
  }

  setAccount(account: Identity | undefined): void {
    if (account?.token === this.#account?.token) return
    this.#account = account
    if (account) this.#store.set('account', account)
    else this.#store.remove('account')
    this.changed.call(account?.user ?? null)
  }

  /** Runs requests as the current player. One whom the service no longer knows goes on as a new guest. */
  async asPlayer<Answer>(
    service: CloudConfig,
    run: (identity: Identity) => Promise<Answer>,
  ): Promise<Answer> {
    for (let attempt = 1; ; attempt++) {
      const identity = this.#account ?? (await this.#guest(service))
      try {
        return await run(identity)
      } catch (error) {
        // Three attempts cover an account that is refused, then a stored guest that is refused,
        // then a new guest. `run` starts from its beginning each time, so it must bear being
        // repeated.
        if (!(error instanceof BrivaltoError) || error.code !== 'unauthorized' || attempt === 3) throw error
        // An identity is dropped just while it is still the current one, as another call may have
        // replaced it meanwhile.
        if (identity === this.#account) this.setAccount(undefined)
        else if (this.#store.get<Identity>(guestKey(service))?.token === identity.token)
          this.#store.remove(guestKey(service))
      }
    }
  }

  async #guest(service: CloudConfig) {
    const key = guestKey(service)
    const known = this.#store.get<Identity>(key) ?? this.#newGuests.get(key)
    if (known) return known
    const creating = request<Identity>(gameUrl(service, 'guests'), { method: 'POST' })
    this.#newGuests.set(key, creating)
    try {
      const guest = await creating
      this.#store.set(key, guest)
      return guest
    } finally {
      // Comes after the guest is stored, so a later call finds it in one place or the other. A
      // failed creation is forgotten and can be tried again.
      this.#newGuests.delete(key)
    }
  }
}

export function gameUrl({ serverUrl, gameId }: CloudConfig, path: string): string {
  return new URL(`/v1/games/${encodeURIComponent(gameId)}/${path}`, serverUrl).href
}

export async function request<Answer>(
  url: string,
  { method, body, token }: RequestOptions = {},
): Promise<Answer> {
  const unreachable = (cause: unknown) => {
    throw new BrivaltoError('network', 'The game service could not be reached.', { cause })
  }
  const response = await fetch(url, {
    method: method ?? (body === undefined ? 'GET' : 'POST'),
    headers: {
      ...(token && { authorization: `Bearer ${token}` }),
      ...(body !== undefined && { 'content-type': 'application/json' }),
    },
    ...(body !== undefined && { body: JSON.stringify(body) }),
    signal: AbortSignal.timeout(REQUEST_TIMEOUT),
  }).catch(unreachable)
  // A body that isn't JSON counts as `network` too, whatever the status.
  const answer: unknown = await response.json().catch(unreachable)
  if (response.ok) return answer as Answer
  const { code = 'server_error', message = `HTTP ${response.status}` } = (answer ?? {}) as Partial<Failure>
  throw new BrivaltoError(code, message)
}

export function checkName(name: string, what: string): string {
  if (typeof name === 'string' && new RegExp(NAME_PATTERN).test(name)) return name
  throw new BrivaltoError(
    'invalid_request',
    `${what} is up to 64 letters, digits and "_.:,-", and begins with a letter or digit.`,
  )
}

function guestKey({ serverUrl }: CloudConfig) {
  // Just the origin counts, so games on one server share a guest.
  return `guest:${new URL(serverUrl).origin}`
}
