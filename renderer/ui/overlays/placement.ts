export type Placement =
  | 'top'
  | 'top-start'
  | 'top-end'
  | 'bottom'
  | 'bottom-start'
  | 'bottom-end'
  | 'right'
  | 'right-start'

interface Size {
  width: number
  height: number
}

const WINDOW_MARGIN = 8

/** Where a floating element of this size goes beside its anchor, inside the window. */
export function placeBeside(anchor: DOMRect, size: Size, placement: Placement, gap: number, view: Size) {
  const above = anchor.top - size.height - gap
  const below = anchor.bottom + gap
  const [side, align] = placement.split('-')

  let top = side === 'top' ? above : side === 'bottom' ? below : anchor.top
  if (placement === 'right') top += (anchor.height - size.height) / 2
  let left = side === 'right' ? anchor.right + gap : anchor.left
  if (align === 'end') left = anchor.right - size.width
  if (side !== 'right' && !align) left += (anchor.width - size.width) / 2

  if (side === 'bottom' && top + size.height > view.height - WINDOW_MARGIN && above >= WINDOW_MARGIN)
    top = above
  if (side === 'top' && top < WINDOW_MARGIN) top = below
  top = clamp(top, WINDOW_MARGIN, view.height - WINDOW_MARGIN - size.height)
  left = clamp(left, WINDOW_MARGIN, view.width - WINDOW_MARGIN - size.width)

  // It grows out of the middle of its anchor.
  const originX = Math.round(clamp(anchor.left + anchor.width / 2 - left, 0, size.width))
  const originY = Math.round(clamp(anchor.top + anchor.height / 2 - top, 0, size.height))
  return { top, left, transformOrigin: `${originX}px ${originY}px` }
}

/** What doesn't fit keeps its beginning in view. */
function clamp(value: number, least: number, most: number) {
  return Math.max(least, Math.min(value, most))
}
