import { readColumns, type DecimalSign } from '#shared/canvas/canvas-table/column-cells.ts'
import {
  createEmptyRow,
  createTextColumn,
  parseCanvasCell,
  type CanvasTable,
} from '#shared/canvas/canvas-table/index.ts'
import type {
  CanvasCell,
  CanvasTableColumn,
  CanvasTableRow,
} from '#shared/canvas/schemas/canvas-table-schema.ts'
import { t } from '../../../i18n/translate.ts'
import { cellText, copiedTable, ownDecimalSign } from '../cell-text.ts'
import type { CellRange } from './cell-selection.ts'
import '../texts.ts'

// Each edit keeps the identity of the rows that it doesn't touch: checking and comparing then skip them.

export function addRow(table: CanvasTable): CanvasTable {
  return { ...table, rows: [...table.rows, createEmptyRow()] }
}

export function deleteRow(table: CanvasTable, rowId: string): CanvasTable {
  return { ...table, rows: table.rows.filter(({ id }) => id !== rowId) }
}

export function addColumn(table: CanvasTable): CanvasTable {
  const title = t('tableNode.columnName', { number: table.columns.length + 1 })
  return { ...table, columns: [...table.columns, createTextColumn(title)] }
}

export function deleteColumn(table: CanvasTable, columnId: string): CanvasTable {
  return {
    ...table,
    columns: table.columns.filter(({ id }) => id !== columnId),
    rows: table.rows.map(({ id, cells: { [columnId]: _deleted, ...cells } }) => ({ id, cells })),
  }
}

export function changeColumn(
  table: CanvasTable,
  columnId: string,
  patch: Partial<CanvasTableColumn>,
): CanvasTable {
  const columns = table.columns.map((column) => (column.id === columnId ? { ...column, ...patch } : column))
  return { ...table, columns }
}

/** Throws when one of the column's cells doesn't fit the type. `answer` is the decimal sign that the person named. */
export function convertColumn(
  table: CanvasTable,
  columnId: string,
  type: CanvasTableColumn['type'],
  answer?: DecimalSign,
): CanvasTable {
  const position = table.columns.findIndex(({ id }) => id === columnId)
  if (table.columns[position]!.type === type) return table
  const changed = changeColumn(table, columnId, { type })
  const columns = changed.columns.map((column, at) => {
    const isWritten = at === position || column.type === 'text'
    return { column, fields: isWritten ? table.rows.map((row) => cellText(row, column.id)) : [] }
  })

  // Which program wrote the text isn't known any more, and many write a decimal point in every language.
  const hasPoint = columns[position]!.fields.some((field) => field.includes('.'))
  const usual = hasPoint ? [] : [ownDecimalSign()]
  const cells = readColumns(columns, { firstRow: 1, answer, usual })[position]!
  return { ...changed, rows: table.rows.map((row, at) => withCell(row, columnId, cells[at]!)) }
}

export function setCell(table: CanvasTable, rowId: string, columnId: string, cell: CanvasCell): CanvasTable {
  return { ...table, rows: table.rows.map((row) => (row.id === rowId ? withCell(row, columnId, cell) : row)) }
}

export function clearCells(table: CanvasTable, { top, bottom, left, right }: CellRange): CanvasTable {
  const columns = table.columns.slice(left, right + 1)
  const cleared = (row: CanvasTableRow) => {
    const filled = columns.filter(({ id }) => cellText(row, id) !== '')
    const empty = Object.fromEntries(filled.map(({ id, type }) => [id, parseCanvasCell('', type)]))
    return filled.length > 0 ? { ...row, cells: { ...row.cells, ...empty } } : row
  }
  return { ...table, rows: table.rows.map((row, at) => (at >= top && at <= bottom ? cleared(row) : row)) }
}

/** The cells as tab-separated lines. A single plain value stays unquoted, because it is pasted like typing. */
export function copiedCells(table: CanvasTable, { top, bottom, left, right }: CellRange): string {
  const [first, ...rows] = table.rows.slice(top, bottom + 1)
  const columns = table.columns
    .slice(left, right + 1)
    .map((column) => ({ ...column, title: cellText(first, column.id) }))
  const { title } = columns[0]!
  if (top === bottom && left === right && !isCellBlock(title)) return title
  return copiedTable({ ...table, columns, rows }) // the first row stands in for the header
}

export function isCellBlock(text: string): boolean {
  return /[\t\r\n]/.test(text)
}

function withCell(row: CanvasTableRow, columnId: string, cell: CanvasCell): CanvasTableRow {
  return { ...row, cells: { ...row.cells, [columnId]: cell } }
}
