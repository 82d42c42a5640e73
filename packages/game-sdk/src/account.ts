import { BrowserStore } from './browser-store.ts'
import { BrivaltoError } from './errors.ts'
import type { Unsubscribe } from './listeners.ts'
import type { AccountUser } from './protocol.ts'
import { request, type Identity, type Session } from './session.ts'

export interface SignInOptions {
  /** "popup" by default, which falls back to "redirect" where popups are blocked. */
  mode?: 'popup' | 'redirect'
}

/** A sign-in under way. `state` ties the answer to this attempt; only `verifier` can redeem its code. */
interface Attempt {
  state: string
  verifier: string
  hash: string
}

/** The desktop application lets only a popup of this name open. */
const POPUP_NAME = 'brivalto-sign-in'
const POPUP_POLL = 300

export class Account {
  #session: Session
  #issuer: string | undefined
  #gameId: string
  #attempts = new BrowserStore('brivalto:', 'sessionStorage')
  #signingIn: Promise<AccountUser> | undefined

  constructor(session: Session, issuer: string | undefined, gameId: string) {
    this.#session = session
    this.#issuer = issuer?.replace(/\/+$/, '')
    this.#gameId = gameId
  }

  /** Whether this build has somewhere to sign in. Hide the button when it hasn't. */
  get available(): boolean {
    return this.#issuer !== undefined
  }

  /** The signed-in player, or `null` for a guest. */
  get user(): AccountUser | null {
    return this.#session.account?.user ?? null
  }

  /** Calls back now, and after every sign-in and sign-out. */
  onChange(callback: (user: AccountUser | null) => void): Unsubscribe {
    callback(this.user)
    return this.#session.changed.add(callback)
  }

  /** Call it from a click. When the page has to leave for the sign-in, this never settles: the game loads again. */
  signIn({ mode = 'popup' }: SignInOptions = {}): Promise<AccountUser> {
    this.#signingIn ??= this.#signIn(mode).finally(() => (this.#signingIn = undefined))
    return this.#signingIn
  }

  signOut(): void {
    this.#session.setAccount(undefined)
  }

  /** Finishes a sign-in that the page has just returned from, or drops a stored one that has ended. `init` calls it. */
  async restore(): Promise<void> {
    if (!this.available) return this.signOut()
    const { token } = this.#session.account ?? {}
    try {
      const returned = this.#takeReturn()
      if (returned) await this.#redeem(returned.code, returned.attempt)
      else if (token) await request(`${this.#issuer}/v1/game-auth/me`, { token })
    } catch (error) {
      // Offline, the player stays who they were. The game must start either way.
      if (error instanceof BrivaltoError && error.code === 'unauthorized') this.signOut()
    }
  }

  async #signIn(mode: 'popup' | 'redirect') {
    if (!this.#issuer) throw new BrivaltoError('not_configured', 'manifest.json names no account service.')
    const attempt = { state: randomText(), verifier: randomText(), hash: location.hash }
    const query = new URLSearchParams({
      gameId: this.#gameId,
      state: attempt.state,
      challenge: await sha256(attempt.verifier),
      returnTo: location.href.replace(/#.*/, ''),
    })
    const page = `${this.#issuer}/v1/game-auth/authorize?${query}`
    // The agent's playtest windows open no popups.
    const mayPopUp = mode === 'popup' && !new URLSearchParams(location.search).has('brivaltoPlaytest')
    const popup = mayPopUp && window.open(`${page}&mode=popup`, POPUP_NAME, 'popup,width=480,height=680')
    if (popup) return this.#redeem(await codeFrom(popup, new URL(page).origin, attempt), attempt)

    this.#attempts.set('sign-in', attempt)
    location.assign(`${page}&mode=redirect`)
    // Only reached again when the browser's Back button restores this page from its cache.
    await new Promise((resolve) => addEventListener('pageshow', resolve, { once: true }))
    throw cancelled()
  }

  #takeReturn() {
    const attempt = this.#attempts.get<Attempt>('sign-in')
    if (!attempt) return undefined
    this.#attempts.remove('sign-in')
    const answer = new URLSearchParams(location.hash.slice(1))
    if (answer.get('brivaltoState') !== attempt.state) return undefined
    history.replaceState(history.state, '', location.pathname + location.search + attempt.hash)
    const code = answer.get('brivaltoCode')
    return code ? { code, attempt } : undefined
  }

  async #redeem(code: string, { verifier }: Attempt) {
    const account = await request<Identity>(`${this.#issuer}/v1/game-auth/token`, {
      body: { code, verifier },
    })
    this.#session.setAccount(account)
    return account.user
  }
}

function codeFrom(popup: Window, origin: string, { state }: Attempt) {
  const listening = new AbortController()
  return new Promise<string>((resolve, reject) => {
    const onMessage = (event: MessageEvent<{ brivaltoState?: string; brivaltoCode?: string } | null>) => {
      if (event.source !== popup || event.origin !== origin || event.data?.brivaltoState !== state) return
      if (event.data.brivaltoCode) resolve(event.data.brivaltoCode)
      else reject(cancelled())
      popup.close()
    }
    addEventListener('message', onMessage, { signal: listening.signal })
    const poll = setInterval(() => popup.closed && reject(cancelled()), POPUP_POLL)
    listening.signal.onabort = () => clearInterval(poll)
  }).finally(() => listening.abort())
}

function cancelled() {
  return new BrivaltoError('sign_in_cancelled', 'The sign-in was cancelled.')
}

function randomText() {
  return hex(crypto.getRandomValues(new Uint8Array(24)))
}

async function sha256(text: string) {
  return hex(new Uint8Array(await crypto.subtle.digest('SHA-256', new TextEncoder().encode(text))))
}

function hex(bytes: Uint8Array) {
  return Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('')
}
