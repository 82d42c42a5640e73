import { errorMessage } from '#shared/core/error-message.ts'
import { isRecord } from '#shared/core/record.ts'
import { sameJson } from '#shared/core/same-json.ts'
import { validateAssetCanvasDocument } from '../asset-canvas.ts'
import { canvasNodeLayout } from '../canvas-node-layout.ts'
import { boardContentValidator } from '../canvas-validators.ts'
import type { AssetCanvasContent, AssetCanvasNode } from '../schemas/asset-canvas-schema.ts'
import type { CanvasOp } from '../schemas/canvas-ops-schema.ts'
import { CanvasOpError } from './canvas-op-error.ts'
import { mergePatch, mergePatchBetween, refuseDeepNesting, type MergePatch } from './merge-patch.ts'

const MAX_REPORTED_ISSUES = 3

/** A board in its file form: no editor layout. */
type Board = AssetCanvasContent & { id?: string }

/**
 * Applies the whole list or throws a `CanvasOpError`. Only the end state is validated, and not even that with
 * `check: false`. Applying `inverse` to the result gives back the given board.
 */
export function applyCanvasOps<Given extends Board>(
  given: Given,
  ops: readonly CanvasOp[],
  { check = true }: { check?: boolean } = {},
): { board: Given; inverse: CanvasOp[] } {
  const board = { ...given, nodes: [...given.nodes], edges: [...given.edges] }
  const inverse = ops.map((op) => applyInPlace(board, op)).reverse()
  const issue = check ? canvasBoardIssue(board) : undefined
  if (issue) throw new CanvasOpError(issue)
  return { board, inverse }
}

/** Why the board can't be saved; `undefined` when it can. */
export function canvasBoardIssue({ id: _id, ...content }: Board): string | undefined {
  const { nodes, edges } = content
  if (!boardContentValidator.check(content)) {
    return boardContentValidator
      .issues(content)
      .slice(0, MAX_REPORTED_ISSUES)
      .map(({ pointer, message }) => `${locate(pointer, nodes)}: ${message}`)
      .join('; ')
  }
  // The schema lets a node lack its position; it gets an entry all the same, so that the rules name it.
  const origin = { x: 0, y: 0 }
  const entries = nodes.map((node) => [node.id, node.position ? canvasNodeLayout(node) : origin] as const)
  try {
    validateAssetCanvasDocument({ nodes, edges, editorLayout: { nodes: Object.fromEntries(entries) } })
    return undefined
  } catch (error) {
    return errorMessage(error)
  }
}

/** The operations that turn one board into another. The order of nodes and edges that both have is not carried over. */
export function canvasDiffOps(before: Board, after: Board): CanvasOp[] {
  const keptEdges = keptById(before.edges, after.edges, sameJson)
  const keptNodes = keptById(before.nodes, after.nodes, (old, node) => old.type === node.type)

  const ops: CanvasOp[] = []
  for (const { id } of before.edges) if (!keptEdges.has(id)) ops.push({ op: 'remove-edge', id })
  for (const { id } of before.nodes) if (!keptNodes.has(id)) ops.push({ op: 'remove-node', id })
  for (const [index, node] of after.nodes.entries()) {
    if (!keptNodes.has(node.id)) ops.push({ op: 'add-node', node, index })
  }
  for (const node of after.nodes) {
    const old = keptNodes.get(node.id)
    const patch = old && mergePatchBetween(old, node)
    if (patch) ops.push({ op: 'update-node', id: node.id, patch })
  }
  for (const edge of after.edges) if (!keptEdges.has(edge.id)) ops.push({ op: 'add-edge', edge })
  return ops
}

/** Returns the operation that undoes it. */
function applyInPlace({ nodes, edges }: Board, op: CanvasOp): CanvasOp {
  refuseDeepNesting(op)
  switch (op.op) {
    case 'add-node':
      insert(nodes, op.node, { kind: 'node', index: op.index })
      return { op: 'remove-node', id: op.node.id }
    case 'add-edge':
      insert(edges, op.edge, { kind: 'edge', index: op.index })
      return { op: 'remove-edge', id: op.edge.id }
    case 'remove-node': {
      const index = indexOf(nodes, op.id, 'node')
      return { op: 'add-node', node: nodes.splice(index, 1)[0]!, index }
    }
    case 'remove-edge': {
      const index = indexOf(edges, op.id, 'edge')
      return { op: 'add-edge', edge: edges.splice(index, 1)[0]!, index }
    }
    case 'update-node':
      return { op: 'update-node', id: op.id, patch: patchNode(nodes, op.id, op.patch) }
  }
}

function insert<Item extends { id: string }>(
  list: Item[],
  item: Item,
  { kind, index = list.length }: { kind: string; index?: number },
) {
  if (list.some(({ id }) => id === item.id)) {
    throw new CanvasOpError(`The board already has ${kind} ${item.id}`, true)
  }
  list.splice(index, 0, item)
}

function indexOf(list: readonly { id: string }[], id: string, kind: string) {
  const index = list.findIndex((item) => item.id === id)
  if (index < 0) throw new CanvasOpError(`The board has no ${kind} ${id}`, true)
  return index
}

function patchNode(nodes: AssetCanvasNode[], id: string, patch: MergePatch) {
  const index = indexOf(nodes, id, 'node')
  if (!isRecord(patch) || Object.hasOwn(patch, 'id') || Object.hasOwn(patch, 'type')) {
    throw new CanvasOpError(`Node ${id}: a patch is an object that doesn't change id or type`)
  }
  const { value, undo } = mergePatch(nodes[index], patch)
  nodes[index] = value
  return undo
}

/** "/nodes/3/data/prompt" → "Node hero /data/prompt". */
function locate(pointer: string, nodes: readonly unknown[]) {
  const [, position, rest] = /^\/nodes\/(\d+)(\/.*)?$/s.exec(pointer) ?? []
  if (position === undefined) return pointer
  const node = nodes[Number(position)]
  const name = isRecord(node) && typeof node.id === 'string' && node.id ? node.id : position
  return rest ? `Node ${name} ${rest}` : `Node ${name}`
}

/** The items of `before` that `after` still has, by id. */
function keptById<Item extends { id: string }>(
  before: readonly Item[],
  after: readonly Item[],
  isKept: (old: Item, item: Item) => boolean,
) {
  const olds = new Map(before.map((item) => [item.id, item]))
  const kept = new Map<string, Item>()
  for (const item of after) {
    const old = olds.get(item.id)
    if (old && isKept(old, item)) kept.set(item.id, old)
  }
  return kept
}
