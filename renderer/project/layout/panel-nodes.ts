import { useEffect, useState } from 'react'
import { createDockViewNodes, disposeDockViewNodes, type DockViewNodes } from '../../ui/dock/dock-nodes.ts'
import { FIXED_PANELS, type FixedPanel } from '../../widgets/panel-layout/panels.ts'

export interface PanelNodes extends Record<FixedPanel, DockViewNodes> {
  /** A panel's elements. Those of a plugin's panel are created on first use. */
  of: (panel: string) => DockViewNodes
}

/** The panels' DOM elements. They live as long as the window, so their content survives being moved or hidden. */
export function usePanelNodes(): PanelNodes {
  const [{ nodes, created }] = useState(createPanelNodes)
  useEffect(() => () => created.forEach(disposeDockViewNodes), [created])
  return nodes
}

function createPanelNodes() {
  const created = new Map<string, DockViewNodes>()
  const of = (panel: string) => {
    if (!created.has(panel)) created.set(panel, createDockViewNodes())
    return created.get(panel)!
  }
  const fixed = Object.fromEntries(FIXED_PANELS.map((panel) => [panel, of(panel)]))
  return { nodes: { ...fixed, of } as PanelNodes, created }
}
