import type { Box } from '../model/board-layout.ts'

/** In board units. */
const ALIGNMENT_THRESHOLD = 5
const SAME_GUIDE = 0.5

/** A line at `at` on one axis that runs from `from` to `to` on the other. */
export interface Guide {
  at: number
  from: number
  to: number
}

export interface Guides {
  vertical: Guide[]
  horizontal: Guide[]
}

/** Each node's visible body, relative to the node and in board units. Nodes that mark none take no part. */
export function measureAlignmentFrames(canvas: Element, zoom: number): Map<string, Box> {
  const frames = new Map<string, Box>()
  for (const node of canvas.querySelectorAll<HTMLElement>('.react-flow__node[data-id]')) {
    const frame = node.querySelector('[data-alignment-frame]')?.getBoundingClientRect()
    if (!frame) continue
    const origin = node.getBoundingClientRect()
    frames.set(node.dataset.id!, {
      x: (frame.x - origin.x) / zoom,
      y: (frame.y - origin.y) / zoom,
      width: frame.width / zoom,
      height: frame.height / zoom,
    })
  }
  return frames
}

/** For each edge and centre line of the dragged frame, a guide to the frame that lines up with it best. */
export function computeAlignmentGuides(dragged: Box, others: readonly Box[]): Guides | undefined {
  if (!hasArea(dragged)) return undefined
  const frames = others.filter(hasArea)
  const vertical = verticalGuides(dragged, frames)
  const horizontal = verticalGuides(transpose(dragged), frames.map(transpose))
  return vertical.length + horizontal.length > 0 ? { vertical, horizontal } : undefined
}

function verticalGuides(dragged: Box, frames: Box[]) {
  const guides: Guide[] = []
  for (const anchor of anchors(dragged)) {
    const [best] = frames
      .flatMap((frame) =>
        anchors(frame)
          .filter((at) => Math.abs(at - anchor) <= ALIGNMENT_THRESHOLD)
          .map((at) => ({ frame, at, offset: Math.abs(at - anchor), distance: distance(dragged, frame) })),
      )
      .sort((one, other) => one.offset - other.offset || one.distance - other.distance)
    if (!best) continue

    const from = Math.min(dragged.y, best.frame.y)
    const to = Math.max(dragged.y + dragged.height, best.frame.y + best.frame.height)
    const same = guides.find(({ at }) => Math.abs(at - best.at) <= SAME_GUIDE)
    if (same) Object.assign(same, { from: Math.min(same.from, from), to: Math.max(same.to, to) })
    else guides.push({ at: best.at, from, to })
  }
  return guides
}

function anchors({ x, width }: Box) {
  return [x, x + width / 2, x + width]
}

function distance(one: Box, other: Box) {
  return Math.hypot(
    one.x + one.width / 2 - other.x - other.width / 2,
    one.y + one.height / 2 - other.y - other.height / 2,
  )
}

function transpose({ x, y, width, height }: Box): Box {
  return { x: y, y: x, width: height, height: width }
}

function hasArea({ x, y, width, height }: Box) {
  return Number.isFinite(x + y + width + height) && width > 0 && height > 0
}
