import { createHash } from 'node:crypto'
import { MAX_TABLE_ROWS } from '#shared/canvas/canvas-limits.ts'
import { isCanvasTable, parseCanvasCell, type CanvasTable } from '#shared/canvas/canvas-table/index.ts'
import { tableValidator } from '#shared/canvas/canvas-validators.ts'
import type { CanvasTableColumn } from '#shared/canvas/schemas/canvas-table-schema.ts'
import { isRecord } from '#shared/core/record.ts'
import { canvasFileError, checkCanvasJson, parseUncheckedCanvasJson } from '../../projects/canvas-files.ts'

const MAX_REPORTED_PROBLEMS = 8
const MAX_SHOWN_CELL = 60

/**
 * The table of a file, which agents and people also edit by hand. What can mean only one thing is read as that, and a
 * number in quotes as JSON writes numbers; for all else the error names the row and the column.
 */
export function parseCanvasTable(text: string, name: string): CanvasTable {
  const json = parseUncheckedCanvasJson(text, name)
  if (isCanvasTable(json)) return json
  const table = checkCanvasJson(withMeantValues(json), name, tableValidator)
  if (isCanvasTable(table)) return table
  throw canvasFileError(name, tableProblems(table).slice(0, MAX_REPORTED_PROBLEMS).join('; '))
}

/** Gives new rows an ID, and each cell the type of its column where it can be read so. */
function withMeantValues(json: unknown): unknown {
  if (!isRecord(json) || !Array.isArray(json.columns) || !Array.isArray(json.rows)) return json
  if (json.rows.length > MAX_TABLE_ROWS) return json // refused anyway, and a file has room for a million
  const types = new Map(json.columns.filter(isRecord).map(({ id, type }) => [id, type]))
  const ids = new Set(json.rows.filter(isRecord).map(({ id }) => id))
  const rows = json.rows.map((row: unknown) => {
    if (!isRecord(row)) return row
    const { id = newRowId(row, ids), cells = {} } = row
    if (!isRecord(cells)) return row
    const typed = Object.entries(cells).map(([column, cell]) => [column, meantCell(cell, types.get(column))])
    return { ...row, id, cells: Object.fromEntries(typed) }
  })
  return { ...json, rows }
}

/** The same at every read, also after rows were added above: the editor keeps unsaved changes by row. */
function newRowId(row: object, taken: Set<unknown>) {
  const hash = createHash('sha256').update(JSON.stringify(row)).digest('hex').slice(0, 12)
  let id = `row-${hash}`
  for (let copy = 2; taken.has(id); copy++) id = `row-${hash}-${copy}`
  taken.add(id)
  return id
}

function meantCell(cell: unknown, type: unknown): unknown {
  if (type !== 'text' && type !== 'number' && type !== 'boolean') return cell
  if (fits(cell, type) || (typeof cell !== 'string' && typeof cell !== 'number' && typeof cell !== 'boolean'))
    return cell
  try {
    return parseCanvasCell(String(cell), type)
  } catch {
    return cell // named in the error
  }
}

function fits(cell: unknown, type: CanvasTableColumn['type']) {
  return typeof cell === (type === 'text' ? 'string' : type)
}

function tableProblems({ columns, rows }: CanvasTable): string[] {
  const types = new Map(columns.map(({ id, type }) => [id, type]))
  const wrongCells = rows.flatMap(({ cells }, position) =>
    Object.entries(cells).flatMap(([column, cell]) => {
      const type = types.get(column)
      const place = `row ${position + 1}, column ${column}`
      if (!type) return `${place}: the table has no column with this ID`
      if (cell === null || fits(cell, type)) return []
      return `${place}: ${JSON.stringify(cell).slice(0, MAX_SHOWN_CELL)} is not a ${type}`
    }),
  )
  return [...repeatedIds('column', columns), ...repeatedIds('row', rows), ...wrongCells]
}

function repeatedIds(what: string, entries: { id: string }[]): string[] {
  const first = new Map<string, number>()
  return entries.flatMap(({ id }, position) => {
    const other = first.get(id)
    if (other === undefined) first.set(id, position)
    return other === undefined ? [] : `${what} ${position + 1} has the ID of ${what} ${other + 1} (${id})`
  })
}
