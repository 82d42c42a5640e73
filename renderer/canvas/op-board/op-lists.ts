import { mergePatch } from '#shared/canvas/canvas-core/merge-patch.ts'
import type { CanvasBoardFile } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import type { CanvasOp } from '#shared/canvas/schemas/canvas-ops-schema.ts'
import { isRecord } from '#shared/core/record.ts'
import { sameJson } from '#shared/core/same-json.ts'
import { nodesById } from '../model/node-tree.ts'

const TYPED_FIELDS = ['prompt', 'instruction', 'text', 'lyrics', 'negativePrompt', 'style']

/** The coalesce key of a change that only types into one node. */
export function typingKey(ops: readonly CanvasOp[]): string | undefined {
  const typed = typedChange(ops)
  return typed && `type:${typed.id}`
}

/** One list that does what the two do in a row. Typing into one node becomes a single patch. */
export function foldOps(earlier: readonly CanvasOp[], later: readonly CanvasOp[]): CanvasOp[] {
  const [first, second] = [typedChange(earlier), typedChange(later)]
  if (!first || first.id !== second?.id) return [...earlier, ...later]
  return [{ op: 'update-node', id: first.id, patch: { data: { ...first.data, ...second.data } } }]
}

/** Whether the board already is as the operations would leave it. */
export function areInEffect(ops: readonly CanvasOp[], board: CanvasBoardFile): boolean {
  const [nodes, edges] = [nodesById(board.nodes), nodesById(board.edges)]
  return ops.every((op) => {
    switch (op.op) {
      case 'add-node':
        return nodes.has(op.node.id)
      case 'remove-node':
        return !nodes.has(op.id)
      case 'add-edge':
        return edges.has(op.edge.id)
      case 'remove-edge':
        return !edges.has(op.id)
      case 'update-node':
        return sameJson(nodes.get(op.id), mergePatch(nodes.get(op.id), op.patch).value)
    }
  })
}

function typedChange([op, ...more]: readonly CanvasOp[]) {
  if (op?.op !== 'update-node' || more.length > 0) return undefined
  const { data, ...rest } = op.patch
  if (!isRecord(data) || Object.keys(rest).length > 0) return undefined
  return Object.keys(data).every((field) => TYPED_FIELDS.includes(field)) ? { id: op.id, data } : undefined
}
