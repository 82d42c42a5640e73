import { formatCell, type DecimalSign } from '#shared/canvas/canvas-table/column-cells.ts'
import { serializeDelimitedTable } from '#shared/canvas/canvas-table/delimited-text.ts'
import { canvasCell, type CanvasTable } from '#shared/canvas/canvas-table/index.ts'
import type { CanvasTableRow } from '#shared/canvas/schemas/canvas-table-schema.ts'

/** No column is wide enough to show more, and laying out 10,000 characters a cell would slow scrolling. */
const MAX_SHOWN_CHARACTERS = 300

/** How spreadsheet programs on this computer write numbers. */
export function ownDecimalSign(): DecimalSign {
  return (0.5).toLocaleString(navigator.language).includes(',') ? ',' : '.'
}

/** As the person reads, types and copies it: a German takes "1.125" for 1125. */
export function cellText(row: CanvasTableRow | undefined, columnId: string): string {
  return formatCell(canvasCell(row, columnId), ownDecimalSign())
}

export function shownCellText(row: CanvasTableRow, columnId: string): string {
  return cellText(row, columnId).slice(0, MAX_SHOWN_CHARACTERS)
}

/** A table for the clipboard, from which the person's spreadsheet program takes it. */
export function copiedTable(table: CanvasTable): string {
  return serializeDelimitedTable(table, '\t', ownDecimalSign())
}

/** The person's spreadsheet program opens it by a double click: where it writes "1,5", ";" separates the cells. */
export function exportedCsv(table: CanvasTable): string {
  const sign = ownDecimalSign()
  return serializeDelimitedTable(table, sign === ',' ? ';' : ',', sign)
}
