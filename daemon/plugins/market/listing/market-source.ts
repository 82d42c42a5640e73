import { createHash, subtle } from 'node:crypto'
import { readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { parseJson } from '#shared/core/parse-json.ts'
import { asRecord } from '#shared/core/record.ts'
import { writeFileAtomic } from '../../../core/files/atomic-file.ts'
import { readLimited } from '../../../core/network/read-limited.ts'
import { silenceLimit } from '../../../core/network/silence-limit.ts'

const POINTER_MAX_BYTES = 4096
const INDEX_MAX_BYTES = 32 * 1024 * 1024
/** Without data: a slow line takes long for an index, and for many pictures at once. */
const REQUEST_TIMEOUT_MS = 15_000
export const REFRESH_MS = 30 * 60_000
const RETRY_MS = 2 * 60_000
const FRESH_MS = 60_000

export interface MarketNetwork {
  /** Fails on a network error, an unsuccessful status, a timeout or a body over `maxBytes`. */
  read(url: string, maxBytes: number): Promise<Buffer>
  now(): number
}

interface MarketSourceOptions<Index> {
  /** The pointer's address. It names the current index file by its SHA-256, so a check reads only a few bytes. */
  url: string
  /** The copy on disk; see `indexCopyFile`. */
  file: string
  network: MarketNetwork
  /** Where an earlier release kept the copy. */
  legacy?: string
  valid: (value: unknown) => value is Index
}

/** Keeps one index current, and serves the last good copy while the network fails. Reads only when it is asked. */
export class MarketSource<Index> {
  readonly url: string
  /** The last read failed, so the index may be out of date. */
  stale = false
  #options: MarketSourceOptions<Index>
  #index: { digest: string; data: Index } | undefined
  #checkedAt = -Infinity
  #refreshing: Promise<void> | undefined
  #saved: Promise<void> | undefined

  constructor(options: MarketSourceOptions<Index>) {
    this.url = options.url
    this.#options = options
  }

  /** Waits for the network only when there is no copy at all. Never fails. */
  async current(): Promise<Index | undefined> {
    await (this.#saved ??= this.#loadCopy())
    if (this.#age() >= (this.stale ? RETRY_MS : REFRESH_MS)) {
      const attempt = this.#refresh()
      if (!this.#index) await attempt
    }
    return this.#index?.data
  }

  /** Whether the index is what the market says now; reads first unless it just has. Never fails. */
  async fresh(maxAgeMs = FRESH_MS): Promise<boolean> {
    await (this.#saved ??= this.#loadCopy())
    if (this.stale || this.#age() >= maxAgeMs) await this.#refresh()
    return !this.stale && this.#index !== undefined
  }

  #age() {
    return this.#options.network.now() - this.#checkedAt
  }

  async #loadCopy() {
    const { file, legacy, valid } = this.#options
    const read = (path?: string) => (path ? readFile(path).catch(() => undefined) : undefined)
    const bytes = (await read(file)) ?? (await read(legacy))
    if (!bytes) return
    const hashing = sha256(bytes) // runs beside the parsing
    const data = parseJson(bytes.toString())
    if (valid(data)) this.#index = { digest: await hashing, data }
  }

  #refresh() {
    return (this.#refreshing ??= this.#download()
      .then(
        () => void (this.stale = false),
        () => void (this.stale = true),
      )
      .finally(() => {
        this.#checkedAt = this.#options.network.now()
        this.#refreshing = undefined
      }))
  }

  async #download() {
    const { url, file, legacy, network, valid } = this.#options
    const { latest } = asRecord(JSON.parse((await network.read(url, POINTER_MAX_BYTES)).toString()))
    const [name, digest] = (typeof latest === 'string' && /^index\.([0-9a-f]{64})\.json$/.exec(latest)) || []
    if (!name || !digest) throw new Error('The index pointer is malformed')
    if (digest === this.#index?.digest) return

    const bytes = await network.read(new URL(name, url).href, INDEX_MAX_BYTES)
    if ((await sha256(bytes)) !== digest) throw new Error("The index doesn't match its checksum")
    const data: unknown = JSON.parse(bytes.toString())
    if (!valid(data)) throw new Error('The index is malformed')
    await writeFileAtomic(file, bytes, { mode: 0o666 })
    if (legacy) await rm(legacy, { force: true }).catch(() => {})
    this.#index = { digest, data }
  }
}

/** One file per address keeps the copies of different markets apart. */
export function indexCopyFile(folder: string, url: string): string {
  return join(folder, `market-index-${createHash('sha256').update(url).digest('hex').slice(0, 16)}.json`)
}

/** The `read` of a `MarketNetwork`. */
export async function readFromMarket(
  request: typeof fetch,
  url: string,
  {
    maxBytes,
    redirect = 'follow',
    timeoutMs = REQUEST_TIMEOUT_MS,
  }: { maxBytes: number; redirect?: 'follow' | 'error'; timeoutMs?: number },
): Promise<Buffer> {
  const { signal, moved } = silenceLimit(timeoutMs)
  const response = await request(url, { redirect, signal })
  if (response.ok) return readLimited(response, maxBytes, moved)
  await response.body?.cancel()
  throw new Error(`HTTP ${response.status}`)
}

/** HTTPS, or plain HTTP to a market on this computer. */
export function isIndexUrl(value: string): boolean {
  const url = URL.parse(value)
  if (url?.protocol === 'http:') return url.hostname === '127.0.0.1' || url.hostname === 'localhost'
  return url?.protocol === 'https:'
}

/** The address of an image that an index names, always below the index's own folder. */
export function indexImage(indexUrl: string, file: string): string | undefined {
  return isIndexImagePath(file) ? new URL(file, indexUrl).href : undefined
}

export function isIndexImagePath(file: string): boolean {
  return file.length <= 500 && /^[\w.-]+(?:\/[\w.-]+)*$/.test(file) && !/(?:^|\/)\.\.?(?:\/|$)/.test(file)
}

/** Off the event loop. */
async function sha256(bytes: Buffer) {
  return Buffer.from(await subtle.digest('SHA-256', bytes as Buffer<ArrayBuffer>)).toString('hex')
}
