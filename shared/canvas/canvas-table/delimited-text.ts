import {
  codePointLength,
  MAX_CANVAS_TITLE_LENGTH,
  MAX_TABLE_CELL_LENGTH,
  MAX_TABLE_COLUMNS,
  MAX_TABLE_ROWS,
  MAX_TABLE_TEXT_LENGTH,
} from '../canvas-limits.ts'
import type { CanvasTable } from '../schemas/canvas-table-schema.ts'
import { formatCell, readColumns, type DecimalHints, type DecimalSign } from './column-cells.ts'
import { canvasCell, createEmptyRow, createTextColumn } from './index.ts'
import { tableProblem } from './table-problem.ts'

/** Most spreadsheets write ";" where "," is the decimal sign. */
export type Delimiter = ',' | ';' | '\t'

/** An import must see which sign separates the cells, so the other one is quoted too. */
const NEEDS_QUOTES = { ',': /[,;"\r\n]/, ';': /[,;"\r\n]/, '\t': /[\t\r\n]/ }
/** Beside ";" a number below the header needs no quotes for its comma. */
const DECIMAL_COMMA = /^[-+\d.\s]*,\d+$/

interface Field {
  field: string
  end: number
}

/** Rows of fields, which may differ in length. A final line end adds no row; the empty text is one empty field. */
export function parseDelimitedTable(text: string, delimiter: Delimiter): string[][] {
  return parseRows(text, delimiter, (at) => {
    if (text[at] !== '"') return readBare(text, at, delimiter)
    const quoted = readQuoted(text, at)
    if (quoted) return quoted
    const isTooLong = isLonger(text.slice(at + 1), MAX_TABLE_CELL_LENGTH)
    throw tableProblem(isTooLong ? 'table_cell_length' : 'table_open_quote')
  })
}

/** The rows of copied cells. A spreadsheet quotes only those with a tab or a line break; other quotes are the person's. */
export function parseCopiedCells(text: string): string[][] {
  return parseRows(text, '\t', (at) => {
    const quoted = text[at] === '"' ? readQuoted(text, at) : undefined
    const isQuoted = quoted && endsField(text[quoted.end], '\t') && NEEDS_QUOTES['\t'].test(quoted.field)
    return isQuoted ? quoted : readBare(text, at, '\t')
  })
}

function parseRows(text: string, delimiter: Delimiter, readField: (at: number) => Field): string[][] {
  if (isLonger(text, MAX_TABLE_TEXT_LENGTH)) throw tableProblem('table_size')
  const rows: string[][] = []
  let row: string[] = []
  for (let at = text.startsWith('\uFEFF') ? 1 : 0; ;) {
    const { field, end } = readField(at)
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

/** The column titles, then the rows; CR LF between lines, and no byte order mark. With tabs it is text for the clipboard. */
export function serializeDelimitedTable(
  { columns, rows }: CanvasTable,
  delimiter: Delimiter,
  sign: DecimalSign = '.',
): string {
  const lines = [
    columns.map(({ title }) => title),
    ...rows.map((row) => columns.map(({ id }) => formatCell(canvasCell(row, id), sign))),
  ]
  return formatRows(lines, delimiter)
}

export function formatRows(lines: readonly string[][], delimiter: Delimiter): string {
  const write = (field: string, isHeader: boolean) => {
    const isNumber = delimiter === ';' && !isHeader && DECIMAL_COMMA.test(field)
    return NEEDS_QUOTES[delimiter].test(field) && !isNumber ? `"${field.replaceAll('"', '""')}"` : field
  }
  return lines.map((fields, at) => fields.map((field) => write(field, at === 0)).join(delimiter)).join('\r\n')
}

/**
 * Replaces the table's columns and rows; the first line is the header. A column stays what it was where the title is the
 * same, and a row where its first cell is the same. New columns are text.
 */
export function importCanvasCsv(
  table: CanvasTable,
  text: string,
  named?: '\t',
  { usual = [], answer }: DecimalHints = {},
): CanvasTable {
  const { delimiter, content } = named ? { delimiter: named, content: text } : csvContent(text, usual)
  const lines = parseDelimitedTable(content, delimiter)
  const [header = [], ...data] = lines
  const before = [...table.columns]
  const columns = Array.from({ length: widthOf(lines) }, (_, at) => {
    const title =
      Array.from(header[at] ?? '')
        .slice(0, MAX_CANVAS_TITLE_LENGTH)
        .join('') || `Column ${at + 1}`
    const same = before.findIndex((column) => column.title === title)
    const column = same < 0 ? createTextColumn(title) : before.splice(same, 1)[0]!
    return { column, fields: data.map((line) => line[at] ?? '') }
  })
  // Only a hint: Swiss spreadsheets and many programs write ";" beside a decimal point.
  const suggested = delimiter === ';' ? ',' : '.'
  // The header is row 1, as in the spreadsheet.
  const cells = readColumns(columns, { firstRow: 2, answer, usual: [suggested, ...usual] })
  const ids = rowIds(table)
  const rows = data.map((_, at) => ({
    id: ids.get(String(cells[0]![at] ?? ''))?.shift() ?? crypto.randomUUID(),
    cells: Object.fromEntries(columns.map(({ column }, position) => [column.id, cells[position]![at]!])),
  }))
  return { ...table, columns: columns.map(({ column }) => column), rows }
}

/** Without the line "sep=;", with which a spreadsheet may say what separates the fields. Else the header tells. */
function csvContent(text: string, usual: readonly DecimalSign[]): { delimiter: Delimiter; content: string } {
  const [line, named] = /^\uFEFF?sep=([,;\t])\r?\n/.exec(text) ?? []
  if (line) return { delimiter: named as Delimiter, content: text.slice(line.length) }
  const [header = '', ...lines] = text.replace(/"[^"]*"/g, '').split(/[\r\n]+/)
  const count = (delimiter: Delimiter) => header.split(delimiter).length - 1
  const [semicolons, commas] = [count(';'), count(',')]
  // As many commas are the titles' own, as in "Price, net;HP".
  if (semicolons + commas > 0) return { delimiter: semicolons >= commas ? ';' : ',', content: text }

  // A single column has no separator: its commas may all be decimal signs.
  const isOneColumn =
    usual.includes(',') && lines.every((line) => !line.includes(',') || DECIMAL_COMMA.test(line))
  return { delimiter: isOneColumn && text.includes(',') ? ';' : ',', content: text }
}

/** The ids of the rows by their first cell. */
function rowIds({ columns, rows }: CanvasTable) {
  const ids = new Map<string, string[]>()
  for (const row of rows) {
    const first = String(canvasCell(row, columns[0]?.id ?? '') ?? '')
    ids.set(first, [...(ids.get(first) ?? []), row.id])
  }
  return ids
}

/** Pastes tab-separated text with its first field at this row and column (from 0), growing the table to fit. */
export function pasteCanvasCells(
  table: CanvasTable,
  text: string,
  firstRow: number,
  firstColumn: number,
  hints: DecimalHints = {},
): CanvasTable {
  const lines = parseCopiedCells(text)
  const rowEnd = firstRow + lines.length
  const columnEnd = firstColumn + widthOf(lines)
  if (firstRow < 0 || firstColumn < 0 || rowEnd > MAX_TABLE_ROWS || columnEnd > MAX_TABLE_COLUMNS) {
    throw tableProblem('table_paste')
  }

  const pasted = structuredClone(table)
  const { columns, rows } = pasted
  while (columns.length < columnEnd) columns.push(createTextColumn(`Column ${columns.length + 1}`))
  while (rows.length < rowEnd) rows.push(createEmptyRow())
  const block = columns.map((column, at) => ({
    column,
    fields: lines.map((fields) => fields[at - firstColumn] ?? ''),
  }))
  const cells = readColumns(block, { ...hints, firstRow: firstRow + 1 })
  for (const [line, fields] of lines.entries()) {
    const places = fields.map((_, at) => firstColumn + at)
    const typed = places.map((at) => [columns[at]!.id, cells[at]![line]!] as const)
    const row = rows[firstRow + line]!
    row.cells = { ...row.cells, ...Object.fromEntries(typed) } // assigning would lose a column "__proto__"
  }
  return pasted
}

/** `undefined` when the quote at this place is never closed. */
function readQuoted(text: string, quote: number): Field | undefined {
  const start = quote + 1
  let closing = text.indexOf('"', start)
  while (closing >= 0 && text[closing + 1] === '"') closing = text.indexOf('"', closing + 2)
  if (closing < 0) return undefined
  return { field: text.slice(start, closing).replaceAll('""', '"'), end: closing + 1 }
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
