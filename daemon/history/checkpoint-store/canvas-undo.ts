import { isDeepStrictEqual } from 'node:util'
import { canvasNodeAssetIds } from '#shared/canvas/canvas-assets.ts'
import { CANVAS_INDEX_FILE, canvasDocumentPath } from '#shared/canvas/canvas-document.ts'
import { canvasTablePath } from '#shared/canvas/canvas-table/index.ts'
import { boardFileValidator } from '#shared/canvas/canvas-validators.ts'
import type { ParsedCanvasBoard } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { isRecord } from '#shared/core/record.ts'
import type { ProjectAsset } from '#shared/projects/project-assets.ts'
import {
  ASSET_METADATA_FILE,
  ASSET_PREVIEWS_DIRECTORY,
  PROJECT_MEDIA_DIRECTORY,
} from '#shared/projects/project-layout.ts'
import { isUnder } from '../../core/files/slash-path.ts'
import { readObject } from '../checkpoint-objects/read.ts'
import { writeObjectAtOnce } from '../checkpoint-objects/write.ts'
import { type FileChange, type FileSide, storedFile, type StoredSnapshot } from './compare.ts'
import { type FileList, joinLists, readList } from './file-lists.ts'
import { all } from './limiter.ts'
import { allFolders, fileAt, folderAt } from './recorded-folder.ts'
import type { Snapshot } from './snapshot.ts'
import type { StoreTools } from './store-tools.ts'

/** The canvas index and the records of the media: files that list others. */
export function isFileList(path: string): boolean {
  return path === CANVAS_INDEX_FILE || path === ASSET_METADATA_FILE
}

/** Whether a later change of a file is no conflict: lists are joined, and the canvas's schemas are generated. */
export function isNeverConflict(path: string): boolean {
  return isFileList(path) || isUnder(path, 'canvas/schemas')
}

interface CanvasUndo {
  store: string
  tools: StoreTools
  current: Snapshot
  /** The snapshots that the undo goes between. */
  involved: StoredSnapshot[]
  /** How the range changed the lists. */
  lists: FileChange[]
  changes: FileChange[]
  /** Files that the range changed and the undo leaves as they are. */
  kept: string[]
}

/**
 * Makes an undo leave a canvas that works. While a part of it is kept whole, what the range added to it stays too, since
 * a board is nothing without what it shows; else what the rest of the canvas shows stays. The lists then have the
 * entries of the files that are there.
 */
export async function undoCanvas(undo: CanvasUndo): Promise<{ changes: FileChange[]; left: string[] }> {
  const { store, current, changes, kept } = undo
  const media = await readList(store, ASSET_METADATA_FILE, fileAt(current.root, ASSET_METADATA_FILE))
  const mediaPaths = new Set(Array.from(media?.entries.values() ?? [], ({ path }) => path))
  const isPart = (path: string) =>
    ['canvas', PROJECT_MEDIA_DIRECTORY, ASSET_PREVIEWS_DIRECTORY].some((folder) => isUnder(path, folder)) ||
    mediaPaths.has(path)

  const going = changes.filter(({ path, to }) => !to && isPart(path) && !isFileList(path))
  const left = kept.some(isPart) ? going : await shownOnBoards(undo, going, media)
  const remaining = new Map(
    changes.filter((change) => !left.includes(change)).map((change) => [change.path, change]),
  )
  if (leavesNoBoard(current, remaining.values())) await keepEmptyBoard(undo, remaining)
  await changeLists(undo, remaining)
  return {
    changes: [...remaining.values()],
    left: left.map(({ path }) => path).filter((path) => !isNeverConflict(path)),
  }
}

/** Those of the removed files that a board goes on showing. */
async function shownOnBoards(
  { store, tools, current, changes }: CanvasUndo,
  going: FileChange[],
  media: FileList | undefined,
): Promise<FileChange[]> {
  if (going.length === 0) return []
  const changed = new Map(changes.map(({ path, to }) => [path, to]))
  const files = folderAt(current.root, 'canvas')?.folders.get('boards')?.files ?? new Map<string, FileSide>()
  const boards = await all(
    Array.from(files, ([name, file]) => {
      const path = `canvas/boards/${name}`
      return tools.limit(() => readBoard(store, changed.has(path) ? changed.get(path) : file))
    }),
  )
  const shown = new Set(boards.flatMap((board) => (boardFileValidator.check(board) ? shownFiles(board) : [])))
  for (const [id, { path, value }] of media?.entries ?? []) {
    if (shown.has(id)) shown.add(path).add((value as ProjectAsset).preview ?? path)
  }
  return going.filter(({ path }) => shown.has(path))
}

/** The ids of assets, and the paths of documents and tables. */
function shownFiles({ nodes }: ParsedCanvasBoard): string[] {
  const files = nodes.flatMap(({ type, data }) => {
    if (type === 'document') return canvasDocumentPath(data.documentId)
    return type === 'table' ? canvasTablePath(data.tableId) : []
  })
  return [...canvasNodeAssetIds(nodes), ...files]
}

/** Whether files of the canvas would be left without a board: such a canvas can't be opened. */
function leavesNoBoard({ root }: Snapshot, changes: Iterable<FileChange>): boolean {
  const canvas = folderAt(root, 'canvas')
  const staying = new Set<string>()
  for (const [folder, { files }] of canvas ? allFolders(canvas, 'canvas') : [])
    for (const name of files.keys()) staying.add(`${folder}/${name}`)
  for (const { path, to } of changes) {
    if (!to) staying.delete(path)
    else if (isUnder(path, 'canvas')) staying.add(path)
  }
  const paths = [...staying].filter((path) => !isNeverConflict(path))
  return paths.length > 0 && !paths.some(isBoard)
}

async function keepEmptyBoard({ store, tools }: CanvasUndo, changes: Map<string, FileChange>): Promise<void> {
  const removed = [...changes.values()].find(({ path, from }) => isBoard(path) && from)
  if (!removed) return
  const board = await readBoard(store, removed.from)
  if (!board || board.nodes.length === 0) changes.delete(removed.path)
  else {
    const to = await storeJson({ ...board, nodes: [], edges: [] }, store, tools)
    changes.set(removed.path, { ...removed, to })
  }
}

/** Whether a board has no nodes, so that nobody's work is lost with it. */
export async function isEmptyBoard(
  store: string,
  path: string,
  file: FileSide | undefined,
): Promise<boolean> {
  return isBoard(path) && (await readBoard(store, file))?.nodes.length === 0
}

function isBoard(path: string): boolean {
  return isUnder(path, 'canvas/boards')
}

/** `undefined` when it can't be read. */
async function readBoard(
  store: string,
  file: FileSide | undefined,
): Promise<{ nodes: unknown[] } | undefined> {
  const board = file && parseJson((await readObject(store, file.oid, 'blob')).toString('utf8'))
  return isRecord(board) && Array.isArray(board.nodes) ? { ...board, nodes: board.nodes } : undefined
}

async function changeLists(
  { store, tools, current, involved, lists }: CanvasUndo,
  changes: Map<string, FileChange>,
): Promise<void> {
  const isThere = (path: string) =>
    changes.has(path) ? changes.get(path)!.to !== undefined : fileAt(current.root, path) !== undefined

  for (const { path, from, to } of lists) {
    const change = changes.get(path)
    if (!change) continue
    const now = await readList(store, path, change.from)
    if (!now) {
      // Someone has broken it since, and mends it, or has it in the history.
      if (change.from && change.from.oid !== to?.oid) changes.delete(path)
      continue
    }
    const [start, end, ...others] = await Promise.all([
      readList(store, path, from),
      readList(store, path, to),
      ...involved.map(async ({ tree }) => readList(store, path, await storedFile(store, tree, path))),
    ])
    const joined = joinLists({ start, end, now, others }, { isThere, isUndone: (file) => changes.has(file) })
    if (!joined || isDeepStrictEqual(joined, start?.content)) continue
    if (isDeepStrictEqual(joined, now.content)) {
      changes.delete(path)
      continue
    }
    changes.set(path, { ...change, to: await storeJson(joined, store, tools) })
  }
}

async function storeJson(content: object, store: string, { objects }: StoreTools): Promise<FileSide> {
  const text = Buffer.from(`${JSON.stringify(content, null, 2)}\n`)
  return { oid: await writeObjectAtOnce(store, 'blob', text, objects), mode: '100644' }
}
