import { createContext, use, useState, type ReactNode } from 'react'
import { ImageLoaderStore } from '../../ui/images/image-loader-store.ts'

const MAX_READS = 4
/** A larger picture would evict many small ones. */
const MAX_CACHED_BLOB = 262_144
const MAX_CACHED_BLOBS = 96
const MAX_CACHED_BYTES = 4_194_304

/** Reads the small pictures of a grid: a few at a time, and those that were shown last from memory. */
export class ThumbnailReader {
  readonly previews = new ImageLoaderStore()
  /** The least recently used first. */
  readonly #cache = new Map<string, Blob>()
  #cachedBytes = 0
  #running = 0
  readonly #waiting: (() => void)[] = []

  async read(key: string, signal: AbortSignal, load: () => Promise<Blob>): Promise<Blob> {
    signal.throwIfAborted()
    const cached = this.#cache.get(key)
    if (cached) {
      this.#cache.delete(key)
      this.#cache.set(key, cached)
      return cached
    }
    await this.#enter(signal)
    try {
      signal.throwIfAborted()
      const blob = await load()
      signal.throwIfAborted()
      this.#keep(key, blob)
      return blob
    } finally {
      const next = this.#waiting.shift()
      if (next) next()
      else this.#running -= 1
    }
  }

  /** Waits for a free slot. A finishing read hands its slot to the next. */
  async #enter(signal: AbortSignal) {
    if (this.#running < MAX_READS) {
      this.#running += 1
      return
    }
    await new Promise<void>((resolve, reject) => {
      const enter = () => {
        signal.removeEventListener('abort', leave)
        resolve()
      }
      const leave = () => {
        this.#waiting.splice(this.#waiting.indexOf(enter), 1)
        reject(signal.reason as Error)
      }
      this.#waiting.push(enter)
      signal.addEventListener('abort', leave, { once: true })
    })
  }

  #keep(key: string, blob: Blob) {
    if (blob.size === 0 || blob.size > MAX_CACHED_BLOB || this.#cache.has(key)) return
    this.#cache.set(key, blob)
    this.#cachedBytes += blob.size
    for (const [oldest, { size }] of this.#cache) {
      if (this.#cachedBytes <= MAX_CACHED_BYTES && this.#cache.size <= MAX_CACHED_BLOBS) return
      this.#cache.delete(oldest)
      this.#cachedBytes -= size
    }
  }
}

const ThumbnailReaderContext = createContext<ThumbnailReader | undefined>(undefined)

/** All thumbnails inside share one reader. */
export function ThumbnailReaderProvider({ children }: { children: ReactNode }) {
  const [reader] = useState(() => new ThumbnailReader())
  return <ThumbnailReaderContext value={reader}>{children}</ThumbnailReaderContext>
}

export function useThumbnailReader(): ThumbnailReader {
  const shared = use(ThumbnailReaderContext)
  const [own] = useState(() => new ThumbnailReader())
  return shared ?? own
}
