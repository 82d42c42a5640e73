/*
 * Draws the line between two connected nodes and, in its middle, a scissors button that
 * disconnects them. useEdgeHover turns pointer and focus events into a delayed hover state, and
 * ReferenceEdge reads that state together with the selection. The button also needs the
 * interaction context to allow disconnecting the target node.
 */
import { BaseEdge, EdgeLabelRenderer, getBezierPath, type EdgeProps } from '@xyflow/react'
import { use, useEffect, useRef, useState } from 'react'
import { t } from '../../../i18n/translate.ts'
import { ScissorsIcon } from '../../../ui/icons/icon-set.tsx'
import { IconButton } from '../../../ui/kit/button.tsx'
import { CanvasInteractionContext } from '../../flow/interaction-context.ts'
import './chrome.css'
import './texts.ts'

const READY_AFTER = 300
/** Long enough to move from the line onto its button. */
const IDLE_AFTER = 250

export function ReferenceEdge(edge: EdgeProps) {
  const { id, target, selected, style, markerEnd } = edge
  const { disconnect, canDisconnect } = use(CanvasInteractionContext)
  const { hover, enter, leave } = useEdgeHover()
  const [path, x, y] = getBezierPath(edge)
  // The line is highlighted at once while waiting, but the button needs `ready` or a selection, so
  // merely crossing a line does not flash a button.
  const isActive = selected || hover !== 'idle'
  return (
    <g onPointerEnter={enter} onPointerLeave={leave}>
      <BaseEdge
        path={path}
        markerEnd={markerEnd}
        interactionWidth={24}
        style={isActive ? { ...style, stroke: 'var(--color-ink)', strokeWidth: 2 } : style}
      />
      {(selected || hover === 'ready') && canDisconnect?.(target) && (
        <EdgeLabelRenderer>
          {/* React counts this portal as inside the group, so the pointer on the button keeps the edge hovered. */}
          <IconButton
            size="sm"
            className="canvas-edge-disconnect nodrag nopan"
            style={{ left: x, top: y }}
            label={t('canvasInteraction.disconnect')}
            onFocus={enter}
            onBlur={leave}
            onClick={(event) => {
              // React events bubble out of a portal to its React parents, so without this the
              // click would also reach the handlers around the edge.
              event.stopPropagation()
              disconnect?.(id)
            }}
          >
            <ScissorsIcon size="sm" />
          </IconButton>
        </EdgeLabelRenderer>
      )}
    </g>
  )
}

/**
 * One timer serves both directions, and each event cancels the one before, so the last event wins.
 * Entering and leaving after 100 ms cancels the pending `ready`, and the edge turns idle 250 ms
 * later.
 */
function useEdgeHover() {
  const [hover, setHover] = useState<'idle' | 'waiting' | 'ready'>('idle')
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])
  const become = (next: typeof hover, delay: number) => {
    clearTimeout(timer.current)
    timer.current = setTimeout(() => setHover(next), delay)
  }
  const enter = () => {
    // Coming back within the idle delay must not drop `ready` to `waiting`, which would hide the
    // button under the pointer.
    if (hover === 'idle') setHover('waiting')
    become('ready', READY_AFTER)
  }
  return { hover, enter, leave: () => become('idle', IDLE_AFTER) }
}
