import { join } from 'node:path'
import type { CanvasFileIssue, CanvasWorkspace } from '#shared/canvas/api.ts'
import { canvasDocumentPath } from '#shared/canvas/canvas-document.ts'
import { canvasTablePath } from '#shared/canvas/canvas-table/index.ts'
import { errorMessage } from '#shared/core/error-message.ts'
import { isRealFolder } from '../../core/files/real-folder.ts'
import { readProjectAssets } from '../../projects/asset-registry/index.ts'
import { inspectCanvasAssets } from '../canvas-assets.ts'
import { ensureCanvasContract } from './contract.ts'
import { openCanvasIndex } from './creation.ts'
import { readListedDocument, readListedTable, revision } from './files.ts'

type Entry = Pick<CanvasFileIssue, 'id' | 'title'>

/** A document or table that can't be read is listed as an issue, so that the rest of the canvas still opens. */
export async function listCanvasWorkspace(workspace: string): Promise<CanvasWorkspace> {
  const index = await openCanvasIndex(workspace)
  const { version, mainDocumentId, boards } = index
  const [documents, tables] = await Promise.all([
    readEach(index.documents, canvasDocumentPath, async (entry) => {
      const { document, revision } = await readListedDocument(workspace, entry)
      return { ...document, revision, main: entry.id === mainDocumentId }
    }),
    readEach(index.tables ?? [], canvasTablePath, async (entry) => {
      const { table, revision } = await readListedTable(workspace, entry)
      return { ...table, revision }
    }),
  ])
  if (await isRealFolder(join(workspace, 'canvas'))) await ensureCanvasContract(workspace)
  const media = await inspectCanvasAssets(workspace, await readProjectAssets(workspace))

  const revisions = [tables, documents].map(({ items }) => items.map((item) => item.revision))
  return {
    version,
    mainDocumentId,
    boards,
    documents: documents.items,
    tables: tables.items,
    documentIssues: documents.issues,
    tableIssues: tables.issues,
    ...media,
    revision: revision([index, media, ...revisions, tables.issues, documents.issues]),
  }
}

async function readEach<Item>(
  entries: Entry[],
  pathOf: (id: string) => string,
  read: (entry: Entry) => Promise<Item>,
) {
  const results = await Promise.allSettled(entries.map(read))
  const items: (Item & { source: string })[] = []
  const issues: CanvasFileIssue[] = []
  for (const [position, result] of results.entries()) {
    const { id, title } = entries[position]!
    if (result.status === 'fulfilled') items.push({ ...result.value, source: pathOf(id) })
    else issues.push({ id, title, source: pathOf(id), message: errorMessage(result.reason) })
  }
  return { items, issues }
}
