import { withCode, type KnownErrorCode } from '#shared/core/known-errors.ts'
import { countText } from '#shared/core/limit-text.ts'
import { MAX_TABLE_CELL_LENGTH, MAX_TABLE_COLUMNS, MAX_TABLE_ROWS } from '../canvas-limits.ts'
import type { CanvasTableColumn } from '../schemas/canvas-table-schema.ts'

const MAX_SHOWN_CELL = 60
const LIMITS = {
  cellLength: countText(MAX_TABLE_CELL_LENGTH),
  columns: countText(MAX_TABLE_COLUMNS),
  rows: countText(MAX_TABLE_ROWS),
}

const PROBLEMS = {
  table_boolean: 'Enter true or false for a boolean cell.',
  table_cell_length: `Cells support up to ${LIMITS.cellLength} characters.`,
  table_columns: `Tables support up to ${LIMITS.columns} columns.`,
  table_long_number: 'A number keeps about 15 digits. Use a text column for longer ones.',
  table_number: 'Enter a finite number for a number cell.',
  table_open_quote: 'A quoted cell is missing its closing quote.',
  table_paste: `Paste exceeds the table limit (${LIMITS.rows} rows, ${LIMITS.columns} columns).`,
  table_rows: `Tables support up to ${LIMITS.rows} rows.`,
  table_size: 'The table is too large.',
  table_text_after_quote: 'Unexpected text after a quoted cell.',
} satisfies Partial<Record<KnownErrorCode, string>>

/** Why a cell, a paste or a file is refused. The agent reads the sentence too. */
export function tableProblem(code: keyof typeof PROBLEMS): Error {
  return withCode(code, new Error(PROBLEMS[code]), LIMITS)
}

export interface CellPlace {
  row: number
  column: string
  text: string
}

/** Which problem a text is in a column of this type. */
export function misfit(type: CanvasTableColumn['type'], text: string) {
  if (type !== 'number') return 'boolean'
  return /^[-+]?\d(?:[.,\s'’]?\d){15,}$/.test(text.trim()) ? 'long_number' : 'number'
}

/** Names the cell that doesn't fit its column's type. */
export function misfitProblem(type: 'number' | 'boolean', { row, column, text }: CellPlace): Error {
  const cell = text.replace(/\s+/g, ' ').slice(0, MAX_SHOWN_CELL)
  const kind = misfit(type, text)
  const reason = PROBLEMS[`table_${kind}`]
  const error = new Error(`Row ${row}, “${column}”, “${cell}”: ${reason}`)
  return withCode(`table_${kind}_cell`, error, { row, column, cell })
}
