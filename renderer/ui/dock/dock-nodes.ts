import { keepSelection } from '../behavior/editor-selection.ts'

/** A panel's DOM elements, which live as long as their owner keeps them. */
export interface DockViewNodes {
  body: HTMLElement
  toolbar: HTMLElement
}

export function createDockViewNodes(): DockViewNodes {
  return { body: createNode('dock-view'), toolbar: createNode('dock-view-toolbar') }
}

function createNode(className: string) {
  const node = document.createElement('div')
  node.className = className
  return node
}

/** Moves a node into a parent. With `moveBefore`, where the browser has it, iframes inside don't reload. */
export function moveDockNode(
  parent: Element & { moveBefore?(node: Node, child: Node | null): void },
  node: Element,
) {
  if (node.parentElement === parent) return
  if (parent.moveBefore && parent.isConnected && node.isConnected) {
    const focused = document.activeElement
    const restoreSelection = keepSelection(node.contains(focused) ? focused : null)
    try {
      parent.moveBefore(node, null)
      return restoreSelection()
    } catch {
      // fall back to an ordinary insert
    }
  }
  parent.append(node)
}

let parking: HTMLElement | undefined

/** Holds the panels that no area shows. */
function dockParking() {
  if (parking?.isConnected) return parking
  parking = createNode('dock-parking')
  parking.ariaHidden = 'true'
  parking.inert = true
  document.body.append(parking)
  return parking
}

export function parkDockNode(node: Element) {
  moveDockNode(dockParking(), node)
}

export function disposeDockViewNodes({ body, toolbar }: DockViewNodes) {
  body.remove()
  toolbar.remove()
  if (!parking || parking.childElementCount > 0) return
  parking.remove()
  parking = undefined
}
