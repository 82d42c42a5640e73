import { useNodesStore, useReactFlow, useViewportStore, type Node, type Viewport } from '@xyflow/react'
import { useEffect, useEffectEvent, useRef } from 'react'
import { FIT_PADDING } from './viewport.ts'

const SETTLE_TIME = 600
const LONGEST_FIT = 5000

interface InitialFitProps {
  /** The canvas may be shown. */
  onFitted: () => void
  onFinished?: (viewport: Viewport) => void
}

interface Fitting {
  fitted?: Viewport
  finished?: true
  settle?: ReturnType<typeof setTimeout>
  cap?: ReturnType<typeof setTimeout>
}

/** Fits the board again as pictures load and nodes change size, until that settles or the person moves the view. */
export function InitialFit({ onFitted, onFinished }: InitialFitProps) {
  const flow = useReactFlow()
  const sizes = useNodesStore(({ nodes }) => sizeSignature(nodes))
  const canvasSize = useViewportStore(({ width, height }) => (width && height ? `${width}x${height}` : ''))
  const fitting = useRef<Fitting>({})

  const show = useEffectEvent(onFitted)
  const finish = useEffectEvent(() => {
    const state = fitting.current
    if (state.finished) return
    state.finished = true
    stopTimers(state)
    if (state.fitted) onFinished?.(flow.getViewport())
  })

  useEffect(() => {
    const state = fitting.current
    if (state.finished || !sizes || !canvasSize) return
    if (state.fitted && !sameViewport(state.fitted, flow.getViewport())) return finish()

    let current = true
    void flow.fitView({ padding: FIT_PADDING, maxZoom: 1 }).then((succeeded) => {
      // Also for a superseded fit, or the next run would take its move for the person's.
      if (succeeded) state.fitted = flow.getViewport()
      if (!current) return
      show()
      if (!succeeded) return
      state.cap ??= setTimeout(() => finish(), LONGEST_FIT)
      clearTimeout(state.settle)
      state.settle = setTimeout(() => finish(), SETTLE_TIME)
    })
    return () => {
      current = false
    }
  }, [flow, sizes, canvasSize])

  useEffect(() => {
    const state = fitting.current
    return () => stopTimers(state)
  }, [])
  return null
}

/** Changes with any node's size; 0 while a node has none yet. */
function sizeSignature(nodes: Node[]) {
  let sum = 0
  for (const { measured } of nodes) {
    if (!measured?.width || !measured.height) return 0
    sum += measured.width * 7 + measured.height
  }
  return sum
}

function sameViewport(one: Viewport, other: Viewport) {
  return (
    Math.abs(one.x - other.x) <= 0.5 &&
    Math.abs(one.y - other.y) <= 0.5 &&
    Math.abs(one.zoom - other.zoom) <= 0.001
  )
}

function stopTimers({ settle, cap }: Fitting) {
  clearTimeout(settle)
  clearTimeout(cap)
}
