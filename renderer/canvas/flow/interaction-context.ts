import type { XYPosition } from '@xyflow/react'
import { createContext } from 'react'

/** What a board editor offers to the ports, edges and composers of its nodes. */
export interface CanvasInteraction {
  portsDisabled: boolean
  openPort?: (nodeId: string, side: 'source' | 'target', screenPosition: XYPosition, handle?: string) => void
  canPickReferences?: (nodeId: string) => boolean
  pickReferences?: (nodeId: string, handle?: string) => void
  writeIn?: (field: HTMLElement) => void
  disconnect?: (edgeId: string) => void
  canDisconnect?: (targetId: string) => boolean
}

export const CanvasInteractionContext = createContext<CanvasInteraction>({ portsDisabled: false })
