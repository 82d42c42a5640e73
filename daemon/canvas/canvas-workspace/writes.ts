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
import { withCode } from '#shared/core/known-errors.ts'
import { canvasBoardContent } from '../../projects/canvas-boards.ts'
import {
  CanvasError,
  canvasFileError,
  checkCanvasJson,
  formatCanvasJson,
  MAX_CANVAS_FILE_BYTES,
  readCanvasFile,
  writeCanvasFile,
  type UnchangedCheck,
} from '../../projects/canvas-files.ts'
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

const MAX_BOARD_ATTEMPTS = 3

type TitledEntry = CanvasIndex['documents'][number]

interface DocumentWrite {
  /** The first document becomes the main one of a canvas that has none. */
  selectMain: boolean
  requireUnchanged?: UnchangedCheck
}

export async function writeCanvasDocument(
  workspace: string,
  document: CanvasDocument,
  options: DocumentWrite,
): Promise<CanvasDocumentDetail> {
  await writeCanvasDocuments(workspace, [document], options)
  return documentDetail(document)
}

export async function writeCanvasDocuments(
  workspace: string,
  documents: readonly CanvasDocument[],
  { selectMain, requireUnchanged }: DocumentWrite,
): Promise<void> {
  documents.forEach(checkDocument)
  const index = await ensureCanvasIndex(workspace)
  const entries = documents.reduce(withEntry, index.documents)
  if (entries.length > MAX_CANVAS_DOCUMENTS)
    throw new CanvasError(`The workspace supports up to ${MAX_CANVAS_DOCUMENTS} documents`)
  const mainDocumentId = index.mainDocumentId ?? (selectMain ? documents[0]?.id : undefined)
  const writeIndex = prepareIndex(workspace, index, { documents: entries, mainDocumentId })

  for (const { id, markdown } of documents)
    await writeCanvasFile(workspace, documentFile(id), markdown, requireUnchanged)
  await writeIndex()
}

function checkDocument(document: CanvasDocument) {
  if (!isCanvasDocument(document) || Buffer.byteLength(document.markdown) > MAX_DOCUMENT_BYTES)
    throw new CanvasError('Invalid or oversized canvas document')
}

export async function writeCanvasTable(
  workspace: string,
  table: CanvasTable,
  requireUnchanged?: UnchangedCheck,
): Promise<CanvasTableDetail> {
  if (!isCanvasTable(table)) throw new CanvasError('Invalid canvas table')
  const text = formatCanvasJson(table)
  if (Buffer.byteLength(text) > MAX_CANVAS_FILE_BYTES)
    throw withCode('canvas_too_large', new CanvasError('Canvas table is too large'))
  const index = await ensureCanvasIndex(workspace)
  const tables = withEntry(index.tables ?? [], table)
  if (tables.length > MAX_CANVAS_TABLES)
    throw new CanvasError(`The workspace supports up to ${MAX_CANVAS_TABLES} tables`)
  const writeIndex = prepareIndex(workspace, index, { tables })

  await writeCanvasFile(workspace, tableFile(table.id), text, requireUnchanged)
  await writeIndex()
  return { table, revision: revision(text) }
}

function withEntry(entries: TitledEntry[], { id, title }: TitledEntry) {
  const position = entries.findIndex((entry) => entry.id === id)
  return position < 0 ? [...entries, { id, title }] : entries.with(position, { id, title })
}

/**
 * Checks the changed index and returns its write. Most saves change no entry; rewriting the index for them would
 * overwrite an entry that an agent or an editor adds meanwhile.
 */
function prepareIndex(workspace: string, index: CanvasIndex, changes: Partial<CanvasIndex>) {
  const text = formatCanvasIndex({ ...index, ...changes })
  return async () => {
    if (text !== formatCanvasJson(index)) await writeCanvasFile(workspace, INDEX_FILE, text)
  }
}

export function formatCanvasIndex(index: CanvasIndex): string {
  const text = formatCanvasJson(checkCanvasJson(index, INDEX_FILE, indexValidator))
  if (Buffer.byteLength(text) > MAX_INDEX_BYTES) throw canvasFileError(INDEX_FILE, 'file is too large')
  return text
}

export class BoardChangedError extends CanvasError {
  constructor() {
    super('The board changed. Reload the latest board before saving.', 409)
  }
}

/** Repeats a read, change and write of a board when another program wrote its file in between. */
export async function retryIfBoardChanged<T>(change: () => Promise<T>): Promise<T> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await change()
    } catch (error) {
      if (!(error instanceof BoardChangedError) || attempt === MAX_BOARD_ATTEMPTS) throw error
    }
  }
}

/**
 * Leaves the index alone, and returns the board as the next read gives it. `stored` is what the board was made from,
 * `undefined` for a new one; when the file no longer holds that, it fails with `BoardChangedError`.
 */
export async function writeCanvasBoard(
  workspace: string,
  board: CanvasBoard,
  stored: BoardInspection | undefined,
): Promise<CanvasBoardDetail> {
  return writePreparedBoard(workspace, await prepareCanvasBoard(workspace, board), stored)
}

/** Makes the checks of `writeCanvasBoard`, for a caller that has other files to write before the board. */
export async function prepareCanvasBoard(workspace: string, board: CanvasBoard): Promise<BoardInspection> {
  if (!isCanvasBoard(board)) throw new CanvasError('Invalid canvas board')
  const text = formatCanvasJson(canvasBoardContent(board))
  if (Buffer.byteLength(text) > MAX_CANVAS_FILE_BYTES)
    throw withCode('canvas_too_large', new CanvasError('Canvas board is too large'))
  return inspectCanvasBoardText(workspace, board.id, text)
}

export async function writePreparedBoard(
  workspace: string,
  { detail, file }: BoardInspection,
  stored: BoardInspection | undefined,
) {
  const name = boardFile(detail.board.id)
  await writeCanvasFile(workspace, name, file.text, async () => {
    if ((await readCanvasFile(workspace, name)) !== stored?.file.text) throw new BoardChangedError()
  })
  return detail
}
