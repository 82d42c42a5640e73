interface Span {
  top: number
  bottom: number
}

const GAP = 6
const MARGIN = 12
const LEAST = 84
const MOST = 400

type MenuPlace = { maxHeight: number } & (
  | { side: 'above' | 'below' }
  /** Over the box, where neither side has room. `top` is in the window. */
  | { side: 'inside'; top: number }
)

/** Where the suggestions go beside the prompt box, and how high they may be. */
export function placeMenu(
  box: Span,
  bounds: Span,
  contentHeight: number,
  preferred: 'above' | 'below',
): MenuPlace {
  const room = {
    above: Math.max(box.top - bounds.top - MARGIN, 0),
    below: Math.max(bounds.bottom - box.bottom - MARGIN, 0),
  }
  if (room.above < LEAST && room.below < LEAST) {
    const top = Math.max(bounds.top, box.top)
    return { side: 'inside', top: top + GAP, maxHeight: Math.min(MOST, bounds.bottom - MARGIN - top) }
  }
  const wanted = Math.min(Math.max(contentHeight, LEAST), MOST)
  const other = preferred === 'above' ? 'below' : 'above'
  const fits = room[preferred] >= wanted || (room[other] < wanted && room[preferred] >= room[other])
  const side = fits ? preferred : other
  return { side, maxHeight: Math.min(MOST, room[side]) }
}
