import { ReactFlow } from '@xyflow/react'
import '@xyflow/react/style.css'
import { createElement } from 'react'
import { createRoot } from 'react-dom/client'

/** The reference for opening a board: the graph library alone, with one plain box at each position. */
export function show(positions) {
  const defaultNodes = positions.map((position, at) => ({
    id: `n${at}`,
    position,
    data: { label: `Node ${at}` },
  }))
  createRoot(document.getElementById('root')).render(createElement(ReactFlow, { defaultNodes }))
}
