import { isDeepStrictEqual } from 'node:util'
import { CANVAS_INDEX_FILE } from '#shared/canvas/canvas-document.ts'
import {
  ASSET_METADATA_FILE,
  ASSET_PREVIEWS_DIRECTORY,
  PROJECT_MEDIA_DIRECTORY,
} from '#shared/projects/project-layout.ts'
import { isUnder } from '../../core/files/slash-path.ts'
import { writeObjectAtOnce } from '../checkpoint-objects/write.ts'
import { type FileChange, storedFile, type StoredSnapshot } from './compare.ts'
import { joinLists, readList } from './file-lists.ts'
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
 * Makes an undo leave a canvas that works. While a part of it is kept, what the range added to it stays too, since a
 * board is nothing without what it shows. The lists then have the entries of the files that are there.
 */
export async function undoCanvas(undo: CanvasUndo): Promise<{ changes: FileChange[]; left: string[] }> {
  const { store, current, changes, kept } = undo
  const media = await readList(store, ASSET_METADATA_FILE, fileAt(current.root, ASSET_METADATA_FILE))
  const mediaPaths = new Set(Array.from(media?.entries.values() ?? [], ({ path }) => path))
  const isPart = (path: string) =>
    ['canvas', PROJECT_MEDIA_DIRECTORY, ASSET_PREVIEWS_DIRECTORY].some((folder) => isUnder(path, folder)) ||
    mediaPaths.has(path)

  const isLeft = kept.some(isPart) || leavesNoBoard(current, changes)
  const left = changes.filter(({ path, to }) => isLeft && !to && isPart(path) && !isFileList(path))
  const remaining = new Map(
    changes.filter((change) => !left.includes(change)).map((change) => [change.path, change]),
  )
  await changeLists(undo, remaining)
  return {
    changes: [...remaining.values()],
    left: left.map(({ path }) => path).filter((path) => !isNeverConflict(path)),
  }
}

/** Whether files of the canvas would be left without a board: such a canvas can't be opened. */
function leavesNoBoard({ root }: Snapshot, changes: FileChange[]): boolean {
  const canvas = folderAt(root, 'canvas')
  const staying = new Set<string>()
  for (const [folder, { files }] of canvas ? allFolders(canvas, 'canvas') : [])
    for (const name of files.keys()) staying.add(`${folder}/${name}`)
  for (const { path, to } of changes) {
    if (!to) staying.delete(path)
    else if (isUnder(path, 'canvas')) staying.add(path)
  }
  const paths = [...staying].filter((path) => !isNeverConflict(path))
  return paths.length > 0 && !paths.some((path) => isUnder(path, 'canvas/boards'))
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
    const text = Buffer.from(`${JSON.stringify(joined, null, 2)}\n`)
    const oid = await writeObjectAtOnce(store, 'blob', text, tools.objects)
    changes.set(path, { ...change, to: { oid, mode: '100644' } })
  }
}
