import { createHash, createHmac, randomBytes, timingSafeEqual } from 'node:crypto'
import { BrivaltoError } from '../../game-sdk/src/errors.ts'
import { LIMITS, type AccountUser } from '../../game-sdk/src/protocol.ts'

/** Whom a token stands for, in one game. */
export interface Visitor extends AccountUser {
  gameId: string
  isGuest: boolean
}

const CODE_LIFETIME = 60_000
const MAX_CODES = 1000

/** Tokens are signed, not stored: they are valid for as long as the secret stays the same. */
export class Identities {
  #secret: string
  #codes = new Map<string, { visitor: Visitor; challenge: string; expiresAt: number }>()

  constructor(secret: string) {
    this.#secret = secret
  }

  newGuest(gameId: string) {
    const id = randomBytes(6).toString('hex')
    return this.#issue({
      gameId,
      id: `guest-${id}`,
      name: `Guest ${id.slice(0, 4).toUpperCase()}`,
      isGuest: true,
    })
  }

  /** Test sign-in: a name is an account, and the same one after a restart. Returns a code for `redeem`. */
  signInByName(gameId: string, name: string, challenge: string): string {
    const visitor = { gameId, id: `user-${sha256(name.toLowerCase()).slice(0, 12)}`, name, isGuest: false }
    const code = randomBytes(24).toString('hex')
    this.#codes.set(code, { visitor, challenge, expiresAt: Date.now() + CODE_LIFETIME })
    if (this.#codes.size > MAX_CODES) this.#codes.delete(this.#codes.keys().next().value!)
    return code
  }

  /** A code works once, and only for the page that began the sign-in. */
  redeem(code: string, verifier: string) {
    const issued = this.#codes.get(code)
    this.#codes.delete(code)
    if (!issued || issued.expiresAt < Date.now() || issued.challenge !== sha256(verifier))
      throw new BrivaltoError('sign_in_failed', 'The sign-in has expired. Sign in again.')
    return this.#issue(issued.visitor)
  }

  /** The visitor behind an Authorization header. */
  verify(authorization = '', gameId?: string): Visitor {
    const [, claims = '', signature = ''] = /^Bearer ([\w-]+)\.([\w-]+)$/.exec(authorization) ?? []
    const [given, expected] = [Buffer.from(signature), Buffer.from(this.#sign(claims))]
    if (given.length === expected.length && timingSafeEqual(given, expected)) {
      const visitor = JSON.parse(Buffer.from(claims, 'base64url').toString()) as Visitor
      if (gameId === undefined || visitor.gameId === gameId) return visitor
    }
    throw new BrivaltoError('unauthorized', 'The game service does not know this player.')
  }

  #issue(visitor: Visitor) {
    const claims = Buffer.from(JSON.stringify(visitor)).toString('base64url')
    return { user: { id: visitor.id, name: visitor.name }, token: `${claims}.${this.#sign(claims)}` }
  }

  #sign(claims: string) {
    return createHmac('sha256', this.#secret).update(claims).digest('base64url')
  }
}

/** A name as others may see it: one line, not too long. Empty when nothing is left. */
export function cleanName(name = ''): string {
  const line = name.replaceAll(/[\p{Cc}\s]+/gu, ' ').trim()
  return Array.from(line).slice(0, LIMITS.playerName).join('').trim()
}

function sha256(text: string) {
  return createHash('sha256').update(text).digest('hex')
}
