import type { BrowserStore } from './browser-store.ts'
import { BrivaltoError, jsonText } from './errors.ts'
import type { CloudConfig } from './manifest.ts'
import { LIMITS, type SaveRecord } from './protocol.ts'
import { checkName, gameUrl, request, type Session } from './session.ts'

type Records = Record<string, SaveRecord>

const GUEST = 'guest'
const UPLOAD_DELAY = 500
const RETRY_DELAY = 10_000

/** A player's saves. Each lands in the browser at once, and on the game service when that can be reached. */
export class Saves {
  #session: Session
  #store: BrowserStore
  #cloud: CloudConfig | undefined
  #firstSync: Promise<unknown> | undefined
  #lastSync: Promise<unknown> = Promise.resolve()
  /** When each save was last changed on the service, as far as this page knows; per token. */
  #remote: { token: string; times: Map<string, number> } | undefined
  #timer: ReturnType<typeof setTimeout> | undefined

  constructor(session: Session, store: BrowserStore, cloud: CloudConfig | undefined) {
    this.#session = session
    this.#store = store
    this.#cloud = cloud
    session.changed.add(() => (this.#firstSync = undefined))
  }

  /** The saved value, or `undefined`. The first read waits for the service, if that answers. */
  async get<Value = unknown>(key: string): Promise<Value | undefined> {
    checkName(key, 'A save key')
    await (this.#firstSync ??= this.sync())
    return this.#read()[key]?.value as Value | undefined
  }

  async keys(): Promise<string[]> {
    await (this.#firstSync ??= this.sync())
    return savedKeys(this.#read())
  }

  /** Resolves once the browser has the value. */
  async set(key: string, value: unknown): Promise<void> {
    const text = jsonText(value)
    if (text === undefined) throw new BrivaltoError('invalid_request', 'A save must be a JSON value.')
    if (text.length > LIMITS.save)
      throw new BrivaltoError('too_large', `A save holds at most ${LIMITS.save} characters of JSON.`)
    this.#change(key, value)
  }

  async remove(key: string): Promise<void> {
    this.#change(key, undefined)
  }

  /** Exchanges changes with the service now. Returns whether it has them all; otherwise it is tried again later. */
  sync(): Promise<boolean> {
    this.#remote = undefined
    return this.#upload()
  }

  #upload() {
    const syncing = this.#lastSync.then(() => this.#exchange())
    this.#lastSync = syncing
    return syncing
  }

  #change(key: string, value: unknown) {
    checkName(key, 'A save key')
    const records = this.#read()
    records[key] = { value, updatedAt: Math.max(Date.now(), (records[key]?.updatedAt ?? 0) + 1) }
    const keys = savedKeys(records)
    const size = keys.reduce((sum, name) => sum + JSON.stringify(records[name]!.value).length, 0)
    if (value !== undefined && (keys.length > LIMITS.saveKeys || size > LIMITS.saves)) {
      const limit = `${LIMITS.saveKeys} saves of ${LIMITS.saves} characters together`
      throw new BrivaltoError('storage_full', `A player keeps at most ${limit}.`)
    }
    const isStored = this.#write(records)
    this.#syncIn(UPLOAD_DELAY)
    if (!isStored) throw new BrivaltoError('storage_full', "The browser's storage is full.")
  }

  async #exchange() {
    const cloud = this.#cloud
    if (!cloud) return false
    try {
      await this.#session.asPlayer(cloud, async ({ token }) => {
        const owner = this.#owner
        let remote = this.#remote
        if (remote?.token !== token) {
          const { saves } = await request<{ saves: Records }>(gameUrl(cloud, 'saves'), { token })
          this.#merge(owner, saves)
          const times = new Map(Object.entries(saves).map(([key, { updatedAt }]) => [key, updatedAt]))
          remote = this.#remote = { token, times }
        }
        const { times } = remote
        // Removals go first, since they make room.
        const changed = Object.entries(this.#read(owner))
          .filter(([key, { updatedAt }]) => updatedAt > (times.get(key) ?? 0))
          .sort(([, a], [, b]) => Number('value' in a) - Number('value' in b))
        for (const [key, body] of changed) {
          const kept = await request<SaveRecord>(gameUrl(cloud, `saves/${key}`), {
            method: 'PUT',
            body,
            token,
          })
          this.#merge(owner, { [key]: kept })
          times.set(key, kept.updatedAt)
        }
      })
      return true
    } catch (error) {
      if (error instanceof BrivaltoError && error.code === 'network') this.#syncIn(RETRY_DELAY)
      return false
    }
  }

  #merge(owner: string, remote: Records) {
    const records = this.#read(owner)
    for (const [key, record] of Object.entries(remote)) {
      if (record.updatedAt > (records[key]?.updatedAt ?? 0)) records[key] = record
    }
    // An account without saves takes over what was played here as a guest.
    if (owner !== GUEST && Object.keys(records).length === 0) {
      Object.assign(records, this.#read(GUEST))
    }
    this.#write(records, owner)
  }

  /** An earlier wish stands, so that a game that saves all the time still uploads. */
  #syncIn(delay: number) {
    if (!this.#cloud || this.#timer !== undefined) return
    this.#timer = setTimeout(() => {
      this.#timer = undefined
      void this.#upload()
    }, delay)
  }

  get #owner() {
    return this.#session.account?.user.id ?? GUEST
  }

  /** Without a prototype, since a save may be called "constructor". */
  #read(owner = this.#owner): Records {
    return Object.assign(Object.create(null), this.#store.get<Records>(`saves:${owner}`))
  }

  #write(records: Records, owner = this.#owner) {
    return this.#store.set(`saves:${owner}`, records)
  }
}

function savedKeys(records: Records) {
  return Object.keys(records).filter((key) => records[key]!.value !== undefined)
}
