import type { NativeViewLayout } from '#shared/desktop/bridge.ts'
import { opaqueBlobUrl } from '../../../client/blob-url.ts'
import { visibleClientRect } from './visible-client-rect.ts'

/** How long a capture taken at the press on a menu counts as current. */
const STILL_FRESH_MS = 1500
/** The longest that a menu waits for the capture. */
const STILL_WAIT_MS = 500

interface NativeViewOperations {
  capture: () => Promise<Uint8Array<ArrayBuffer>>
  layout: (layout: NativeViewLayout) => Promise<unknown>
  detach: () => Promise<unknown>
}

/**
 * Keeps the shell's native view positioned over its element. The view covers the page, so before a menu or dialog opens
 * over it, it is swapped for a still image.
 */
export class NativeViewOcclusion {
  #element: HTMLElement
  #operations: NativeViewOperations
  #showStill: (url: string | undefined) => void
  #wanted = false
  #last: NativeViewLayout | undefined
  #still: string | undefined
  #taken: { at: number; url: Promise<string | undefined> } | undefined
  #frame: number | undefined
  #ended = new AbortController()

  constructor(
    element: HTMLElement,
    operations: NativeViewOperations,
    showStill: (url: string | undefined) => void,
  ) {
    this.#element = element
    this.#operations = operations
    this.#showStill = showStill
    this.#listen()
  }

  set wanted(wanted: boolean) {
    this.#wanted = wanted
    this.synchronize()
  }

  readonly synchronize = () => {
    const before = this.#last
    const next = visibleClientRect(this.#element, this.#wanted)
    if (before && isSameLayout(before, next)) return
    this.#last = next
    if (next.visible) this.#replaceStill(undefined)
    if (before?.visible && this.#wanted && !next.visible) void this.#hideBehindStill(next)
    else this.#apply(next)
  }

  end() {
    this.#ended.abort()
    if (this.#frame !== undefined) cancelAnimationFrame(this.#frame)
    this.#dropTaken()
    this.#replaceStill(undefined)
    this.#operations.detach().catch(ignore)
  }

  async #hideBehindStill(layout: NativeViewLayout) {
    const isFresh = this.#taken && performance.now() - this.#taken.at < STILL_FRESH_MS
    if (!isFresh) this.#takeStill()
    const { url } = this.#taken!
    this.#taken = undefined
    const wait = new Promise<'late'>((resolve) => setTimeout(resolve, STILL_WAIT_MS, 'late'))
    const still = await Promise.race([url, wait])
    const isCurrent = () => this.#last === layout && !this.#ended.signal.aborted
    if (still === 'late') void url.then(release)
    else if (isCurrent()) this.#replaceStill(still)
    else release(still)
    await nextFrame()
    await nextFrame() // the picture is on screen by now
    if (isCurrent()) this.#apply(layout)
  }

  #apply(layout: NativeViewLayout) {
    if (this.#last === layout) this.#operations.layout(layout).catch(ignore)
  }

  #takeStill() {
    this.#dropTaken()
    this.#taken = { at: performance.now(), url: this.#capture() }
  }

  #dropTaken() {
    void this.#taken?.url.then(release)
    this.#taken = undefined
  }

  async #capture() {
    const bytes = await this.#operations.capture().catch(ignore)
    if (!bytes?.byteLength) return undefined
    const url = opaqueBlobUrl(new Blob([bytes], { type: 'image/jpeg' }))
    const image = new Image()
    image.src = url
    await image.decode().catch(ignore)
    return url
  }

  #replaceStill(still: string | undefined) {
    if (still === this.#still) return
    release(this.#still)
    this.#still = still
    this.#showStill(still)
  }

  #listen() {
    const { signal } = this.#ended
    const schedule = () => {
      this.#frame ??= requestAnimationFrame(() => {
        this.#frame = undefined
        this.synchronize()
      })
    }
    const resized = new ResizeObserver(schedule)
    for (let each: HTMLElement | null = this.#element; each; each = each.parentElement) resized.observe(each)
    const changed = new MutationObserver(schedule)
    changed.observe(document.documentElement, {
      subtree: true,
      childList: true,
      attributeFilter: ['style', 'class', 'hidden', 'aria-hidden', 'aria-modal'],
    })
    signal.addEventListener('abort', () => {
      resized.disconnect()
      changed.disconnect()
    })
    // An animated overlay may overlap the game only once its animation has ended.
    for (const event of ['resize', 'scroll', 'transitionend', 'animationend'])
      window.addEventListener(event, schedule, { capture: true, signal })

    const prepareStill = ({ target }: Event) => {
      if (this.#last?.visible && target instanceof Element && this.#mayOpenMenu(target)) this.#takeStill()
    }
    document.addEventListener('pointerdown', prepareStill, { capture: true, signal })
    document.addEventListener(
      'keydown',
      (event) => ['Enter', ' ', 'ArrowDown'].includes(event.key) && prepareStill(event),
      { capture: true, signal },
    )
  }

  #mayOpenMenu(target: Element) {
    const button = target.closest('button, [role="button"], [role="menuitem"], [role="combobox"]')
    if (!button || this.#element.contains(target)) return false
    return !button.closest('[role="tablist"]') || button.ariaHasPopup !== null
  }
}

function isSameLayout(one: NativeViewLayout, other: NativeViewLayout) {
  const [a, b] = [one.bounds, other.bounds]
  return (
    one.visible === other.visible &&
    a.x === b.x &&
    a.y === b.y &&
    a.width === b.width &&
    a.height === b.height
  )
}

function nextFrame() {
  return new Promise((resolve) => requestAnimationFrame(resolve))
}

function release(url: string | undefined) {
  if (url) URL.revokeObjectURL(url)
}

/** The view is gone or busy; the next change of the page tries again. */
function ignore(): undefined {}
