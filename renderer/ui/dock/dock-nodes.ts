/** Where a panel is drawn, for as long as its owner keeps it. */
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

/** Puts a node into a parent. Frames inside keep their pages where the browser can move them alive. */
export function moveDockNode(
  parent: Element & { moveBefore?(node: Node, child: Node | null): void },
  node: Element,
) {
  if (node.parentElement === parent) return
  if (parent.moveBefore && parent.isConnected && node.isConnected) {
    try {
      return parent.moveBefore(node, null)
    } catch {
      // the ordinary way is always there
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
