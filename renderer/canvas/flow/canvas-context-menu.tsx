import type { XYPosition } from '@xyflow/react'
import { useEffect } from 'react'
import { ContextMenu, type MenuItem } from '../../ui/overlays/menu.tsx'

/** A menu that the person asked for on the canvas: by a right click, or ("add") a double click on an empty spot. */
export interface CanvasMenuRequest {
  kind: 'pane' | 'add' | 'node'
  nodeId?: string
  screenPosition: XYPosition
  /** The same point on the board, snapped to the grid. */
  flowPosition: XYPosition
}

interface CanvasContextMenuProps {
  screenPosition: XYPosition
  label: string
  items: readonly MenuItem[]
  onClose: () => void
}

/** A menu at a point of the window. It closes on a resize, which moves what it points at. */
export function CanvasContextMenu({ screenPosition, label, items, onClose }: CanvasContextMenuProps) {
  useEffect(() => {
    window.addEventListener('resize', onClose)
    return () => window.removeEventListener('resize', onClose)
  }, [onClose])
  return (
    <ContextMenu
      key={`${screenPosition.x},${screenPosition.y}`}
      point={screenPosition}
      label={label}
      items={items}
      onClose={onClose}
      className="nokey"
    />
  )
}
