import {
  codePointLength,
  MAX_CANVAS_TITLE_LENGTH,
  MAX_TABLE_CELL_LENGTH,
  MAX_TABLE_COLUMNS,
  MAX_TABLE_ROWS,
} from '../canvas-limits.ts'
import type { CanvasTable } from '../schemas/canvas-table-schema.ts'
import { canvasCell, createEmptyRow, createTextColumn, parseCanvasCell } from './index.ts'
import { tableProblem } from './table-problem.ts'

const MAX_TEXT_LENGTH = 4 * 1024 * 1024

export type Delimiter = ',' | '\t'

/** Rows of fields, which may differ in length. A final line end adds no row; the empty text is one empty field. */
export function parseDelimitedTable(text: string, delimiter: Delimiter): string[][] {
  if (isLonger(text, MAX_TEXT_LENGTH)) throw tableProblem('table_size')
  const rows: string[][] = []
  let row: string[] = []
  for (let at = text.startsWith('\uFEFF') ? 1 : 0; ;) {
    const { field, end } = text[at] === '"' ? readQuoted(text, at + 1) : readBare(text, at, delimiter)
    if (isLonger(field, MAX_TABLE_CELL_LENGTH)) throw tableProblem('table_cell_length')
    if (!endsField(text[end], delimiter)) throw tableProblem('table_text_after_quote')
    if (row.push(field) > MAX_TABLE_COLUMNS) throw tableProblem('table_columns')
    at = end + (text.startsWith('\r\n', end) ? 2 : 1)
    if (text[end] === delimiter) continue

    // One more than a table holds: the first may be a header.
    if (rows.push(row) > MAX_TABLE_ROWS + 1) throw tableProblem('table_rows')
    if (at >= text.length) return rows
    row = []
  }
}

/** The column titles, then the rows; CR LF between lines, and no byte order mark. */
export function serializeDelimitedTable({ columns, rows }: CanvasTable, delimiter: Delimiter): string {
  const quote = (field: string) =>
    field.includes(delimiter) || /["\r\n]/.test(field) ? `"${field.replaceAll('"', '""')}"` : field
  const lines = [
    columns.map(({ title }) => title),
    ...rows.map((row) => columns.map(({ id }) => String(canvasCell(row, id) ?? ''))),
  ]
  return lines.map((fields) => fields.map(quote).join(delimiter)).join('\r\n')
}

/** Replaces the table's columns and rows. The first line is the header, and every column is text. */
export function importCanvasCsv(table: CanvasTable, text: string, delimiter: Delimiter = ','): CanvasTable {
  const lines = parseDelimitedTable(text, delimiter)
  const [header = [], ...data] = lines
  const columns = Array.from({ length: widthOf(lines) }, (_, at) => {
    const title = Array.from(header[at] ?? '')
      .slice(0, MAX_CANVAS_TITLE_LENGTH)
      .join('')
    return createTextColumn(title || `Column ${at + 1}`)
  })
  const rows = data.map((fields) => ({
    id: crypto.randomUUID(),
    cells: Object.fromEntries(columns.map(({ id }, at) => [id, fields[at] ?? ''])),
  }))
  return { ...table, columns, rows }
}

/** Pastes tab-separated text with its first field at this row and column (from 0), growing the table to fit. */
export function pasteCanvasCells(
  table: CanvasTable,
  text: string,
  firstRow: number,
  firstColumn: number,
): CanvasTable {
  const lines = parseDelimitedTable(text, '\t')
  const rowEnd = firstRow + lines.length
  const columnEnd = firstColumn + widthOf(lines)
  if (firstRow < 0 || firstColumn < 0 || rowEnd > MAX_TABLE_ROWS || columnEnd > MAX_TABLE_COLUMNS) {
    throw tableProblem('table_paste')
  }

  const pasted = structuredClone(table)
  const { columns, rows } = pasted
  while (columns.length < columnEnd) columns.push(createTextColumn(`Column ${columns.length + 1}`))
  while (rows.length < rowEnd) rows.push(createEmptyRow())
  for (const [line, fields] of lines.entries()) {
    const cells = fields.map((field, at) => {
      const { id, type } = columns[firstColumn + at]!
      return [id, parseCanvasCell(field, type)] as const
    })
    const row = rows[firstRow + line]!
    row.cells = { ...row.cells, ...Object.fromEntries(cells) } // assigning would lose a column "__proto__"
  }
  return pasted
}

function readQuoted(text: string, start: number) {
  let closing = text.indexOf('"', start)
  while (closing >= 0 && text[closing + 1] === '"') closing = text.indexOf('"', closing + 2)
  const field = text.slice(start, closing < 0 ? undefined : closing).replaceAll('""', '"')
  if (closing >= 0) return { field, end: closing + 1 }
  throw tableProblem(isLonger(field, MAX_TABLE_CELL_LENGTH) ? 'table_cell_length' : 'table_open_quote')
}

function readBare(text: string, start: number, delimiter: Delimiter) {
  let end = start
  while (!endsField(text[end], delimiter)) end++
  return { field: text.slice(start, end), end }
}

function endsField(character: string | undefined, delimiter: Delimiter) {
  return character === undefined || character === delimiter || character === '\n' || character === '\r'
}

function isLonger(text: string, limit: number) {
  return text.length > limit && codePointLength(text) > limit
}

function widthOf(lines: readonly string[][]) {
  return Math.max(...lines.map((fields) => fields.length))
}
