import { canvasNodeSourceIds } from '#shared/canvas/canvas-chains.ts'
import { isResizableCanvasNodeType, RESIZABLE_CANVAS_NODE_SIZES } from '#shared/canvas/canvas-node-layout.ts'
import type { AssetCanvasNode, CanvasPosition } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { absoluteNodePosition, ancestorsOf, nodesById, withDescendants, type TreeNode } from './node-tree.ts'

export interface Size {
  width: number
  height: number
}
export type Box = CanvasPosition & Size

export const GRID_SIZE = 10
export const MAX_NODE_SIDE = 4096
/** What a person can shrink a node to. */
export const MIN_NODE_SIZE = { width: 240, height: 160 }
/** For a node that is sized by its content and hasn't been measured. */
export const UNMEASURED_SIZE = { width: 440, height: 320 }

const GROUP_MARGIN = 16
const GROUP_HEADER = 36
const FREE_SPOT_CANDIDATES = 40
const OVERLAP_MARGIN = 20
const OVERLAP_GAP = 40

/** The lower bound wins when the bounds cross. */
export function clamp(value: number, min: number, max: number): number {
  return Math.max(min, Math.min(max, value))
}

export function snapPosition({ x, y }: CanvasPosition): CanvasPosition {
  return { x: snap(x), y: snap(y) }
}

function snap(value: number) {
  return Math.round(value / GRID_SIZE) * GRID_SIZE + 0 // never -0
}

export function estimatedNodeHeight({ type }: { type: string }): number {
  return type === 'image' || type === 'video' ? 388 : 320
}

/** The node's own size, else the measured one, else the fallback. */
export function nodeSize(node: TreeNode, fallback: Size = defaultNodeSize(node)): Size {
  return {
    width: node.width ?? node.measured?.width ?? fallback.width,
    height: node.height ?? node.measured?.height ?? fallback.height,
  }
}

export function defaultNodeSize({ type }: { type: string }): Size {
  return isResizableCanvasNodeType(type) ? RESIZABLE_CANVAS_NODE_SIZES[type] : UNMEASURED_SIZE
}

/** The node's rectangle in board coordinates. */
export function nodeBox(node: TreeNode, nodes: readonly TreeNode[], fallback?: Size): Box {
  return { ...absoluteNodePosition(node, nodes), ...nodeSize(node, fallback) }
}

/** The smallest rectangle around at least one other. */
export function boundsOf(boxes: readonly Box[]): Box {
  const x = Math.min(...boxes.map((box) => box.x))
  const y = Math.min(...boxes.map((box) => box.y))
  return { x, y, width: Math.max(...boxes.map(right)) - x, height: Math.max(...boxes.map(bottom)) - y }
}

function right({ x, width }: Box) {
  return x + width
}

function bottom({ y, height }: Box) {
  return y + height
}

function overlaps(one: Box, other: Box, margin = 0) {
  return (
    one.x < right(other) + margin &&
    right(one) + margin > other.x &&
    one.y < bottom(other) + margin &&
    bottom(one) + margin > other.y
  )
}

/** Moves a position straight down until a box of this size is clear of all obstacles. */
export function placeBelowOverlaps(
  position: CanvasPosition,
  size: Size,
  obstacles: readonly Box[],
): CanvasPosition {
  const box = { ...size, x: position.x, y: position.y }
  for (;;) {
    const hit = obstacles.filter((obstacle) => overlaps(box, obstacle, OVERLAP_MARGIN))
    const y = snap(Math.max(...hit.map(bottom)) + OVERLAP_GAP)
    // Far enough out, adding the gap no longer changes a float.
    if (!(y > box.y)) return { x: box.x, y: box.y }
    box.y = y
  }
}

/** The free top-left point nearest to the preferred one. */
export function findFreeSpot(
  nodes: readonly TreeNode[],
  size: Size,
  preferred: CanvasPosition,
  gap = 60,
): CanvasPosition {
  const boxes = nodes.map((node) => nodeBox(node, nodes))
  const rights = boxes.map((box) => right(box) + gap)
  const ys = nearest(
    preferred.y,
    boxes.flatMap((box) => [box.y, bottom(box) + gap]),
  )

  let best = { x: Math.max(preferred.x, ...rights), y: preferred.y }
  let bestDistance = Infinity
  for (const x of nearest(preferred.x, rights)) {
    for (const y of ys) {
      const distance = Math.hypot(x - preferred.x, y - preferred.y)
      const candidate = { ...size, x, y }
      if (distance >= bestDistance || boxes.some((box) => overlaps(candidate, box, gap))) continue
      best = { x, y }
      bestDistance = distance
    }
  }
  return best
}

function nearest(preferred: number, others: number[]) {
  return [...new Set([preferred, ...others])]
    .sort((one, other) => Math.abs(one - preferred) - Math.abs(other - preferred))
    .slice(0, FREE_SPOT_CANDIDATES)
}

/** Limits a group's resize, given in the space of its `position`, so that no edge moves inwards past a descendant. */
export function fitGroupBounds(group: TreeNode, nodes: readonly TreeNode[], proposed: Box): Box {
  const inside = withDescendants(nodes, [group.id])
  const descendants = nodes.filter(({ id }) => id !== group.id && inside.has(id))
  if (descendants.length === 0) return proposed

  const current = nodeBox(group, nodes)
  const held = boundsOf(descendants.map((node) => nodeBox(node, nodes)))
  const offset = { x: current.x - group.position.x, y: current.y - group.position.y }
  const wanted = { ...proposed, x: proposed.x + offset.x, y: proposed.y + offset.y }
  const x = Math.min(wanted.x, Math.max(current.x, held.x))
  // The heading stays clear: the group is dragged by it.
  const y = Math.min(wanted.y, Math.max(current.y, held.y - GROUP_HEADER))
  return {
    x: x - offset.x,
    y: y - offset.y,
    width: Math.max(right(wanted), Math.min(right(current), right(held))) - x,
    height: Math.max(bottom(wanted), Math.min(bottom(current), bottom(held))) - y,
  }
}

/** Enlarges groups until they hold their children, which keep their places on the board. Takes parents first. */
export function growGroupsToChildren<Node extends TreeNode>(nodes: readonly Node[]): Node[] {
  const grown = new Map(nodesById(nodes))
  const children = Map.groupBy(nodes, ({ parentId }) => parentId)

  for (const group of nodes.toReversed()) {
    const members = children.get(group.id)?.map(({ id }) => grown.get(id)!)
    if (group.type !== 'group' || !members) continue

    const size = groupSize(group)
    const held = boundsOf(
      members.map((child) => ({
        ...child.position,
        ...nodeSize(child, { ...UNMEASURED_SIZE, height: estimatedNodeHeight(child) }),
      })),
    )
    const [dx, width] = growSide(held.x - GROUP_MARGIN, Math.max(size.width, right(held) + GROUP_MARGIN))
    const [dy, height] = growSide(held.y - GROUP_HEADER, Math.max(size.height, bottom(held) + GROUP_MARGIN))
    if (dx === 0 && dy === 0 && width === size.width && height === size.height) continue

    grown.set(group.id, { ...moveBy(group, dx, dy), width, height })
    if (dx !== 0 || dy !== 0) for (const child of members) grown.set(child.id, moveBy(child, -dx, -dy))
  }
  return [...grown.values()]
}

function growSide(start: number, end: number): [shift: number, length: number] {
  const shift = start < 0 && end - start <= MAX_NODE_SIDE ? start : 0
  return [shift, Math.min(MAX_NODE_SIDE, end - shift)]
}

export function moveBy<Node extends TreeNode>(node: Node, dx: number, dy: number): Node {
  return { ...node, position: { x: node.position.x + dx, y: node.position.y + dy } }
}

function groupSize({ width, height }: TreeNode): Size {
  const { group } = RESIZABLE_CANVAS_NODE_SIZES
  return { width: width ?? group.width, height: height ?? group.height }
}

/** The group that a dropped node belongs in: the innermost under its centre, else its own while they still overlap. */
export function dropTargetGroup(
  node: TreeNode,
  nodes: readonly TreeNode[],
  dragged: ReadonlySet<string>,
): string | undefined {
  const isDragged = ({ id }: TreeNode) => id === node.id || dragged.has(id)
  const groups = nodes
    .filter(({ type }) => type === 'group')
    .map((group) => ({ group, ancestors: ancestorsOf(group, nodes) }))
    .filter(({ group, ancestors }) => !isDragged(group) && !ancestors.some(isDragged))
    .reverse()
    .sort((one, other) => other.ancestors.length - one.ancestors.length)
    .map(({ group }) => ({ id: group.id, ...absoluteNodePosition(group, nodes), ...groupSize(group) }))

  const box = nodeBox(node, nodes, UNMEASURED_SIZE)
  const [x, y] = [box.x + box.width / 2, box.y + box.height / 2]
  const holdsCentre = (group: Box) =>
    x > group.x + GROUP_MARGIN &&
    x < right(group) - GROUP_MARGIN &&
    y > group.y + GROUP_HEADER &&
    y < bottom(group) - GROUP_MARGIN
  return (
    groups.find(holdsCentre) ?? groups.find((group) => group.id === node.parentId && overlaps(box, group))
  )?.id
}

export interface OrderedNode {
  node: AssetCanvasNode
  /** The given nodes that it reads. */
  dependencies: string[]
}

/** Every node after the nodes that it reads, or `undefined` when they read each other in a loop. */
export function orderByDependencies(nodes: readonly AssetCanvasNode[]): OrderedNode[] | undefined {
  const byId = nodesById(nodes)
  const finished = new Map<string, OrderedNode>()
  const entered = new Set<string>()

  function visit(node: AssetCanvasNode): boolean {
    if (entered.has(node.id)) return finished.has(node.id)
    entered.add(node.id)
    const dependencies = [...new Set(canvasNodeSourceIds(node))].filter((id) => byId.has(id))
    if (!dependencies.every((id) => visit(byId.get(id)!))) return false
    finished.set(node.id, { node, dependencies })
    return true
  }
  return nodes.every(visit) ? [...finished.values()] : undefined
}
