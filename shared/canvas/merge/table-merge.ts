/*
 * Merges a table in an order that matters: columns first, because the columns that remain decide
 * which cells may stay, then rows with their cells, then a check of the whole result. A clash at
 * any depth throws and ends the merge as undefined. Unlike in the board merge, neither side wins
 * when one removes what the other edited.
 */
import { canvasCell, isCanvasTable } from '../canvas-table/index.ts'
import type { CanvasTable, CanvasTableRow } from '../schemas/canvas-table-schema.ts'
import { indexById, MergeConflict, mergeMembers, mergeValue, unlessConflict } from './three-way.ts'

/** Merges two edits of a table, cell by cell. */
export function mergeCanvasTable(
  base: CanvasTable,
  local: CanvasTable,
  remote: CanvasTable,
): CanvasTable | undefined {
  if (local.id !== base.id || remote.id !== base.id) return undefined
  const merged = unlessConflict(() => mergeTable(base, local, remote))
  // Edits that don't touch can still break a rule together, such as text typed into a column made numeric.
  return isCanvasTable(merged) ? merged : undefined
}

function mergeTable(base: CanvasTable, local: CanvasTable, remote: CanvasTable): CanvasTable {
  const columns = mergeList([base.columns, local.columns, remote.columns], mergeMembers)
  const kept = new Set(columns.map(({ id }) => id))
  // The column merge sees only definitions, so a removal looks harmless even when the other side
  // has filled in cells. Without this check that input would be lost silently.
  for (const { id } of base.columns) {
    if (!kept.has(id) && [local, remote].some((side) => wroteInto(id, side, base))) throw new MergeConflict()
  }

  // Cells of removed columns are dropped, or they would stay under an id that no column has.
  const rows = mergeList([base.rows, local.rows, remote.rows], mergeRow).map(({ id, cells }) => ({
    id,
    cells: Object.fromEntries(Object.entries(cells).filter(([columnId]) => kept.has(columnId))),
  }))
  return { ...local, title: mergeValue(base.title, local.title, remote.title), columns, rows }
}

function mergeRow(base: CanvasTableRow, local: CanvasTableRow, remote: CanvasTableRow) {
  return { id: local.id, cells: mergeMembers(base.cells, local.cells, remote.cells) }
}

function wroteInto(columnId: string, side: CanvasTable, base: CanvasTable) {
  // The side that removed the column is not asked, since its missing cells would look like edits.
  if (!side.columns.some(({ id }) => id === columnId)) return false
  const olds = indexById(base.rows)
  return side.rows.some((row) => canvasCell(row, columnId) !== canvasCell(olds.get(row.id), columnId))
}

function mergeList<Item extends { id: string }>(
  [base, local, remote]: [Item[], Item[], Item[]],
  join: (base: Item, local: Item, remote: Item) => Item,
): Item[] {
  const [olds, ours, theirs] = [indexById(base), indexById(local), indexById(remote)]
  const merged = new Map<string, Item>()
  for (const id of new Set([...olds.keys(), ...ours.keys(), ...theirs.keys()])) {
    const [a, b, c] = [olds.get(id), ours.get(id), theirs.get(id)]
    // Without `join`, an edit against a removal throws, while a removal of an unchanged item gives
    // undefined and drops it.
    const item = a && b && c ? mergeValue(a, b, c, join) : mergeValue(a, b, c)
    if (item) merged.set(id, item)
  }

  const keptIds = (side: Item[]) => side.map(({ id }) => id).filter((id) => merged.has(id))
  const oldOrder = (side: Item[]) => keptIds(side).filter((id) => olds.has(id))
  // Only surviving items from the base are compared, so additions and removals don't count as
  // reordering. Two different reorderings are a conflict.
  const order = mergeValue(oldOrder(base), oldOrder(local), oldOrder(remote))
  // Local goes first, so its new items come before remote's at the same spot.
  placeNew(order, keptIds(local))
  placeNew(order, keptIds(remote))
  return order.map((id) => merged.get(id)!)
}

/** Puts each id that `order` lacks before the one that follows it on the side that added it. */
function placeNew(order: string[], side: readonly string[]) {
  const placed = new Set(order)
  let following: string | undefined
  // Going backwards ensures that the follower is already in `order`. With `order` 1, a, 2, b and
  // side 1, c, 2, d, first d goes to the end, then c before 2, giving 1, a, c, 2, b, d.
  for (const id of side.toReversed()) {
    if (!placed.has(id))
      order.splice(following === undefined ? order.length : order.indexOf(following), 0, id)
    following = id
  }
}
