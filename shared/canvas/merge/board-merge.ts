import { definedOnly, isRecord } from '#shared/core/record.ts'
import { isAssetCanvasDocument } from '../asset-canvas.ts'
import { canvasNodeSourceIds } from '../canvas-chains.ts'
import { filterCanvasSources } from '../canvas-core/references.ts'
import { canvasNodeLayouts } from '../canvas-node-layout.ts'
import { isCanvasBoard } from '../canvas-workspace.ts'
import type { AssetCanvasDocument, AssetCanvasNode } from '../schemas/asset-canvas-schema.ts'
import { indexById, MergeConflict, mergeMembers, mergeValue, unlessConflict } from './three-way.ts'

/**
 * Gives what becomes of a node that both sides changed in ways that don't join, or that only remote removed while other
 * nodes have come to read it. May be asked twice.
 */
type SettleNode = (local: AssetCanvasNode, remote: AssetCanvasNode | undefined) => AssetCanvasNode | undefined

/**
 * Merges two edits of a board, node by node and field by field. The board may have its id or not. Without `settle`, a
 * node that both sides changed ends the merge.
 */
export function mergeCanvasDocument<Board extends AssetCanvasDocument>(
  base: Board,
  local: Board,
  remote: Board,
  settle?: SettleNode,
): Board | undefined {
  const merged = unlessConflict(() => mergeBoard(base, local, remote, settle))
  // Edits that don't touch can still break a rule together, such as a node put into a removed group.
  return merged && ('id' in merged ? isCanvasBoard(merged) : isAssetCanvasDocument(merged))
    ? merged
    : undefined
}

function mergeBoard<Board extends AssetCanvasDocument>(
  base: Board,
  local: Board,
  remote: Board,
  settle?: SettleNode,
): Board {
  const settled = settle ?? endMerge
  const mergedNodes = mergeList<AssetCanvasNode>(
    [base.nodes, local.nodes, remote.nodes],
    (old, node, other) =>
      (old && other && unlessConflict(() => mergeNode(old, node, other))) ?? settled(node, other),
  )
  const ids = new Set(mergedNodes.map(({ id }) => id))
  if (settle) {
    // A group stays with the nodes that someone has put into it.
    const parents = new Set(mergedNodes.map(({ parentId }) => parentId))
    const sources = new Set(mergedNodes.flatMap(canvasNodeSourceIds))
    const kept = local.nodes.filter(
      (node) =>
        !ids.has(node.id) && (parents.has(node.id) || (sources.has(node.id) && settle(node, undefined))),
    )
    if (kept.length > 0)
      return mergeBoard(base, local, { ...remote, nodes: [...remote.nodes, ...kept] }, settle)
  }
  const nodes = mergedNodes.map((node) => withoutMissingSources(node, ids))
  const edges = mergeList([base.edges, local.edges, remote.edges], endMerge).filter(
    ({ source, target }) => ids.has(source) && ids.has(target),
  )

  // The view is no reason to fail a merge.
  const [a, b, c] = [base.editorLayout, local.editorLayout, remote.editorLayout]
  const editorLayout = definedOnly({
    ...b,
    fitView: mergeValue(a.fitView, b.fitView, c.fitView, () => undefined),
    viewport: mergeValue(a.viewport, b.viewport, c.viewport, () => b.viewport),
    nodes: canvasNodeLayouts(nodes),
  })
  const viewport = mergeValue(base.viewport, local.viewport, remote.viewport)
  return { ...local, nodes, edges, viewport, editorLayout }
}

function endMerge(): never {
  throw new MergeConflict()
}

/** Local's items in its order, then those that only remote added. A local removal wins over a remote change. */
function mergeList<Item extends { id: string }>(
  [base, local, remote]: [Item[], Item[], Item[]],
  join: (base: Item | undefined, local: Item, remote: Item | undefined) => Item | undefined,
): Item[] {
  const merge = (old: Item | undefined, item: Item, other: Item | undefined) =>
    mergeValue<Item | undefined>(old, item, other, () => join(old, item, other))

  // The three lists mostly agree in order, and indexing 8,000 edges costs more than merging them.
  const merged: Item[] = []
  for (const item of local) {
    const old = base[merged.length]
    const other = remote[merged.length]
    if (old?.id !== item.id || other?.id !== item.id) break
    merged.push(merge(old, item, other)!) // it is on all three sides, so that one of them stays
  }

  const aligned = merged.length
  const olds = indexById(base.slice(aligned))
  const theirs = indexById(remote.slice(aligned))
  for (const item of local.slice(aligned)) {
    const old = olds.get(item.id)
    const other = theirs.get(item.id)
    theirs.delete(item.id)
    const result = merge(old, item, other)
    if (result) merged.push(result)
  }
  for (const item of theirs.values()) if (!olds.has(item.id)) merged.push(item)
  return merged
}

function mergeNode(base: AssetCanvasNode, local: AssetCanvasNode, remote: AssetCanvasNode) {
  if (local.type !== base.type || remote.type !== base.type) throw new MergeConflict()
  const merge = <T>(pick: (node: AssetCanvasNode) => T) => mergeValue(pick(base), pick(local), pick(remote))
  return definedOnly({
    ...local,
    // One value, because a position is relative to the parent group.
    ...merge(({ position, parentId }) => ({ position, parentId })),
    width: merge(({ width }) => width),
    height: merge(({ height }) => height),
    title: merge(({ title }) => title),
    description: merge(({ description }) => description),
    data: mergeMembers(base.data, local.data, remote.data, mergeDataField),
  }) as AssetCanvasNode
}

function mergeDataField(base: unknown, local: unknown, remote: unknown, name: string) {
  const bySetting = name === 'params' && isRecord(base) && isRecord(local) && isRecord(remote)
  return bySetting ? mergeMembers(base, local, remote) : mergeValue(base, local, remote)
}

function withoutMissingSources(node: AssetCanvasNode, ids: ReadonlySet<string>) {
  if (canvasNodeSourceIds(node).every((id) => ids.has(id))) return node
  return filterCanvasSources(node, (source) => source.type === 'library' || ids.has(source.nodeId))
}
