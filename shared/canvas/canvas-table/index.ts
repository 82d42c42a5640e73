import { ownEntry } from '#shared/core/record.ts'
import { codePointLength, MAX_TABLE_CELL_LENGTH } from '../canvas-limits.ts'
import { tableValidator } from '../canvas-validators.ts'
import type {
  CanvasCell,
  CanvasTable,
  CanvasTableColumn,
  CanvasTableRow,
} from '../schemas/canvas-table-schema.ts'
import { misfit, tableProblem } from './table-problem.ts'

export type { CanvasTable }

const CELL_TYPES = { text: 'string', number: 'number', boolean: 'boolean' }
const DECIMAL = /^[+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?$/i
/** Such as an account's ID. As a number it may lose its last digits. */
const LONG_INTEGER = /^[+-]?\d{16,}$/
/** Spreadsheet programs write the words of the person's language. */
const TRUE = new Set(['true', '1', 'wahr', 'vrai', 'verdadero', 'vero', 'verdadeiro', 'waar', 'истина', '真'])
const FALSE = new Set(['false', '0', 'falsch', 'faux', 'falso', 'onwaar', 'ложь', '假'])

export function canvasTablePath(id: string): string {
  return `canvas/tables/${id}.json`
}

/** A missing cell (`undefined`) and a `null` cell are both empty. */
export function canvasCell(row: CanvasTableRow | undefined, columnId: string): CanvasCell | undefined {
  return ownEntry(row?.cells, columnId)
}

/** The schema, then: no id occurs twice, and every cell stands under a column and fits its type. */
export function isCanvasTable(table: unknown): table is CanvasTable {
  if (!tableValidator.check(table)) return false
  const types = new Map(table.columns.map(({ id, type }) => [id, CELL_TYPES[type]]))
  const rows = new Set(table.rows.map(({ id }) => id))
  return (
    types.size === table.columns.length &&
    rows.size === table.rows.length &&
    table.rows.every(({ cells }) =>
      Object.entries(cells).every(([id, cell]) =>
        cell === null ? types.has(id) : typeof cell === types.get(id),
      ),
    )
  )
}

export function createCanvasTable(title = 'Untitled table', id: string = crypto.randomUUID()): CanvasTable {
  const columns = ['Name', 'Value', 'Notes'].map(createTextColumn)
  return { version: 1, id, title, columns, rows: Array.from({ length: 3 }, createEmptyRow) }
}

export function createTextColumn(title: string): CanvasTableColumn {
  return { id: crypto.randomUUID(), title, type: 'text' }
}

export function createEmptyRow(): CanvasTableRow {
  return { id: crypto.randomUUID(), cells: {} }
}

/** The value of typed text in a column of this type. Throws a sentence for the person when it doesn't fit. */
export function parseCanvasCell(text: string, type: CanvasTableColumn['type']): CanvasCell {
  if (codePointLength(text) > MAX_TABLE_CELL_LENGTH) throw tableProblem('table_cell_length')
  const cell = readCell(text, type)
  if (cell === undefined) throw tableProblem(`table_${misfit(type, text)}`)
  return cell
}

/** `undefined` when the text doesn't fit the type. */
export function readCell(text: string, type: CanvasTableColumn['type']): CanvasCell | undefined {
  if (type === 'text') return text
  const typed = text.trim().toLowerCase()
  if (!typed) return null
  if (type === 'boolean') return TRUE.has(typed) || (FALSE.has(typed) ? false : undefined)
  const number = DECIMAL.test(typed) ? Number(typed) : NaN
  if (!Number.isFinite(number)) return undefined
  return LONG_INTEGER.test(typed) && String(number) !== typed ? undefined : number
}
