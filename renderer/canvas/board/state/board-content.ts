import type { AssetCanvasDocument } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { sameJson } from '#shared/core/same-json.ts'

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
