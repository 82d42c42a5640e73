import { isRecord, ownEntry } from '#shared/core/record.ts'
import { createAssetCanvasDocument, isAssetCanvasDocument } from './asset-canvas.ts'
import { CANVAS_ID_PATTERN } from './canvas-limits.ts'
import { indexValidator } from './canvas-validators.ts'
import type { CanvasBoard } from './schemas/asset-canvas-schema.ts'
import type { CanvasIndex } from './schemas/canvas-index-schema.ts'
import type { AssetCanvasEditorLayout } from './schemas/editor-layout-schema.ts'

const COLUMN_STEP = 560
const ROW_STEP = 480
const ROWS_PER_COLUMN = 3
const MARGIN = 96

export function isCanvasId(value: unknown): value is string {
  return typeof value === 'string' && CANVAS_ID_PATTERN.test(value)
}

/** Joins text only: the id must have passed `isCanvasId`. */
export function canvasBoardPath(id: string): string {
  return `canvas/boards/${id}.json`
}

export function createCanvasBoard(id: string = crypto.randomUUID()): CanvasBoard {
  return { id, ...createAssetCanvasDocument() }
}

export function isCanvasBoard(value: unknown): value is CanvasBoard {
  if (!isRecord(value)) return false
  const { id, ...board } = value
  return isCanvasId(id) && isAssetCanvasDocument(board)
}

/** The schema, then: no id twice in one list, and the main document is a listed one. */
export function isCanvasIndex(value: unknown): value is CanvasIndex {
  if (!indexValidator.check(value)) return false
  const { boards, documents, tables = [], mainDocumentId } = value
  return (
    [boards, documents, tables].every((list) => new Set(list.map(({ id }) => id)).size === list.length) &&
    (mainDocumentId === undefined || documents.some(({ id }) => id === mainDocumentId))
  )
}

/** A layout with an entry for exactly these nodes. Those without one fill columns to the right of the rest. */
export function fitCanvasLayout<Layout extends Pick<AssetCanvasEditorLayout, 'nodes'>>(
  nodes: readonly { id: string }[],
  layout: Layout,
): Layout {
  const known = nodes.map(({ id }) => ownEntry(layout.nodes, id))
  const firstColumn = known.reduce((x, entry) => (entry ? Math.max(x, entry.x + COLUMN_STEP) : x), MARGIN)
  let placed = 0
  const nextPlace = () => {
    const slot = placed++
    return {
      x: firstColumn + Math.floor(slot / ROWS_PER_COLUMN) * COLUMN_STEP,
      y: MARGIN + (slot % ROWS_PER_COLUMN) * ROW_STEP,
    }
  }
  return { ...layout, nodes: Object.fromEntries(nodes.map(({ id }, at) => [id, known[at] ?? nextPlace()])) }
}
