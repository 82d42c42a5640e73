import { Handle, Position, useNodeId, type XYPosition } from '@xyflow/react'
import { use, useRef, type KeyboardEvent, type MouseEvent } from 'react'
import { t } from '../../../i18n/translate.ts'
import { CanvasInteractionContext } from '../../flow/interaction-context.ts'
import './chrome.css'
import './texts.ts'

/** Pointer travel, in screen pixels, that turns a click into a drag. */
const DRAG_THRESHOLD = 4

interface NodePortProps {
  type: 'target' | 'source'
  id?: string
}

/** Dragging from it connects; a click opens the port's menu. Its size follows the zoom in CSS alone. */
export function NodePort({ type, id }: NodePortProps) {
  const nodeId = useNodeId()!
  const { portsDisabled, openPort } = use(CanvasInteractionContext)
  const press = useRef<XYPosition & { dragged?: boolean }>(undefined)

  const trackDrag = ({ clientX, clientY }: MouseEvent) => {
    const from = press.current
    if (from && Math.hypot(clientX - from.x, clientY - from.y) > DRAG_THRESHOLD) from.dragged = true
  }
  const openOnClick = (event: MouseEvent) => {
    trackDrag(event)
    const wasDrag = press.current?.dragged
    press.current = undefined
    if (portsDisabled || wasDrag) return
    event.stopPropagation()
    openPort?.(nodeId, type, { x: event.clientX, y: event.clientY }, id)
  }
  const openOnKey = (event: KeyboardEvent) => {
    if (portsDisabled || (event.key !== 'Enter' && event.key !== ' ')) return
    event.preventDefault()
    event.stopPropagation()
    const { x, y, width, height } = event.currentTarget.getBoundingClientRect()
    openPort?.(nodeId, type, { x: x + width / 2, y: y + height / 2 }, id)
  }
  return (
    <Handle
      type={type}
      id={id}
      position={type === 'target' ? Position.Left : Position.Right}
      className="canvas-port"
      isConnectable={!portsDisabled}
      isConnectableStart={!portsDisabled}
      role="button"
      tabIndex={portsDisabled ? -1 : 0}
      aria-label={t(
        type === 'target' ? 'canvasInteraction.addContext' : 'canvasInteraction.continueFromNode',
      )}
      aria-disabled={portsDisabled || undefined}
      onPointerDown={({ clientX, clientY }) => void (press.current = { x: clientX, y: clientY })}
      onPointerMove={(event) => event.buttons > 0 && trackDrag(event)}
      onClick={openOnClick}
      onKeyDown={openOnKey}
    />
  )
}
