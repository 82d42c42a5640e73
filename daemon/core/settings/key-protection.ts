import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { readFile, rename } from 'node:fs/promises'
import { join } from 'node:path'
import { pathBeside, writeFileAtomic } from '../files/atomic-file.ts'
import { ifMissing } from '../files/if-missing.ts'
import { KeyedQueue } from '../keyed-queue.ts'
import { untilAborted } from '../until-aborted.ts'

const KEY_FILE = 'key-protection.key'
const KEY_BYTES = 32
const NONCE_BYTES = 12
const TAG_BYTES = 16
/** Long enough for a person to answer the system's unlock dialog. */
const STORE_TIMEOUT = 60_000
const PROTECTED = /^protected:v1:(store|file):(.*)$/s

/** The one entry of the operating system's credential store that holds the master key. */
export interface CredentialStore {
  /** `undefined` when there is no entry; rejects when the store doesn't answer. */
  read(): Promise<string | undefined>
  write(secret: string): Promise<void>
}

type Place = 'store' | 'file'

/**
 * Protects API keys at rest: AES-256-GCM under one master key. That key lies in the credential store or, where none
 * answers, in a file of mode 0600 in the data folder. Neither is touched before the first key is protected or opened.
 */
export class KeyProtection {
  #path: string
  #store: CredentialStore | undefined
  #masterKeys = new Map<Place, Buffer>()
  #queue = new KeyedQueue()

  constructor(dataDirectory: string, store?: CredentialStore) {
    this.#path = join(dataDirectory, KEY_FILE)
    this.#store = store
  }

  /** The text to store in the key's place. It names where its master key lies, since a store can come and go. */
  async protect(secret: string): Promise<string> {
    const stored = this.#store && (await this.#ensureMasterKey('store').catch(() => undefined))
    const nonce = randomBytes(NONCE_BYTES)
    const cipher = createCipheriv('aes-256-gcm', stored ?? (await this.#ensureMasterKey('file')), nonce)
    const sealed = Buffer.concat([nonce, cipher.update(secret), cipher.final(), cipher.getAuthTag()])
    return `protected:v1:${stored ? 'store' : 'file'}:${sealed.toString('base64url')}`
  }

  /** The key; an older file's plain text is the key itself. `undefined` when it can't be opened now. */
  async open(stored: string): Promise<string | undefined> {
    const [, place, data = ''] = PROTECTED.exec(stored) ?? []
    if (!place) return stored
    try {
      const masterKey = await this.#queue.run(place, () => this.#readMasterKey(place as Place))
      return masterKey && decrypt(Buffer.from(data, 'base64url'), masterKey)
    } catch {
      // The store is locked, or the text was made under another master key.
      return undefined
    }
  }

  #ensureMasterKey(place: Place) {
    return this.#queue.run(place, async () => {
      const existing = await this.#readMasterKey(place)
      if (existing) return existing
      const text = randomBytes(KEY_BYTES).toString('base64')
      if (place === 'store') await this.#store?.write(text)
      else {
        // A damaged key file may still be mended by hand.
        await rename(this.#path, pathBeside(this.#path, 'damaged')).catch(ifMissing(undefined))
        await writeFileAtomic(this.#path, `${text}\n`, { mode: 0o600 })
      }
      const written = await this.#readMasterKey(place)
      if (!written) throw new Error('Could not save the key that protects API keys')
      return written
    })
  }

  async #readMasterKey(place: Place) {
    if (this.#masterKeys.has(place)) return this.#masterKeys.get(place)
    const text = await (place === 'store'
      ? this.#store?.read()
      : readFile(this.#path, 'utf8').catch(ifMissing(undefined)))
    const key = Buffer.from(text ?? '', 'base64')
    if (key.length === KEY_BYTES) this.#masterKeys.set(place, key)
    return this.#masterKeys.get(place)
  }
}

export function isProtected(stored: string): boolean {
  return PROTECTED.test(stored)
}

function decrypt(sealed: Buffer, masterKey: Buffer) {
  const nonce = sealed.subarray(0, NONCE_BYTES)
  const decipher = createDecipheriv('aes-256-gcm', masterKey, nonce, { authTagLength: TAG_BYTES })
  decipher.setAuthTag(sealed.subarray(-TAG_BYTES))
  return Buffer.concat([
    decipher.update(sealed.subarray(NONCE_BYTES, -TAG_BYTES)),
    decipher.final(),
  ]).toString()
}

/** The Keychain, the Windows Credential Manager or the Secret Service. */
export function systemCredentialStore(): CredentialStore {
  const entry = async () => {
    const { AsyncEntry } = await import('@napi-rs/keyring')
    // Left to itself the library falls back to the kernel's keyring, which forgets everything at a reboot.
    return new AsyncEntry('Brivalto', 'key-protection', { linux: { store: 'secret-service' } })
  }
  const inTime = <T>(work: Promise<T>) => untilAborted(work, AbortSignal.timeout(STORE_TIMEOUT))
  return {
    read: async () => (await inTime((await entry()).getPassword())) ?? undefined,
    write: async (secret) => inTime((await entry()).setPassword(secret)),
  }
}
