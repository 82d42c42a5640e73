import { createHash } from 'node:crypto'
import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { createCanvasBoard } from '#shared/canvas/canvas-workspace.ts'
import type { CanvasIndex } from '#shared/canvas/schemas/canvas-index-schema.ts'
import { PROJECT_LOCAL_DIRECTORY } from '#shared/projects/project-layout.ts'
import { replaceFile } from '../../core/files/atomic-file.ts'
import { entryStatus } from '../../core/files/real-folder.ts'
import { canvasBoardContent } from '../../projects/canvas-boards.ts'
import {
  CanvasError,
  formatCanvasJson,
  readCanvasFile,
  writeCanvasJson,
} from '../../projects/canvas-files.ts'
import { makeFolders } from '../../projects/project-manager/media.ts'
import { inspectCanvasBoardText, type BoardInspection } from './board-loader.ts'
import { contractFiles, ensureCanvasContract } from './contract.ts'
import { boardFile, INDEX_FILE, readCanvasIndex } from './files.ts'

export const UNTITLED_BOARD = 'Untitled'

/**
 * The index. A project without a canvas shows one with an empty board, which is written with its first change: an
 * untracked file would keep git from switching to a branch that has a canvas.
 */
export async function openCanvasIndex(workspace: string): Promise<CanvasIndex> {
  return (await storedIndex(workspace)) ?? firstIndex(firstBoardId(workspace))
}

/** The index, for a change; a project without a canvas gets one with an empty board. */
export async function ensureCanvasIndex(workspace: string): Promise<CanvasIndex> {
  return (await storedIndex(workspace)) ?? (await createCanvas(workspace))
}

/** The empty board of a project without a canvas; `undefined` for any other. */
export async function openFirstBoard(
  workspace: string,
  boardId: string,
): Promise<BoardInspection | undefined> {
  if (boardId !== firstBoardId(workspace) || (await storedIndex(workspace))) return undefined
  const text = formatCanvasJson(canvasBoardContent(createCanvasBoard(boardId)))
  return inspectCanvasBoardText(workspace, boardId, text)
}

/** The same each time, so that a window's board is there after a restart, and once the canvas is written. */
function firstBoardId(workspace: string): string {
  const hash = createHash('sha256').update(workspace).digest('hex')
  return hash.slice(0, 32).replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-')
}

/** `undefined` for a project without a canvas. */
async function storedIndex(workspace: string): Promise<CanvasIndex | undefined> {
  const index = await readCanvasIndex(workspace)
  if (index) return index

  const has = async (path: string) => (await entryStatus(join(workspace, path))) !== undefined
  if ((await has('design/index.json')) || ((await has('canvas.json')) && (await has('editor/layout.json')))) {
    throw new CanvasError(
      "This project's Canvas is in the format from before beta.2 (design/ or canvas.json), which this version doesn't open. Its files are unchanged.",
      409,
    )
  }
  if (await has('canvas'))
    throw new CanvasError(
      'The canvas directory is missing index.json. Restore its index before opening it.',
      409,
    )
  return undefined
}

/** Fills a staging folder and renames it: a kill half-way must not leave a `canvas/` without its index. */
async function createCanvas(workspace: string) {
  const board = createCanvasBoard(firstBoardId(workspace))
  const index = firstIndex(board.id)
  const staging = await makeFolders(workspace, `${PROJECT_LOCAL_DIRECTORY}/canvas-staging`)
  const staged = join(staging, 'canvas')
  try {
    await rm(staged, { recursive: true, force: true }) // what a kill left
    await writeCanvasJson(staging, boardFile(board.id), canvasBoardContent(board))
    await ensureCanvasContract(staging)
    await writeCanvasJson(staging, INDEX_FILE, index)
    await replaceFile(staged, join(workspace, 'canvas'))
  } finally {
    await rm(staging, { recursive: true, force: true })
  }
  return index
}

function firstIndex(boardId: string): CanvasIndex {
  return { version: 1, boards: [{ id: boardId, name: UNTITLED_BOARD }], documents: [] }
}

/**
 * Removes a canvas that is, byte for byte, what `createCanvas` made. A change that is refused can leave one after the
 * turn that created the canvas was undone, and it would stand in the way of reapplying that turn. Call it with the lock
 * held.
 */
export async function removeUntouchedCanvas(workspace: string): Promise<void> {
  // An index that can't be read is someone's work.
  const boardId = (await readCanvasIndex(workspace).catch(() => undefined))?.boards[0]?.id
  if (boardId === undefined) return
  const made: [name: string, text: string][] = [
    [INDEX_FILE, formatCanvasJson(firstIndex(boardId))],
    [boardFile(boardId), formatCanvasJson(canvasBoardContent(createCanvasBoard(boardId)))],
    ...contractFiles(),
  ]
  const folder = join(workspace, 'canvas')
  const entries = await readdir(folder, { recursive: true, withFileTypes: true })
  if (entries.filter((entry) => !entry.isDirectory()).length !== made.length) return
  for (const [name, text] of made) if ((await readCanvasFile(workspace, name)) !== text) return

  // Moved first: a kill half-way must not leave a `canvas/` without its index.
  const staging = await makeFolders(workspace, `${PROJECT_LOCAL_DIRECTORY}/canvas-staging`)
  await rm(join(staging, 'canvas'), { recursive: true, force: true })
  await replaceFile(folder, join(staging, 'canvas'))
  await rm(staging, { recursive: true, force: true })
}
