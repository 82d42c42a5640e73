import { useEffect, useState } from 'react'
import { createDockViewNodes, disposeDockViewNodes, type DockViewNodes } from '../../ui/dock/dock-nodes.ts'

const FIXED_PANELS = ['chat', 'game', 'design', 'code', 'assets', 'canvas', 'plugin', 'browser'] as const
export type FixedPanel = (typeof FIXED_PANELS)[number]
export type PanelNodes = Record<FixedPanel, DockViewNodes>

/** The panels' DOM elements. They live as long as the window, so their content survives being moved or hidden. */
export function usePanelNodes(): PanelNodes {
  const [nodes] = useState(
    () => Object.fromEntries(FIXED_PANELS.map((panel) => [panel, createDockViewNodes()])) as PanelNodes,
  )
  useEffect(() => () => Object.values(nodes).forEach(disposeDockViewNodes), [nodes])
  return nodes
}
