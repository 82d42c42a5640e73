import { NodeResizer, useOptionsStore } from '@xyflow/react'
import { MAX_NODE_SIDE, MIN_NODE_SIZE } from '../model/board-layout.ts'
import type { ResizeRuntime } from '../model/node-views.ts'

interface NodeResizeHandleProps {
  selected: boolean
  runtime: Pick<ResizeRuntime, 'start' | 'end'>
}

export function NodeResizeHandle({ selected, runtime }: NodeResizeHandleProps) {
  const draggable = useOptionsStore(({ nodesDraggable }) => selected && nodesDraggable)
  return (
    <NodeResizer
      isVisible={draggable}
      minWidth={MIN_NODE_SIZE.width}
      minHeight={MIN_NODE_SIZE.height}
      maxWidth={MAX_NODE_SIDE}
      maxHeight={MAX_NODE_SIDE}
      handleClassName="canvas-node-resize-handle"
      lineClassName="canvas-node-resize-line"
      onResizeStart={runtime.start}
      onResizeEnd={runtime.end}
    />
  )
}
