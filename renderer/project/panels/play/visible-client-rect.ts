import type { NativeViewLayout } from '#shared/desktop/bridge.ts'

const CLIPPING = ['auto', 'scroll', 'hidden', 'clip']
const OVERLAYS =
  '[aria-modal="true"], [role="dialog"], [role="menu"], [role="listbox"], [role="alert"], [role="tooltip"], [data-native-preview-overlay]'

/** The part of an element that is on screen, and whether anything in the page covers it. */
export function visibleClientRect(element: HTMLElement, wanted: boolean): NativeViewLayout {
  const rect = element.getBoundingClientRect()
  let left = Math.max(rect.left, 0)
  let top = Math.max(rect.top, 0)
  let right = Math.min(rect.right, innerWidth)
  let bottom = Math.min(rect.bottom, innerHeight)
  for (let around = element.parentElement; around; around = around.parentElement) {
    const { overflowX, overflowY } = getComputedStyle(around)
    const clip = around.getBoundingClientRect()
    if (CLIPPING.includes(overflowX)) [left, right] = [Math.max(left, clip.left), Math.min(right, clip.right)]
    if (CLIPPING.includes(overflowY)) [top, bottom] = [Math.max(top, clip.top), Math.min(bottom, clip.bottom)]
  }
  const isOverlapped = (overlay: Element) => {
    const over = overlay.getBoundingClientRect()
    if (over.width === 0 || over.height === 0 || getComputedStyle(overlay).visibility === 'hidden')
      return false
    if (overlay.ariaModal === 'true') return true
    return over.left < right && over.right > left && over.top < bottom && over.bottom > top
  }
  const isInView = wanted && element.isConnected && right > left && bottom > top
  return {
    bounds: { x: left, y: top, width: Math.max(right - left, 0), height: Math.max(bottom - top, 0) },
    visible: isInView && ![...document.querySelectorAll(OVERLAYS)].some(isOverlapped),
  }
}
