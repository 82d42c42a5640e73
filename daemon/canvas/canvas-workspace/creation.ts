import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { createCanvasBoard } from '#shared/canvas/canvas-workspace.ts'
import type { CanvasIndex } from '#shared/canvas/schemas/canvas-index-schema.ts'
import { PROJECT_LOCAL_DIRECTORY } from '#shared/projects/project-layout.ts'
import { replaceFile } from '../../core/files/atomic-file.ts'
import { entryStatus } from '../../core/files/real-folder.ts'
import { CanvasError, writeCanvasJson } from '../../projects/canvas-files.ts'
import { makeFolders } from '../../projects/project-manager/media.ts'
import { canvasBoardContent } from './board-forms.ts'
import { ensureCanvasContract } from './contract.ts'
import { boardFile, INDEX_FILE, readCanvasIndex } from './files.ts'

export const UNTITLED_BOARD = 'Untitled'

/** The index; a project without a canvas gets one with an empty board. */
export async function ensureCanvasIndex(workspace: string): Promise<CanvasIndex> {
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
  return createCanvas(workspace)
}

/** Fills a staging folder and renames it: a kill half-way must not leave a `canvas/` without its index. */
async function createCanvas(workspace: string) {
  const board = createCanvasBoard()
  const index: CanvasIndex = { version: 1, boards: [{ id: board.id, name: UNTITLED_BOARD }], documents: [] }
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
