import { blobUrl } from '../../client/blob-url.ts'

export interface ImageLoadSnapshot {
  /** The image on show. */
  url?: string
  error?: string
  loading: boolean
}

/** Gives an image's bytes, or `undefined` when there is no image. */
export type ImageLoader = (signal: AbortSignal) => Promise<Blob | undefined>

interface Entry {
  snapshot: ImageLoadSnapshot
  listeners: Set<() => void>
  request?: AbortController
  revision?: unknown
  ready?: { blob: Blob; url: string }
}

export const IDLE_IMAGE: ImageLoadSnapshot = { loading: false }
export const LOADING_IMAGE: ImageLoadSnapshot = { loading: true }

/** These statuses mean that the image is gone. Any other failure may be temporary, so the old image stays. */
const GONE = [400, 401, 403, 404, 410]
const COMPARE_SLICE = 262_144

/** Images that need the service's token, by key. All users of a key share one load and one object URL. */
export class ImageLoaderStore {
  #entries = new Map<string, Entry>()

  read(key: string): ImageLoadSnapshot {
    return this.#entries.get(key)?.snapshot ?? LOADING_IMAGE
  }

  subscribe(key: string, listener: () => void): () => void {
    let entry = this.#entries.get(key)
    if (!entry) this.#entries.set(key, (entry = { snapshot: LOADING_IMAGE, listeners: new Set() }))
    entry.listeners.add(listener)
    return () => {
      entry.listeners.delete(listener)
      // A remounted component subscribes again in the same task and keeps its image.
      queueMicrotask(() => {
        if (entry.listeners.size > 0 || this.#entries.get(key) !== entry) return
        this.#entries.delete(key)
        entry.request?.abort()
        if (entry.ready) URL.revokeObjectURL(entry.ready.url)
      })
    }
  }

  /** Asks for a revision of an image that somebody shows. The old one stays on show meanwhile. */
  load(key: string, revision: unknown, loader: ImageLoader, force = false) {
    const entry = this.#entries.get(key)
    if (!entry || (!force && entry.request && entry.revision === revision)) return
    entry.request?.abort()
    const request = (entry.request = new AbortController())
    entry.revision = revision
    publish(entry, { url: entry.ready?.url, loading: true })
    void loadInto(entry, loader, request.signal)
  }
}

async function loadInto(entry: Entry, loader: ImageLoader, signal: AbortSignal) {
  let url: string | undefined
  try {
    const blob = await loader(signal)
    if (signal.aborted) return
    if (!blob) return show(entry, undefined)

    const { ready } = entry
    if (ready && (await blobsEqual(ready.blob, blob, signal))) {
      return publish(entry, { url: ready.url, loading: false })
    }
    if (signal.aborted) return
    url = await blobUrl(blob)
    if (ready) await decodeImage(url) // so that the exchange doesn't flicker
    if (signal.aborted) return
    show(entry, { blob, url })
  } catch (error) {
    if (signal.aborted) return
    const { message, status } = error as Error & { status?: number }
    if (status !== undefined && GONE.includes(status)) show(entry, undefined, message)
    else publish(entry, { url: entry.ready?.url, error: message, loading: false })
  } finally {
    if (url && entry.ready?.url !== url) URL.revokeObjectURL(url)
  }
}

function show(entry: Entry, ready: Entry['ready'], error?: string) {
  const before = entry.ready
  entry.ready = ready
  publish(entry, { url: ready?.url, error, loading: false })
  if (before) URL.revokeObjectURL(before.url)
}

function publish(entry: Entry, next: ImageLoadSnapshot) {
  const { url, error, loading } = entry.snapshot
  if (url === next.url && error === next.error && loading === next.loading) return
  entry.snapshot = next
  for (const listener of entry.listeners) listener()
}

async function decodeImage(url: string) {
  const image = new Image()
  image.src = url
  await image.decode()
}

/** False too when the comparison was cancelled. */
export async function blobsEqual(first: Blob, second: Blob, signal: AbortSignal): Promise<boolean> {
  if (first === second) return true
  if (first.size !== second.size || first.type !== second.type) return false
  for (let start = 0; start < first.size; start += COMPARE_SLICE) {
    if (signal.aborted) return false
    const slices = [first, second].map((blob) => blob.slice(start, start + COMPARE_SLICE).arrayBuffer())
    const [a, b] = (await Promise.all(slices)).map((bytes) => new Uint8Array(bytes))
    if (a!.some((byte, at) => byte !== b![at])) return false
  }
  return !signal.aborted
}
