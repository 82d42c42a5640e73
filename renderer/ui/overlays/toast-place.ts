/**
 * What a person presses or writes in. A game and a page of the web are wholly theirs. A board's nodes don't count: there
 * may be thousands, and the board can be moved.
 */
const CONTROLS = `:is(a[href], button, summary, input, textarea, select, iframe, [data-native-view],
  [contenteditable="true"], [role="button"], [role="separator"]):not(.react-flow__viewport *)`
const STEP = 16
const MARGIN = 16

/** Moves the toasts to the nearest place where they cover no control, or as little of them as possible. */
export function placeToasts(list: HTMLElement) {
  const { x, y, width, height } = list.getBoundingClientRect()
  const controls = [...document.querySelectorAll(CONTROLS)].flatMap((control) => visibleRect(control, list))
  let best = { x, y, covered: coveredParts(controls, new DOMRect(x, y, width, height)), distance: 0 }
  for (let top = innerHeight - MARGIN - height; top >= MARGIN; top -= STEP) {
    for (let left = innerWidth - MARGIN - width; left >= MARGIN; left -= STEP) {
      const distance = Math.hypot(left - x, top - y)
      if (best.covered === 0 && distance >= best.distance) continue
      const covered = coveredParts(controls, new DOMRect(left, top, width, height))
      if (covered < best.covered || (covered === best.covered && distance < best.distance))
        best = { x: left, y: top, covered, distance }
    }
  }
  list.style.right = `${innerWidth - best.x - width}px`
  list.style.bottom = `${innerHeight - best.y - height}px`
}

/** Its rectangle, unless it is scrolled away or lies behind a dialog. */
function visibleRect(control: Element, list: HTMLElement): DOMRect[] {
  const rect = control.getBoundingClientRect()
  const top = document.elementFromPoint(rect.x + rect.width / 2, rect.y + rect.height / 2)
  return top && !list.contains(control) && (control.contains(top) || list.contains(top)) ? [rect] : []
}

/** 1 for each control that is covered whole, so that half a button counts more than the edge of a game. */
function coveredParts(controls: readonly DOMRect[], { left, right, top, bottom }: DOMRect): number {
  let sum = 0
  for (const rect of controls) {
    const width = Math.min(right, rect.right) - Math.max(left, rect.left)
    const height = Math.min(bottom, rect.bottom) - Math.max(top, rect.top)
    if (width > 0 && height > 0) sum += (width * height) / (rect.width * rect.height)
  }
  return sum
}
