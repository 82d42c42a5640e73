import type { CanvasTable } from '#shared/canvas/canvas-table/index.ts'
import { clamp } from '../../model/board-layout.ts'
import { columnStart, ROW_HEIGHT, ROW_NUMBER_WIDTH, type CellPlace } from '../table-grid.tsx'

/** All four are indices inside the range. */
export interface CellRange {
  top: number
  bottom: number
  left: number
  right: number
}

/** The active cell is known by its ids too, so that it stays the same when someone inserts rows above it. */
export interface CellSelection extends CellPlace {
  rowId?: string
  columnId?: string
  /** How far the selection reaches from the active cell. */
  reach: CellPlace
}

type Keys = Pick<KeyboardEvent, 'key' | 'shiftKey' | 'ctrlKey' | 'metaKey' | 'altKey'>

export function selectCells(table: CanvasTable, active: CellPlace, end = active): CellSelection {
  const [from, to] = [inside(table, active), inside(table, end)]
  return {
    ...from,
    rowId: table.rows[from.row]?.id,
    columnId: table.columns[from.column]?.id,
    reach: { row: to.row - from.row, column: to.column - from.column },
  }
}

/** Where the selection is in the table as it is now. */
export function locateSelection(table: CanvasTable, { row, column, rowId, columnId, reach }: CellSelection) {
  const indexOf = (items: { id: string }[], id: string | undefined, before: number) => {
    const at = items.findIndex((item) => item.id === id)
    return at < 0 ? before : at
  }
  const active = inside(table, {
    row: indexOf(table.rows, rowId, row),
    column: indexOf(table.columns, columnId, column),
  })
  const end = inside(table, { row: active.row + reach.row, column: active.column + reach.column })
  const range: CellRange = {
    top: Math.min(active.row, end.row),
    bottom: Math.max(active.row, end.row),
    left: Math.min(active.column, end.column),
    right: Math.max(active.column, end.column),
  }
  return { active, end, range }
}

/** The cell that a navigation key leads to. Nothing for other keys, and for Tab at either end of the table. */
export function placeAfterKey(
  table: CanvasTable,
  { row, column }: CellPlace,
  { key, shiftKey, ctrlKey, metaKey, altKey }: Keys,
  rowsPerPage: number,
): CellPlace | undefined {
  if (altKey) return undefined
  const toEdge = ctrlKey || metaKey
  const step = toEdge ? Infinity : 1
  const by = (down: number, across: number) => inside(table, { row: row + down, column: column + across })
  switch (key) {
    case 'ArrowUp':
      return by(-step, 0)
    case 'ArrowDown':
      return by(step, 0)
    case 'ArrowLeft':
      return by(0, -step)
    case 'ArrowRight':
      return by(0, step)
    case 'PageUp':
      return by(-rowsPerPage, 0)
    case 'PageDown':
      return by(rowsPerPage, 0)
    case 'Home':
      return by(toEdge ? -Infinity : 0, -Infinity)
    case 'End':
      return by(toEdge ? Infinity : 0, Infinity)
    case 'Enter':
      return by(shiftKey ? -1 : 1, 0)
    case 'Tab': {
      const width = table.columns.length
      const next = row * width + column + (shiftKey ? -1 : 1)
      const isInside = next >= 0 && next < table.rows.length * width
      return isInside ? { row: Math.floor(next / width), column: next % width } : undefined
    }
    default:
      return undefined
  }
}

/** Scrolls just enough to show a cell beside the sticky headers. The cell needn't be drawn yet. */
export function revealCell(scroller: HTMLElement, { columns }: CanvasTable, { row, column }: CellPlace) {
  const { scrollTop, scrollLeft, clientHeight, clientWidth } = scroller
  const leftmost = columnStart(columns, column) - ROW_NUMBER_WIDTH
  scroller.scrollTo({
    top: Math.min(row * ROW_HEIGHT, Math.max(scrollTop, (row + 2) * ROW_HEIGHT - clientHeight)),
    left: Math.min(leftmost, Math.max(scrollLeft, columnStart(columns, column + 1) - clientWidth)),
  })
}

function inside({ rows, columns }: CanvasTable, { row, column }: CellPlace): CellPlace {
  return { row: clamp(row, 0, rows.length - 1), column: clamp(column, 0, columns.length - 1) }
}
