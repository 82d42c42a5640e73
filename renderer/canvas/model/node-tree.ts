import type { CanvasPosition } from '#shared/canvas/schemas/asset-canvas-schema.ts'

/** A board node or an editor node. */
export interface TreeNode {
  id: string
  type: string
  position: CanvasPosition
  parentId?: string
  width?: number
  height?: number
  measured?: { width?: number; height?: number }
}

const indexes = new WeakMap<readonly { id: string }[], Map<string, { id: string }>>()

/** The nodes by id. The index is cached for each list, which keeps walks over a whole board linear. */
export function nodesById<Node extends { id: string }>(nodes: readonly Node[]): ReadonlyMap<string, Node> {
  let index = indexes.get(nodes)
  // A caller may have pushed onto its list since.
  if (index?.size !== nodes.length) {
    index = new Map(nodes.map((node) => [node.id, node]))
    indexes.set(nodes, index)
  }
  return index as Map<string, Node>
}

/** The groups around a node, innermost first. */
export function ancestorsOf<Node extends TreeNode>(node: TreeNode, nodes: readonly Node[]): Node[] {
  const ancestors: Node[] = []
  if (node.parentId === undefined) return ancestors
  const byId = nodesById(nodes)
  const visited = new Set([node.id])
  let parent = byId.get(node.parentId)
  while (parent && !visited.has(parent.id)) {
    visited.add(parent.id)
    ancestors.push(parent)
    parent = parent.parentId === undefined ? undefined : byId.get(parent.parentId)
  }
  return ancestors
}

export function absoluteNodePosition(node: TreeNode, nodes: readonly TreeNode[]): CanvasPosition {
  return ancestorsOf(node, nodes).reduce(
    (sum, { position }) => ({ x: sum.x + position.x, y: sum.y + position.y }),
    { ...node.position },
  )
}

/** The ids, and those of all nodes nested under them. */
export function withDescendants(nodes: readonly TreeNode[], ids: Iterable<string>): Set<string> {
  const children = Map.groupBy(nodes, ({ parentId }) => parentId)
  const all = new Set(ids)
  for (const id of all) children.get(id)?.forEach((child) => all.add(child.id))
  return all
}

/** The same nodes, each group before its children and otherwise in their order. */
export function parentsFirst<Node extends TreeNode>(nodes: readonly Node[]): Node[] {
  const ordered = new Set<Node>()
  for (const node of nodes) {
    if (ordered.has(node)) continue
    for (const ancestor of ancestorsOf(node, nodes).reverse()) ordered.add(ancestor)
    ordered.add(node)
  }
  return [...ordered]
}

/** The node in another group, or in none, at the same place on the board. */
export function reparentNode<Node extends TreeNode>(
  node: Node,
  parentId: string | undefined,
  nodes: readonly TreeNode[],
): Node {
  const place = absoluteNodePosition(node, nodes)
  const parent = parentId === undefined ? undefined : nodesById(nodes).get(parentId)
  const origin = parent ? absoluteNodePosition(parent, nodes) : { x: 0, y: 0 }
  const moved: Node = { ...node, parentId, position: { x: place.x - origin.x, y: place.y - origin.y } }
  if (parentId === undefined) delete moved.parentId
  return moved
}

/** The selected nodes that have no selected ancestor. */
export function topLevelSelection<Node extends TreeNode>(
  nodes: readonly Node[],
  selected: ReadonlySet<string>,
): Node[] {
  return nodes.filter(
    (node) => selected.has(node.id) && !ancestorsOf(node, nodes).some(({ id }) => selected.has(id)),
  )
}
