import { isFreeFocus } from '../../ui/behavior/lost-focus.ts'

const CANVAS = '.react-flow'
export const CANVAS_SURFACE = '.canvas-surface'

let activeCanvas: Element | undefined
/** Whether the last press or focus was on the active canvas, or in a menu or dialog of its own. */
let isTouched = false
let watchers = 0

/** Records which canvas is touched for as long as this one is mounted. Returns the function that forgets it. */
export function watchActiveCanvas(canvas: Element): () => void {
  watchers += 1
  document.addEventListener('pointerdown', record, true)
  document.addEventListener('focusin', record, true)
  return () => {
    if (activeCanvas && canvas.contains(activeCanvas)) {
      activeCanvas = undefined
      isTouched = false
    }
    if (--watchers > 0) return
    document.removeEventListener('pointerdown', record, true)
    document.removeEventListener('focusin', record, true)
  }
}

function record({ target }: Event) {
  if (!(target instanceof Element)) return
  const canvas = target.closest(CANVAS) ?? target.closest(CANVAS_SURFACE)?.querySelector(CANVAS)
  isTouched = Boolean(canvas)
  activeCanvas = canvas ?? activeCanvas
}

/** For a press or focus in the menus and dialogs of a canvas, which the page holds elsewhere. */
export function touchCanvas(surface: Element) {
  activeCanvas = surface.querySelector(CANVAS) ?? activeCanvas
  isTouched = true
}

/** Whether a key is meant for the canvas: it has the focus, or it was touched last and nothing has the focus. */
export function isForCanvas(surface: Element, target: EventTarget | null): boolean {
  if (isFreeFocus(target)) return isTouched && isActiveCanvas(surface) && !isCoveredByModal(surface)
  return target instanceof Element && surface.contains(target)
}

export function wasAnyCanvasTouched(): boolean {
  return activeCanvas !== undefined
}

/** Whether keys are meant for this canvas, or for the canvas inside this element. */
export function isActiveCanvas(canvas: Element): boolean {
  if (!isShownElement(canvas)) return false
  return !activeCanvas || !isShownElement(activeCanvas) || canvas.contains(activeCanvas)
}

export function isCoveredByModal(canvas: Element): boolean {
  return [...document.querySelectorAll('[aria-modal="true"]')].some(
    (modal) => isShownElement(modal) && !canvas.contains(modal),
  )
}

function isShownElement(element: Element) {
  return element.isConnected && !element.closest('[hidden], .dock-parking')
}
