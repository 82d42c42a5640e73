import { isDeepStrictEqual } from 'node:util'
import { canvasDocumentPath } from '#shared/canvas/canvas-document.ts'
import { canvasTablePath } from '#shared/canvas/canvas-table/index.ts'
import { canvasBoardPath, isCanvasIndex } from '#shared/canvas/canvas-workspace.ts'
import type { CanvasIndex } from '#shared/canvas/schemas/canvas-index-schema.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { isRecord } from '#shared/core/record.ts'
import type { ProjectAsset, ProjectAssets } from '#shared/projects/project-assets.ts'
import { ASSET_METADATA_FILE } from '#shared/projects/project-layout.ts'
import { isUnder } from '../../core/files/slash-path.ts'
import { readObject } from '../checkpoint-objects/read.ts'
import type { FileSide } from './compare.ts'

interface Entry {
  /** The file that it stands for. */
  path: string
  value: unknown
}

/** A stored file that lists others: the canvas index, or the records of the media. */
export interface FileList {
  content: CanvasIndex | ProjectAssets
  entries: Map<string, Entry>
}

/** `undefined` when there is none, or it can't be read. */
export async function readList(
  store: string,
  path: string,
  file: FileSide | undefined,
): Promise<FileList | undefined> {
  if (!file) return undefined
  const content = parseJson((await readObject(store, file.oid, 'blob')).toString('utf8'))
  if (path === ASSET_METADATA_FILE) {
    if (!isRegistry(content)) return undefined
    const entries = Object.entries(content.assets)
    return { content, entries: new Map(entries.map(([id, value]) => [id, { path: value.path, value }])) }
  }
  if (!isCanvasIndex(content)) return undefined
  const entries = [
    ...content.boards.map((value) => ({ path: canvasBoardPath(value.id), value })),
    ...content.documents.map((value) => ({ path: canvasDocumentPath(value.id), value })),
    ...(content.tables ?? []).map((value) => ({ path: canvasTablePath(value.id), value })),
  ]
  return { content, entries: new Map(entries.map((entry) => [entry.path, entry])) }
}

function isRegistry(content: unknown): content is ProjectAssets {
  return isRecord(content) && content.version === 2 && isRecord(content.assets)
}

interface Versions {
  /** What the undo goes back to. */
  start: FileList | undefined
  /** What the range left. */
  end: FileList | undefined
  now: FileList
  /** Where the entry of a file that comes back may be, when none of these has it. */
  others: (FileList | undefined)[]
}

interface Files {
  /** Whether there is a file after the undo. */
  isThere: (path: string) => boolean
  /** Whether the undo writes or removes it. */
  isUndone: (path: string) => boolean
}

/**
 * A list after an undo: it has an entry for each listed file that is there, and keeps what was changed in it since the
 * range. `undefined` for an index without a board: there is no canvas any more.
 */
export function joinLists(versions: Versions, { isThere, isUndone }: Files): FileList['content'] | undefined {
  const { start, end, now, others } = versions
  const joined = new Map<string, Entry>()
  for (const [key, entry] of [start, now, ...others].flatMap((list) => [...(list?.entries ?? [])])) {
    const current = now.entries.get(key)
    const isAsLeft = isDeepStrictEqual(current, end?.entries.get(key))
    const wanted = isAsLeft ? start?.entries.get(key) : current
    const found = wanted ?? current ?? entry
    const isListed = isUndone(found.path)
      ? isThere(found.path)
      : wanted !== undefined || (current !== undefined && isThere(found.path))
    if (isListed && !joined.has(key)) joined.set(key, found)
  }
  return 'assets' in now.content ? registryOf(joined) : indexOf(joined, versions)
}

function registryOf(entries: Map<string, Entry>): ProjectAssets {
  const assets = Array.from(entries, ([id, { value }]) => [id, value as ProjectAsset])
  return { version: 2, assets: Object.fromEntries(assets) }
}

function indexOf(entries: Map<string, Entry>, { start, end, now }: Versions): CanvasIndex | undefined {
  const listed = <Part>(folder: string) =>
    Array.from(entries.values()).flatMap(({ path, value }) => (isUnder(path, folder) ? [value as Part] : []))
  const boards = listed<CanvasIndex['boards'][number]>('canvas/boards')
  const documents = listed<CanvasIndex['documents'][number]>('canvas/documents')
  const tables = listed<CanvasIndex['documents'][number]>('canvas/tables')
  if (boards.length === 0) return undefined

  const [before, left, current] = [start, end, now].map(
    (list) => (list?.content as CanvasIndex)?.mainDocumentId,
  )
  const mainDocumentId = (current === left ? [before, current] : [current, before]).find((id) =>
    documents.some((document) => document.id === id),
  )
  const hasTables = tables.length > 0 || 'tables' in (start ?? now).content
  return {
    version: 1,
    boards,
    documents,
    ...(hasTables && { tables }),
    ...(mainDocumentId !== undefined && { mainDocumentId }),
  }
}
