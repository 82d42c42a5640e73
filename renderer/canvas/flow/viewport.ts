import { useReactFlow, useReactFlowStoreApi, type Viewport, type XYPosition } from '@xyflow/react'
import { useEffect } from 'react'
import { clamp } from '../model/board-layout.ts'

export const MIN_ZOOM = 0.1
export const MAX_ZOOM = 2
export const FIT_PADDING = '8%'
const ZOOMED_OUT_BELOW = 0.5
/** In powers of two. */
const MARKED_ZOOM_STEP = 0.5
const ZOOM_REST = 120

/** Zoom exponent per unit of a wheel event, by its `deltaMode`: pixels, lines, pages. */
const WHEEL_STEPS = [0.002, 0.05, 1]

/** How long a move of the view takes. */
export function viewTransition(): { duration: number } {
  return { duration: matchMedia('(prefers-reduced-motion: reduce)').matches ? 0 : 200 }
}

/** Gives a function for the board point at the centre of the canvas. */
export function useViewCenter(): () => XYPosition | undefined {
  const flow = useReactFlow()
  const { optionsStore } = useReactFlowStoreApi()
  return () => {
    const box = optionsStore.getState().domNode?.getBoundingClientRect()
    return box && flow.screenToFlowPosition({ x: box.x + box.width / 2, y: box.y + box.height / 2 })
  }
}

/** Zooms so that the board point under the pointer stays there. */
export function zoomAtPoint(
  { x, y, zoom }: Viewport,
  point: XYPosition,
  { deltaY, deltaMode }: Pick<WheelEvent, 'deltaY' | 'deltaMode'>,
  isMac: boolean,
): Viewport {
  const exponent = -deltaY * WHEEL_STEPS[deltaMode]! * (isMac ? 10 : 1)
  const next = clamp(zoom * 2 ** exponent, MIN_ZOOM, MAX_ZOOM)
  const ratio = next / zoom
  return { x: point.x - (point.x - x) * ratio, y: point.y - (point.y - y) * ratio, zoom: next }
}

/** The library ignores all wheel events over a scrollable field, a pinch included. */
export function PinchZoomInNoWheel({ canvas }: { canvas: HTMLElement }) {
  const flow = useReactFlow()
  useEffect(() => {
    const zoom = (event: WheelEvent) => {
      if (!event.ctrlKey || !(event.target as Element).closest('.nowheel')) return
      event.preventDefault()
      const box = canvas.getBoundingClientRect()
      const point = { x: event.clientX - box.x, y: event.clientY - box.y }
      void flow.setViewport(
        zoomAtPoint(flow.getViewport(), point, event, navigator.platform.startsWith('Mac')),
      )
    }
    canvas.addEventListener('wheel', zoom, { passive: false, capture: true })
    return () => canvas.removeEventListener('wheel', zoom, true)
  }, [canvas, flow])
  return null
}

/** Tells the style sheets the zoom, without drawing any node again. */
export function ZoomLevelMarker({ canvas }: { canvas: HTMLElement }) {
  const { viewportStore } = useReactFlowStoreApi()
  useEffect(() => {
    let marked = NaN
    let settling: ReturnType<typeof setTimeout> | undefined
    const mark = (zoom: number) => {
      marked = zoom
      canvas.style.setProperty('--canvas-zoom', String(zoom))
      canvas.toggleAttribute('data-zoomed-out', zoom < ZOOMED_OUT_BELOW)
    }
    mark(viewportStore.getState().transform[2])
    // A new value restyles every element of every node, so a pinch follows in steps and is exact once it rests.
    const unsubscribe = viewportStore.subscribe(({ transform: [, , zoom] }) => {
      clearTimeout(settling)
      if (Math.abs(Math.log2(zoom / marked)) > MARKED_ZOOM_STEP) mark(zoom)
      else if (zoom !== marked) settling = setTimeout(() => mark(zoom), ZOOM_REST)
    })
    return () => {
      clearTimeout(settling)
      unsubscribe()
    }
  }, [canvas, viewportStore])
  return null
}
