// Every write makes all its checks first, so that a refusal changes nothing and no file is written that its reader
// would refuse. Content goes before the index: a crash between the two leaves an unlisted file, never a dangling entry.
import type { CanvasBoardDetail, CanvasDocumentDetail, CanvasTableDetail } from '#shared/canvas/api.ts'
import { isCanvasDocument } from '#shared/canvas/canvas-document.ts'
import { MAX_CANVAS_DOCUMENTS, MAX_CANVAS_TABLES } from '#shared/canvas/canvas-limits.ts'
import { isCanvasTable, type CanvasTable } from '#shared/canvas/canvas-table/index.ts'
import { indexValidator } from '#shared/canvas/canvas-validators.ts'
import { isCanvasBoard } from '#shared/canvas/canvas-workspace.ts'
import type { CanvasBoard } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import type { CanvasDocument } from '#shared/canvas/schemas/canvas-document-schema.ts'
import type { CanvasIndex } from '#shared/canvas/schemas/canvas-index-schema.ts'
import {
  CanvasError,
  canvasFileError,
  checkCanvasJson,
  formatCanvasJson,
  MAX_CANVAS_FILE_BYTES,
  writeCanvasFile,
} from '../../projects/canvas-files.ts'
import { canvasBoardContent } from './board-forms.ts'
import { inspectCanvasBoardText, type BoardInspection } from './board-loader.ts'
import { ensureCanvasIndex } from './creation.ts'
import {
  boardFile,
  documentDetail,
  documentFile,
  INDEX_FILE,
  MAX_DOCUMENT_BYTES,
  MAX_INDEX_BYTES,
  revision,
  tableFile,
} from './files.ts'

type TitledEntry = CanvasIndex['documents'][number]

/** With `selectMain`, the document becomes the main one of a canvas that has none. */
export async function writeCanvasDocument(
  workspace: string,
  document: CanvasDocument,
  selectMain = true,
): Promise<CanvasDocumentDetail> {
  await writeCanvasDocuments(workspace, [document], selectMain)
  return documentDetail(document)
}

export async function writeCanvasDocuments(
  workspace: string,
  documents: readonly CanvasDocument[],
  selectMain: boolean,
): Promise<void> {
  documents.forEach(checkDocument)
  const index = await ensureCanvasIndex(workspace)
  const entries = documents.reduce(withEntry, index.documents)
  if (entries.length > MAX_CANVAS_DOCUMENTS)
    throw new CanvasError(`The workspace supports up to ${MAX_CANVAS_DOCUMENTS} documents`)
  const mainDocumentId = index.mainDocumentId ?? (selectMain ? documents[0]?.id : undefined)
  const indexText = formatCanvasIndex({ ...index, documents: entries, mainDocumentId })

  for (const { id, markdown } of documents) await writeCanvasFile(workspace, documentFile(id), markdown)
  await writeCanvasFile(workspace, INDEX_FILE, indexText)
}

function checkDocument(document: CanvasDocument) {
  if (!isCanvasDocument(document) || Buffer.byteLength(document.markdown) > MAX_DOCUMENT_BYTES)
    throw new CanvasError('Invalid or oversized canvas document')
}

export async function writeCanvasTable(workspace: string, table: CanvasTable): Promise<CanvasTableDetail> {
  if (!isCanvasTable(table)) throw new CanvasError('Invalid canvas table')
  const text = formatCanvasJson(table)
  if (Buffer.byteLength(text) > MAX_CANVAS_FILE_BYTES) throw new CanvasError('Canvas table is too large')
  const index = await ensureCanvasIndex(workspace)
  const tables = withEntry(index.tables ?? [], table)
  if (tables.length > MAX_CANVAS_TABLES)
    throw new CanvasError(`The workspace supports up to ${MAX_CANVAS_TABLES} tables`)
  const indexText = formatCanvasIndex({ ...index, tables })

  await writeCanvasFile(workspace, tableFile(table.id), text)
  await writeCanvasFile(workspace, INDEX_FILE, indexText)
  return { table, revision: revision(text) }
}

function withEntry(entries: TitledEntry[], { id, title }: TitledEntry) {
  const position = entries.findIndex((entry) => entry.id === id)
  return position < 0 ? [...entries, { id, title }] : entries.with(position, { id, title })
}

export function formatCanvasIndex(index: CanvasIndex): string {
  const text = formatCanvasJson(checkCanvasJson(index, INDEX_FILE, indexValidator))
  if (Buffer.byteLength(text) > MAX_INDEX_BYTES) throw canvasFileError(INDEX_FILE, 'file is too large')
  return text
}

/** Leaves the index alone, and returns the board as the next read gives it. */
export async function writeCanvasBoard(workspace: string, board: CanvasBoard): Promise<CanvasBoardDetail> {
  return writePreparedBoard(workspace, await prepareCanvasBoard(workspace, board))
}

/** Makes the checks of `writeCanvasBoard`, for a caller that has other files to write before the board. */
export async function prepareCanvasBoard(workspace: string, board: CanvasBoard): Promise<BoardInspection> {
  if (!isCanvasBoard(board)) throw new CanvasError('Invalid canvas board')
  const text = formatCanvasJson(canvasBoardContent(board))
  if (Buffer.byteLength(text) > MAX_CANVAS_FILE_BYTES) throw new CanvasError('Canvas board is too large')
  return inspectCanvasBoardText(workspace, board.id, text)
}

export async function writePreparedBoard(workspace: string, { detail, file }: BoardInspection) {
  await writeCanvasFile(workspace, boardFile(detail.board.id), file.text)
  return detail
}
