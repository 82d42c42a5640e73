import { createContext, use, useLayoutEffect, useRef } from 'react'
import { moveDockNode, parkDockNode, type DockViewNodes } from './dock-nodes.ts'

/** The slot in the area's header for the enclosing panel's toolbar. */
export const DockToolbarSlotContext = createContext<HTMLElement | null>(null)

/** Mounts a panel's elements here, and parks them on unmount. */
export function DockMount({ nodes: { body, toolbar } }: { nodes: DockViewNodes }) {
  const mount = useRef<HTMLDivElement>(null)
  const slot = use(DockToolbarSlotContext)
  useLayoutEffect(() => {
    moveDockNode(mount.current!, body)
    return () => parkDockNode(body)
  }, [body])
  useLayoutEffect(() => {
    if (!slot) return
    moveDockNode(slot, toolbar)
    return () => parkDockNode(toolbar)
  }, [slot, toolbar])
  return <div ref={mount} className="dock-mount" />
}
