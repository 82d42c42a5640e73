import { mergeCanvasDocument } from '#shared/canvas/merge/board-merge.ts'
import type { AssetCanvasDocument } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { sameJson } from '#shared/core/same-json.ts'
import { nodesById } from '../../model/node-tree.ts'

/** A board as the editor holds it: without its id. Never changed in place, so versions share their nodes. */
export type Board = AssetCanvasDocument

/** Whether two boards would be the same file, whatever their pan and zoom. */
export function sameContent(one: Board, other: Board): boolean {
  return (
    sameJson(one.nodes, other.nodes) &&
    sameJson(one.edges, other.edges) &&
    sameJson(one.viewport, other.viewport)
  )
}

export function sameView({ editorLayout: one }: Board, { editorLayout: other }: Board): boolean {
  return sameJson(one.viewport, other.viewport) && one.fitView === other.fitView
}

/**
 * Does to `board` what leads from `from` to `to`. A node that can't take both stays as it is in `board`. Gives
 * `undefined` where the result would be no valid board.
 */
export function replayChange({ from, to }: { from: Board; to: Board }, board: Board): Board | undefined {
  const merged = mergeCanvasDocument(from, to, board)
  if (merged) return merged
  const olds = nodesById(from.nodes)
  const current = nodesById(board.nodes)
  const nodes = to.nodes.flatMap((node) => {
    const old = olds.get(node.id)
    return old && !sameJson(old, current.get(node.id)) ? old : node
  })
  return mergeCanvasDocument(from, { ...to, nodes }, board)
}
