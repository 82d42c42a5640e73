const CANVAS = '.react-flow'
export const CANVAS_SURFACE = '.canvas-surface'

let activeCanvas: Element | undefined
let watchers = 0

/** Records which canvas is touched for as long as this one is mounted. Returns the function that forgets it. */
export function watchActiveCanvas(canvas: Element): () => void {
  watchers += 1
  document.addEventListener('pointerdown', record, true)
  document.addEventListener('focusin', record, true)
  return () => {
    if (activeCanvas && canvas.contains(activeCanvas)) activeCanvas = undefined
    if (--watchers > 0) return
    document.removeEventListener('pointerdown', record, true)
    document.removeEventListener('focusin', record, true)
  }
}

function record({ target }: Event) {
  if (!(target instanceof Element)) return
  activeCanvas =
    target.closest(CANVAS) ?? target.closest(CANVAS_SURFACE)?.querySelector(CANVAS) ?? activeCanvas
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
