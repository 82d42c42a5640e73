import type { ReactFlowInstance } from '@xyflow/react'
import { viewTransition } from './viewport.ts'

const MARGIN = 16

/** Pans the canvas until a panel on it is in view and clear of the toolbar. */
export function panIntoView(flow: Pick<ReactFlowInstance, 'getViewport' | 'setViewport'>, panel: Element) {
  const canvas = panel.closest('.react-flow')!
  const toolbar = canvas.querySelector('.react-flow__panel.canvas-toolbar')!
  const shift = shiftIntoView(
    panel.getBoundingClientRect(),
    canvas.getBoundingClientRect(),
    toolbar.getBoundingClientRect(),
  )
  const { x, y, zoom } = flow.getViewport()
  if (shift.x || shift.y) void flow.setViewport({ x: x + shift.x, y: y + shift.y, zoom }, viewTransition())
}

/** A panel that doesn't fit keeps its top and left edges in view. */
function shiftIntoView(panel: DOMRect, frame: DOMRect, toolbar: DOMRect) {
  const x = Math.max(Math.min(0, frame.right - MARGIN - panel.right), frame.left + MARGIN - panel.left)
  const isOverToolbar = panel.left + x < toolbar.right && panel.right + x > toolbar.left
  const bottom = (isOverToolbar ? toolbar.top : frame.bottom) - MARGIN
  const y = Math.min(0, Math.max(bottom - panel.bottom, frame.top + MARGIN - panel.top))
  return { x: Math.round(x), y: Math.round(y) }
}
