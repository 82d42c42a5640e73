import { applyCanvasOps } from '#shared/canvas/canvas-core/ops.ts'
import type {
  AssetCanvasNode,
  CanvasBoardFile,
  CanvasPosition,
} from '#shared/canvas/schemas/asset-canvas-schema.ts'
import type { CanvasOp } from '#shared/canvas/schemas/canvas-ops-schema.ts'

/** A fault in one edit. */
export class CanvasEditError extends Error {}

/** The board as the edits so far have left it, with the operations that lead there. It is unchecked until the end. */
export class WorkingCopy {
  readonly ops: CanvasOp[] = []
  #board: CanvasBoardFile
  #nodes: Map<string, AssetCanvasNode>

  constructor(board: CanvasBoardFile) {
    this.#board = board
    this.#nodes = byId(board)
  }

  get board(): CanvasBoardFile {
    return this.#board
  }

  emit(ops: CanvasOp[]): void {
    this.#board = applyCanvasOps(this.#board, ops, { check: false }).board
    this.#nodes = byId(this.#board)
    this.ops.push(...ops)
  }

  node(id: string): AssetCanvasNode {
    const node = this.#nodes.get(id)
    if (!node) throw new CanvasEditError(`The board has no node ${id}`)
    return node
  }

  /** The chosen id when it is free; without one, an id that begins with the node's type. */
  newId(chosen: string | undefined, type: string): string {
    if (chosen === undefined) return `${type}-${crypto.randomUUID().slice(0, 8)}`
    if (this.#nodes.has(chosen)) throw new CanvasEditError(`The board already has a node ${chosen}`)
    return chosen
  }

  /** Where the node is on the board, whatever groups it lies in. */
  absolutePosition(node: AssetCanvasNode): CanvasPosition {
    const point = { x: 0, y: 0 }
    const chain = new Set<AssetCanvasNode>()
    for (let at: AssetCanvasNode | undefined = node; at; at = this.#parentOf(at)) {
      // Earlier edits may have made groups each other's parents.
      if (chain.has(at)) throw new CanvasEditError(`Node ${node.id} has an invalid parent group`)
      chain.add(at)
      point.x += at.position.x
      point.y += at.position.y
    }
    return point
  }

  /** A point of the board as a position inside the given parent. */
  positionWithin(point: CanvasPosition, parentId: string | null | undefined): CanvasPosition {
    if (!parentId) return point
    const origin = this.absolutePosition(this.node(parentId))
    return { x: point.x - origin.x, y: point.y - origin.y }
  }

  #parentOf({ parentId }: AssetCanvasNode) {
    return parentId === undefined ? undefined : this.#nodes.get(parentId)
  }
}

function byId({ nodes }: CanvasBoardFile) {
  return new Map(nodes.map((node) => [node.id, node]))
}
