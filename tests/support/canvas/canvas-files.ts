import type { CanvasTable } from '#shared/canvas/canvas-table/index.ts'
import { node } from './canvas-boards.ts'
import { canvasFolder } from './canvas-store.ts'

/** A table of text cells, each of which names its place: "2.3" is row 2, column 3. */
export function filledTable(rowCount: number, columnCount: number): CanvasTable {
  const upTo = (count: number) => Array.from({ length: count }, (_, at) => at + 1)
  const columns = upTo(columnCount).map((at) => ({ id: `c${at}`, title: `C${at}`, type: 'text' as const }))
  const rows = upTo(rowCount).map((row) => ({
    id: `r${row}`,
    cells: Object.fromEntries(columns.map(({ id }, at) => [id, `${row}.${at + 1}`])),
  }))
  return { version: 1, id: 'items', title: 'Items', columns, rows }
}

/** A canvas whose board shows one table. */
export async function writeTableCanvas(workspace: string, table: CanvasTable) {
  const files = canvasFolder(workspace)
  await files.write(`tables/${table.id}.json`, table)
  await files.writeBoard([node('sheet', 'table', { tableId: table.id })], {
    tables: [{ id: table.id, title: table.title }],
  })
  return files
}

/** A canvas whose board shows its main document, "Plan". */
export async function writeDocumentCanvas(workspace: string, markdown: string) {
  const files = canvasFolder(workspace)
  await files.write('documents/plan.md', markdown)
  await files.writeBoard([node('page', 'document', { documentId: 'plan' })], {
    documents: [{ id: 'plan', title: 'Plan' }],
    mainDocumentId: 'plan',
  })
  return files
}
