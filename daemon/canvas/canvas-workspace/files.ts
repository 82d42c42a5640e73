/*
 * Maps canvas IDs to file names and reads the index, documents and tables, giving each document
 * and table a revision by which a later save can tell whether it changed. Lookups by ID go through
 * the index first, so a file that the index doesn't list is treated as not found. The readers for
 * listed entries skip that lookup and rely on the caller's entry. Nothing here takes a lock.
 */
import { createHash } from 'node:crypto'
import type { CanvasDocumentDetail, CanvasTableDetail } from '#shared/canvas/api.ts'
import { indexValidator } from '#shared/canvas/canvas-validators.ts'
import { isCanvasId, isCanvasIndex } from '#shared/canvas/canvas-workspace.ts'
import type { CanvasDocument } from '#shared/canvas/schemas/canvas-document-schema.ts'
import type { CanvasIndex } from '#shared/canvas/schemas/canvas-index-schema.ts'
import { withCode } from '#shared/core/known-errors.ts'
import { FileTooLargeError } from '../../core/files/bounded-read.ts'
import {
  CanvasError,
  canvasFileError,
  parseCanvasJson,
  readCanvasFile,
  readRequiredCanvasFile,
} from '../../projects/canvas-files.ts'
import { parseCanvasTable } from './table-file.ts'

export const INDEX_FILE = 'index.json'
export const MAX_INDEX_BYTES = 512_000
export const MAX_DOCUMENT_BYTES = 2 * 1024 * 1024

// Names inside the canvas folder.
export const boardFile = (id: string) => `boards/${checkedId(id)}.json`
export const layoutFile = (id: string) => `editor/${checkedId(id)}.json`
/**
 * Like the other name builders, throws for an invalid ID before any path is made from it.
 */
export const documentFile = (id: string) => `documents/${checkedId(id)}.md`
export const tableFile = (id: string) => `tables/${checkedId(id)}.json`

/** The SHA-256 of a text, or of any other value's compact JSON. */
export function revision(value: unknown): string {
  // Text is hashed as it is, without JSON quotes. For other values key order counts: the same
  // fields in another order give another revision.
  return createHash('sha256')
    .update(typeof value === 'string' ? value : JSON.stringify(value))
    .digest('hex')
}

/** Returns `undefined` for a project without a canvas. */
export async function readCanvasIndex(workspace: string): Promise<CanvasIndex | undefined> {
  const text = await readCanvasFile(workspace, INDEX_FILE, MAX_INDEX_BYTES)
  if (text === undefined) return undefined
  const index = parseCanvasJson(text, INDEX_FILE, indexValidator)
  // The validator has passed the file's shape by now; this catches entries that conflict with each
  // other.
  if (!isCanvasIndex(index)) throw canvasFileError(INDEX_FILE, 'duplicate IDs or unknown mainDocumentId')
  return index
}

/** The main document when no id is given. Returns `undefined` for one that isn't listed; a missing file fails. */
export async function readCanvasDocument(
  workspace: string,
  documentId?: string,
): Promise<CanvasDocumentDetail | undefined> {
  const index = await readCanvasIndex(workspace)
  const wanted = documentId ?? index?.mainDocumentId
  if (!index || wanted === undefined) return undefined
  // A malformed ID fails here, while a well-formed one that isn't listed gives `undefined`.
  checkedId(wanted)
  const entry = index.documents.find(({ id }) => id === wanted)
  return entry && readListedDocument(workspace, entry)
}

export function readCanvasDocuments(workspace: string, index: CanvasIndex): Promise<CanvasDocumentDetail[]> {
  // Keeps the order of the index. One unreadable document fails the whole call.
  return Promise.all(index.documents.map((entry) => readListedDocument(workspace, entry)))
}

export async function readListedDocument(
  workspace: string,
  { id, title }: CanvasIndex['documents'][number],
): Promise<CanvasDocumentDetail> {
  const markdown = await readRequiredCanvasFile(workspace, documentFile(id), MAX_DOCUMENT_BYTES).catch(
    (error: unknown) => {
      throw error instanceof FileTooLargeError
        ? withCode('canvas_too_large', new CanvasError('Canvas document is too large'))
        : error
    },
  )
  return documentDetail({ id, title, markdown })
}

export function documentDetail({ id, title, markdown }: CanvasDocument): CanvasDocumentDetail {
  // A lone surrogate reaches the file as U+FFFD, and a save must answer with the revision that the next read gives.
  const document = { id, title, markdown: markdown.toWellFormed() }
  // The title comes from the index, so renaming a document there changes its revision even though
  // its Markdown file is the same.
  return { document, revision: revision(document) }
}

/** Returns `undefined` for a table that isn't listed. */
export async function readCanvasTable(
  workspace: string,
  tableId: string,
): Promise<CanvasTableDetail | undefined> {
  // Checked before the index is read, so a malformed ID fails even in a project without a canvas.
  checkedId(tableId)
  const entry = (await readCanvasIndex(workspace))?.tables?.find(({ id }) => id === tableId)
  return entry && readListedTable(workspace, entry)
}

export async function readListedTable(workspace: string, { id }: { id: string }): Promise<CanvasTableDetail> {
  const name = tableFile(id)
  const text = await readCanvasFile(workspace, name)
  // Listed but absent is a conflict, unlike an unlisted table, for which `readCanvasTable` returns
  // `undefined`.
  if (text === undefined) throw canvasFileError(name, 'table file is missing', 409)
  const table = parseCanvasTable(text, name)
  // Catches a copied file: `tables/b.json` that still says `"id": "a"` is refused.
  if (table.id !== id) throw canvasFileError(name, `its "id" must be "${id}", like its name`)
  // Hashes the raw text, so even a change of whitespace gives a new revision.
  return { table, revision: revision(text) }
}

function checkedId(id: string) {
  if (!isCanvasId(id)) throw new CanvasError('Invalid canvas ID')
  return id
}
