import { randomBytes } from 'node:crypto'

/** The folders are relative to the root, without "./" or a final slash. */
export interface ModuleLocation {
  root: string
  folders: readonly string[]
}

/** `undefined` when the page may import nothing now. */
type Resolver = () => Promise<ModuleLocation | undefined>

interface Grant {
  owner: string
  resolve: Resolver
  check?: { started: number; location: Promise<ModuleLocation | undefined> }
}

/** One import can bring many modules, and they share a check. */
const CHECK_LIFETIME = 1000

/** Unguessable path segments by which a plugin's pages import a project's modules. */
export class ModuleTokens {
  #tokens = new Map<string, string>()
  #grants = new Map<string, Grant>()

  /** A key keeps its token, so that an open panel's address stays the same. */
  tokenFor(key: string, owner: string, resolve: Resolver): string {
    const token = this.#tokens.get(key) ?? randomBytes(18).toString('base64url')
    this.#tokens.set(key, token)
    this.#grants.set(token, { owner, resolve })
    return token
  }

  ownerOf(token: string): string | undefined {
    return this.#grants.get(token)?.owner
  }

  async located(token: string): Promise<ModuleLocation | undefined> {
    const grant = this.#grants.get(token)
    if (!grant) return undefined
    const now = performance.now()
    if (!grant.check || now - grant.check.started >= CHECK_LIFETIME)
      grant.check = { started: now, location: grant.resolve().catch(() => undefined) }
    return grant.check.location
  }
}
