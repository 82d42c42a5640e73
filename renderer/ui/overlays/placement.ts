import { autoUpdate, flip, offset, shift, useFloating, type Middleware } from '@floating-ui/react'
import { useLayoutEffect, type CSSProperties, type RefObject } from 'react'

export type Placement =
  | 'top'
  | 'top-start'
  | 'top-end'
  | 'bottom'
  | 'bottom-start'
  | 'bottom-end'
  | 'right'
  | 'right-start'
  | 'left-start'

export type ElementRef = RefObject<HTMLElement | null>

const GAP = 6
const WINDOW_MARGIN = 8

/** The style that puts a floating element beside its anchor, inside the window, and keeps it there as the anchor moves. */
export function usePopoverPosition(
  open: boolean,
  anchor: ElementRef,
  floating: ElementRef,
  placement: Placement,
  gap = GAP,
): CSSProperties {
  const { x, y, isPositioned, middlewareData, refs } = useFloating({
    open,
    placement,
    strategy: 'fixed',
    middleware: [
      offset(gap),
      flip({
        padding: WINDOW_MARGIN,
        crossAxis: false,
        flipAlignment: false,
        fallbackStrategy: 'initialPlacement',
      }),
      shift({ padding: WINDOW_MARGIN, crossAxis: true }),
      transformOrigin,
    ],
    // Checked every frame: no event reports an anchor that a transform moves, as on a panned canvas.
    whileElementsMounted: (reference, element, update) =>
      autoUpdate(reference, element, update, { animationFrame: true }),
  })
  useLayoutEffect(() => {
    refs.setPositionReference(open ? lastKnownPlace(anchor) : null)
    refs.setFloating(open ? floating.current : null)
  }, [open, anchor, floating, refs])

  if (!open || !isPositioned) return { top: 0, left: 0, opacity: 0 }
  return { top: y, left: x, transformOrigin: middlewareData.transformOrigin?.value }
}

/** An anchor that is hidden or removed measures as the window's corner; the floating element stays where it was. */
function lastKnownPlace(anchor: ElementRef) {
  let place = new DOMRect()
  return {
    getBoundingClientRect() {
      if (anchor.current?.getClientRects().length) place = anchor.current.getBoundingClientRect()
      return place
    },
  }
}

/** Makes the opening animation grow out of the middle of the anchor. */
const transformOrigin: Middleware = {
  name: 'transformOrigin',
  fn({ x, y, rects: { reference, floating } }) {
    const within = (value: number, size: number) => Math.round(Math.max(0, Math.min(value, size)))
    const left = within(reference.x + reference.width / 2 - x, floating.width)
    const top = within(reference.y + reference.height / 2 - y, floating.height)
    return { data: { value: `${left}px ${top}px` } }
  },
}
