import type { CanvasTableDetail } from '#shared/canvas/api.ts'
import { MAX_TABLE_ROWS } from '#shared/canvas/canvas-limits.ts'
import { isCanvasTable, type CanvasTable } from '#shared/canvas/canvas-table/index.ts'
import { mergeCanvasTable } from '#shared/canvas/merge/table-merge.ts'
import { sameJson } from '#shared/core/same-json.ts'

export interface TableConflict {
  local: CanvasTable
  remote: CanvasTableDetail
}

export interface TableSession {
  /** The saved copy that `local` descends from. */
  base: CanvasTableDetail
  local: CanvasTable
  undo: readonly CanvasTable[]
  redo: readonly CanvasTable[]
  /** While either is set, the table isn't saved. */
  conflict?: TableConflict
  issue?: string
}

export function newSession(base: CanvasTableDetail, local = base.table): TableSession {
  return { base, local, undo: [], redo: [] }
}

export function isDirty({ base, local }: TableSession): boolean {
  return !sameJson(base.table, local)
}

/** An edit during a conflict is part of what "Keep mine" keeps. */
export function withLocal(session: TableSession, local: CanvasTable): TableSession {
  return { ...session, local, conflict: session.conflict && { ...session.conflict, local } }
}

/** The history with someone else's change in every step, so that undo doesn't take that change back. */
export function rebased({ undo, redo }: TableSession, from: CanvasTable, to: CanvasTable) {
  const rebase = (tables: readonly CanvasTable[]) =>
    tables.flatMap((table) => mergeCanvasTable(from, table, to) ?? [])
  return { undo: rebase(undo), redo: rebase(redo) }
}

/** `isCanvasTable`, sparing the rows that `table` shares with a valid one: this runs on every keystroke. */
export function isValidEdit(table: CanvasTable, valid: CanvasTable | undefined): boolean {
  if (!valid || cellTypes(table) !== cellTypes(valid)) return isCanvasTable(table)
  const known = new Set(valid.rows)
  const { rows } = table
  return (
    rows.length <= MAX_TABLE_ROWS &&
    new Set(rows.map(({ id }) => id)).size === rows.length &&
    isCanvasTable({ ...table, rows: rows.filter((row) => !known.has(row)) })
  )
}

function cellTypes({ columns }: CanvasTable) {
  return columns.map(({ id, type }) => `${id} ${type}`).join()
}
