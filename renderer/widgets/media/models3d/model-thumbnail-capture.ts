import type { ModelThumbnailQuery } from '#shared/media/providers-api.ts'
import { errorText } from '../../../client/api-error.ts'
import { opaqueBlobUrl } from '../../../client/blob-url.ts'
import { getModelThumbnail, putModelThumbnail } from '../../../client/requests/project-files.ts'
import { retainProjectFileUrl } from '../../../ui/images/shared-file-urls.ts'
import { queueModelLoad } from './model-load-queue.ts'
import type { ThumbnailCapture } from './model-preview.tsx'
import type { ModelViewer } from './model-viewer-module.ts'

/** What a thumbnail shows. Empty while there is nothing yet. */
export type ThumbnailView = { image?: string; model?: string; error?: string; capture?: ThumbnailCapture }
type Listener = (view: ThumbnailView) => void

/** The first frame may come before the model is drawn. */
const ATTEMPTS = 2
const ATTEMPT_PAUSE = 64
const PROBE_SIDE = 64

/**
 * Provides a 3D model's thumbnail to all its listeners: the stored one, else a frame captured from a viewer that one of
 * them mounts briefly. The frame is then stored.
 */
export class ModelThumbnailCapture implements ThumbnailCapture {
  readonly #query: ModelThumbnailQuery
  /** Each listener with its visibility, in subscription order. */
  readonly #listeners = new Map<Listener, boolean>()
  readonly #cancel = new AbortController()
  #view: ThumbnailView = {}
  #version?: string
  #viewer?: ModelViewer
  /** Set when capturing is impossible; every listener then shows the live model. */
  #isLive = false
  /** While it has a turn, no other model loads or is drawn for its picture. */
  #releaseTurn?: () => void
  #releaseFile = () => {}

  constructor(query: ModelThumbnailQuery) {
    this.#query = query
  }

  get isUnused() {
    return this.#listeners.size === 0
  }

  /** Adds a listener, or says that it came into sight or left it. */
  show(listener: Listener, visible: boolean) {
    this.#listeners.set(listener, visible)
    this.#publish()
  }

  leave(listener: Listener) {
    this.#listeners.delete(listener)
    this.#publish()
  }

  async start(projectId: string, path: string, revision: unknown) {
    const { signal } = this.#cancel
    try {
      const stored = await getModelThumbnail(this.#query, signal)
      this.#version = stored.version
      if (stored.image) {
        await this.#showImage(stored.image)
        return
      }
    } catch (error) {
      if (signal.aborted) return
      console.warn('Model thumbnail lookup failed', error)
    }
    if (signal.aborted) return
    this.#releaseTurn = queueModelLoad(() => void this.#openModel(projectId, path, revision))
  }

  capture(viewer: ModelViewer) {
    if (this.#view.image || this.#viewer === viewer || this.#cancel.signal.aborted) return
    this.#viewer = viewer
    const take = () =>
      void this.#takeFrame(viewer)
        .catch((error: unknown) => {
          if (this.#cancel.signal.aborted) return
          this.failed()
          console.warn('Could not cache model thumbnail', error)
        })
        .finally(() => this.settled())
    if (this.#releaseTurn) take()
    else this.#releaseTurn = queueModelLoad(take) // it was out of sight when it had loaded
  }

  settled() {
    this.#releaseTurn?.()
    this.#releaseTurn = undefined
  }

  failed() {
    this.settled()
    if (this.#isLive) return
    this.#isLive = true
    this.#publish()
  }

  dispose() {
    this.#cancel.abort()
    this.settled()
    this.#releaseFile()
    if (this.#view.image) URL.revokeObjectURL(this.#view.image)
  }

  async #openModel(projectId: string, path: string, revision: unknown) {
    const file = retainProjectFileUrl(projectId, path, revision)
    this.#releaseFile = file.release
    try {
      const model = await file.result
      if (!this.#cancel.signal.aborted) this.#change({ model })
    } catch (error) {
      this.settled()
      this.#releaseFile()
      if (!this.#cancel.signal.aborted) this.#change({ error: errorText(error) })
    }
  }

  async #takeFrame(viewer: ModelViewer) {
    const isCurrent = () => !this.#cancel.signal.aborted && this.#viewer === viewer
    for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
      if (attempt > 0) await new Promise((resolve) => setTimeout(resolve, ATTEMPT_PAUSE))
      if (!isCurrent()) return
      if (!viewer.isConnected || !viewer.modelIsVisible || document.hidden) {
        this.#viewer = undefined // it is tried again once the model is in sight
        return
      }
      // On a busy computer the viewer says that it has loaded before it has drawn.
      while (!shownCanvas(viewer) && isCurrent()) await new Promise(requestAnimationFrame)
      if (!isCurrent()) return
      const png = await pictureOf(viewer)
      if (!isCurrent()) return
      if (!(await this.#showImage(png, viewer))) continue

      this.#viewer = undefined
      if (this.#version !== undefined) await putModelThumbnail(this.#query, this.#version, png)
      return
    }
    if (isCurrent()) this.failed()
  }

  /** Returns false when the image is blank, or another viewer has taken over. */
  async #showImage(blob: Blob, viewer?: ModelViewer): Promise<boolean> {
    const url = opaqueBlobUrl(blob)
    try {
      const image = new Image()
      image.src = url
      await image.decode()
      this.#cancel.signal.throwIfAborted()
      if (viewer && (this.#viewer !== viewer || !hasVisiblePixels(image))) {
        URL.revokeObjectURL(url)
        return false
      }
    } catch (error) {
      URL.revokeObjectURL(url)
      throw error
    }
    this.#change({ image: url })
    this.#releaseFile()
    return true
  }

  #change(view: ThumbnailView) {
    this.#view = view
    this.#publish()
  }

  /** Only one of the listeners shows the model while its picture is taken. */
  #publish() {
    const chosen =
      [...this.#listeners].find(([, visible]) => visible)?.[0] ?? this.#listeners.keys().next().value
    for (const listener of this.#listeners.keys()) {
      if (this.#view.model === undefined) listener(this.#view)
      else if (listener === chosen) listener({ ...this.#view, capture: this })
      else listener(this.#isLive ? this.#view : {})
    }
  }
}

/** What the viewer shows: the canvas that all viewers share while it has that one, else a copy of its own. */
function shownCanvas({ shadowRoot }: ModelViewer) {
  const find = (selector: string) => shadowRoot!.querySelector<HTMLCanvasElement>(selector)
  return find('#webgl-canvas') ?? find('canvas.show')
}

/** The viewer's own `toBlob` may read the shared canvas while that shows another model. */
function pictureOf(viewer: ModelViewer): Promise<Blob> {
  const shown = shownCanvas(viewer)!
  const scale = shown.width / shown.offsetWidth // it is as large as the largest model on the page
  const [width, height] = [viewer.offsetWidth, viewer.offsetHeight].map((side) => Math.ceil(side * scale))
  const picture = new OffscreenCanvas(width!, height!)
  picture.getContext('2d')!.drawImage(shown, 0, 0)
  return picture.convertToBlob()
}

function hasVisiblePixels(image: HTMLImageElement) {
  const canvas = document.createElement('canvas')
  canvas.width = canvas.height = PROBE_SIDE
  const context = canvas.getContext('2d')
  if (!context) throw new Error('Could not inspect the model thumbnail')
  context.drawImage(image, 0, 0, PROBE_SIDE, PROBE_SIDE)
  const { data } = context.getImageData(0, 0, PROBE_SIDE, PROBE_SIDE)
  return data.some((value, at) => at % 4 === 3 && value > 0)
}
