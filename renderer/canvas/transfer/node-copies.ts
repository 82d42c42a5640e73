/*
 * Copies canvas nodes under new ids and rewires what they read. Each path first builds a complete
 * map from old to new ids, then runs `remapNodeReferences` on structured clones, so the originals
 * stay untouched. The map decides which links survive: a plain copy maps only the copied nodes,
 * while a batch also maps every other node to itself and so keeps reading them.
 */
import { canvasDownstream } from '#shared/canvas/canvas-chains.ts'
import { referenceFields } from '#shared/canvas/canvas-core/references.ts'
import { MAX_CANVAS_NAME_LENGTH } from '#shared/canvas/canvas-limits.ts'
import type {
  AssetCanvasEdge,
  AssetCanvasNode,
  CanvasPosition,
  CanvasReference,
} from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { boundsOf, findFreeSpot, MAX_NODE_SIDE, nodeBox, snapPosition } from '../model/board-layout.ts'

/** Is given the id of a copied node. */
type NewId = (copied?: string) => string
const randomId: NewId = () => crypto.randomUUID()

/** Copies with new ids, the top left of their top-level nodes at `point`. They read only one another. */
export function cloneNodesAt(
  nodes: readonly AssetCanvasNode[],
  edges: readonly AssetCanvasEdge[],
  point: CanvasPosition,
  newId = randomId,
): { nodes: AssetCanvasNode[]; edges: AssetCanvasEdge[] } {
  // Filled before any node is copied, since a node may refer to one that comes later in the list.
  const ids = new Map(nodes.map(({ id }) => [id, newId(id)]))
  const copiedParent = ({ parentId }: AssetCanvasNode) =>
    parentId === undefined ? undefined : ids.get(parentId)
  // A node whose parent isn't copied along counts as top-level too. With no nodes the minimums
  // below are infinite, but nothing uses them.
  const topLevel = nodes.filter((node) => !copiedParent(node))
  const left = Math.min(...topLevel.map(({ position }) => position.x))
  const top = Math.min(...topLevel.map(({ position }) => position.y))

  const copies = nodes.map((node) => {
    const copy = { ...structuredClone(node), id: ids.get(node.id)!, parentId: copiedParent(node) }
    // Only top-level copies move; children keep their position, which is relative to the parent.
    // Nodes at (100, 50) and (300, 90) pasted at (10, 20) land at (10, 20) and (210, 60) before
    // snapping.
    if (!copy.parentId) {
      delete copy.parentId
      copy.position = snapPosition({
        x: point.x + node.position.x - left,
        y: point.y + node.position.y - top,
      })
    }
    remapNodeReferences(copy, ids)
    return copy
  })
  const copiedEdges = edges.flatMap((edge) => {
    // An edge is copied only if both its ends were.
    const [source, target] = [ids.get(edge.source), ids.get(edge.target)]
    return source && target ? [{ ...edge, id: newId(), source, target }] : []
  })
  return { nodes: copies, edges: copiedEdges }
}

/** The copy has no parent and reads no node; its library references stay. */
export function duplicateNode(
  node: AssetCanvasNode,
  position: CanvasPosition,
  id = randomId(),
): AssetCanvasNode {
  // A constant id is enough because one node and no edges ask for just one.
  return cloneNodesAt([node], [], position, () => id).nodes[0]!
}

/** Rewrites the node's references in place, and drops those to nodes that `ids` lacks. */
export function remapNodeReferences(node: AssetCanvasNode, ids: ReadonlyMap<string, string>) {
  const data = referenceFields(node)
  const readsNodesOnly = node.type === 'text' || node.type === 'document'
  // Returns a list of one or none, so `flatMap` can drop a reference while rewriting the others.
  // Text and document nodes lose library references as well.
  const remap = (reference: CanvasReference): CanvasReference[] => {
    if (reference.type === 'library') return readsNodesOnly ? [] : [reference]
    const nodeId = ids.get(reference.nodeId)
    return nodeId ? [{ type: 'node', nodeId }] : []
  }
  for (const field of ['images', 'references'] as const) {
    if (data[field]) data[field] = data[field].flatMap(remap)
  }
  // A single reference that is dropped takes its field with it, whereas the lists above stay, even
  // when empty.
  for (const field of ['promptSource', 'source'] as const) {
    const [kept] = data[field] ? remap(data[field]) : []
    if (kept) data[field] = kept
    else delete data[field]
  }
  for (const [input, held] of Object.entries(data.inputs ?? {})) data.inputs![input] = held.flatMap(remap)
  // A mention outlives its image, so that the alias never passes to another one.
  for (const [alias, held] of Object.entries(data.referenceMentions ?? {})) {
    data.referenceMentions![alias] = remap(held)[0] ?? held
  }
}

/**
 * `x` pads the left, right and bottom, `y` the top. A chain of 900 by 400 gets a group of 956 by
 * 482, unless `MAX_NODE_SIDE` caps it.
 */
const BATCH_INSET = { x: 28, y: 54 }
const BATCH_GAP = 80
const UNSIZED = { width: 440, height: 400 }

/** For each image, a group that repeats the chain after `startId` without its outputs. `starts` are the images' nodes. */
export function batchCopiesForAssets(
  nodes: readonly AssetCanvasNode[],
  startId: string,
  assets: readonly { assetId: string; name: string }[],
  newId = randomId,
): { nodes: AssetCanvasNode[]; starts: string[] } {
  const start = nodes.find(({ id }) => id === startId)
  if (!start) return { nodes: [], starts: [] }
  const chain = [start, ...canvasDownstream(nodes, startId)]
  const boxes = chain.map((node) => nodeBox(node, nodes, UNSIZED))
  const bounds = boundsOf(boxes)
  const size = {
    width: Math.min(MAX_NODE_SIDE, bounds.width + 2 * BATCH_INSET.x),
    height: Math.min(MAX_NODE_SIDE, bounds.height + BATCH_INSET.y + BATCH_INSET.x),
  }
  // Undoing the left inset lines the copies up under their originals: a chain starting at x 100
  // prefers a group at 72, whose content begins at 100 again.
  const preferred = { x: bounds.x - BATCH_INSET.x, y: bounds.y + size.height + BATCH_GAP }

  const groups: AssetCanvasNode[] = []
  const made: AssetCanvasNode[] = []
  const starts: string[] = []
  for (const { assetId, name } of assets) {
    const group: AssetCanvasNode = {
      id: newId(),
      type: 'group',
      position: findFreeSpot([...nodes, ...groups], size, preferred),
      ...size,
      data: { name: Array.from(name).slice(0, MAX_CANVAS_NAME_LENGTH).join('') || 'Batch' },
    }
    const ids = new Map(nodes.map(({ id }) => [id, id])) // what lies outside the chain is still read
    // Must follow the identity entries, which it overrides for the chain.
    for (const { id } of chain) ids.set(id, newId())
    const copies = chain.map((node, index): AssetCanvasNode => {
      const { x, y } = boxes[index]!
      const position = { x: x - bounds.x + BATCH_INSET.x, y: y - bounds.y + BATCH_INSET.y }
      const place = { id: ids.get(node.id)!, parentId: group.id, position }
      // The start becomes a bare image asset whatever its type was, and keeps none of its old data
      // or size.
      if (node === start) return { ...place, type: 'asset', data: { assetId, mediaType: 'image' } }
      // `place` is spread last so that its id, parent and position replace the cloned ones.
      return { ...copyWithoutOutput(node, ids), ...place }
    })
    groups.push(group)
    made.push(group, ...copies)
    starts.push(ids.get(startId)!)
  }
  return { nodes: made, starts }
}

function copyWithoutOutput(node: AssetCanvasNode, ids: ReadonlyMap<string, string>) {
  const copy = structuredClone(node)
  // For an asset node the `assetId` is its content and not an output, so it stays.
  if (copy.type !== 'asset' && 'assetId' in copy.data) delete copy.data.assetId
  if (copy.type === 'plugin') delete copy.data.text
  remapNodeReferences(copy, ids)
  return copy
}
