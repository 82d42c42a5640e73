import { createContext, use, useLayoutEffect, useRef } from 'react'
import { moveDockNode, parkDockNode, type DockViewNodes } from './dock-nodes.ts'

/** The place in the area's header for the toolbar of the panel around. */
export const DockToolbarSlotContext = createContext<HTMLElement | null>(null)

/** Shows a panel's elements where it stands. When it goes, they are parked. */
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
