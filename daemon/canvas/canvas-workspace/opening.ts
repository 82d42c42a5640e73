import type { CanvasBoardDetail } from '#shared/canvas/api.ts'
import type { CanvasIndex } from '#shared/canvas/schemas/canvas-index-schema.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import {
  CanvasError,
  formatCanvasJson,
  MAX_CANVAS_FILE_BYTES,
  readCanvasFile,
  removeCanvasFile,
  writeCanvasFile,
} from '../../projects/canvas-files.ts'
import { readCanvasView, saveCanvasView } from '../canvas-views.ts'
import {
  inspectCanvasBoard,
  inspectCanvasBoardText,
  readCanvasBoard,
  type BoardInspection,
} from './board-loader.ts'
import { boardFile, layoutFile, readCanvasIndex } from './files.ts'
import { prepareCanvasBoard, writePreparedBoard } from './writes.ts'

/** Moves model selections from retired vendors to their successors. */
export interface MediaMigrations {
  /** Takes a held board or a file's raw JSON, and returns that very value when no selection moves. */
  migratedMediaBoard<Board>(board: Board): Board
}

/** Reads a listed board, and writes the one-time upgrades that its file needs. */
export async function openStoredBoard(
  project: ProjectRecord,
  boardId: string,
  migrations: MediaMigrations,
): Promise<BoardInspection> {
  const { workspacePath } = project
  boardPosition(await readCanvasIndex(workspacePath), boardId)
  const stored = await migrateLegacyBoard(project, await inspectListedBoard(workspacePath, boardId))
  return moveRetiredModels(workspacePath, stored, migrations)
}

/** Where the index lists the board; fails when it doesn't. */
export function boardPosition(index: CanvasIndex | undefined, boardId: string): number {
  const position = index?.boards.findIndex(({ id }) => id === boardId) ?? -1
  if (position < 0) throw new CanvasError('Canvas board not found', 404)
  return position
}

export async function inspectListedBoard(workspace: string, boardId: string): Promise<BoardInspection> {
  const inspection = await inspectCanvasBoard(workspace, boardId)
  if (!inspection) throw new CanvasError('Canvas board data is missing', 409)
  return inspection
}

/** The board with the view that this computer last showed it with; without one it asks to be fitted. */
export async function withStoredView(
  { storagePath }: ProjectRecord,
  { board, revision }: CanvasBoardDetail,
): Promise<CanvasBoardDetail> {
  const viewport = await readCanvasView(storagePath, board.id)
  const editorLayout = { ...board.editorLayout, ...(viewport ? { viewport } : { fitView: true }) }
  return { board: { ...board, editorLayout }, revision }
}

/**
 * Writes a board of version 1 and its layout file as one file of version 2.
 * Legacy: before beta.5.13.
 */
export async function migrateLegacyBoard(
  { workspacePath, storagePath }: ProjectRecord,
  inspection: BoardInspection,
): Promise<BoardInspection> {
  const { legacyView, detail } = inspection
  if (!legacyView) return inspection

  const { id } = detail.board
  if (!legacyView.fitView && !(await readCanvasView(storagePath, id)))
    await saveCanvasView(storagePath, id, legacyView.viewport)
  const migrated = await prepareCanvasBoard(workspacePath, detail.board)
  // The lock doesn't hold off an agent or an editor that writes the files itself.
  if ((await readCanvasBoard(workspacePath, id))?.revision !== detail.revision)
    throw new CanvasError('The board changed while it was being updated. Open it again.', 409)
  await writePreparedBoard(workspacePath, migrated, inspection)
  await removeCanvasFile(workspacePath, layoutFile(id))
  return migrated
}

/** Changes the file's raw JSON, so that everything but the model selections stays as stored, older shapes included. */
async function moveRetiredModels(workspace: string, stored: BoardInspection, migrations: MediaMigrations) {
  const json = migrations.migratedMediaBoard(stored.file.json)
  if (json === stored.file.json) return stored

  const { id } = stored.detail.board
  const text = formatCanvasJson(json)
  if (Buffer.byteLength(text) > MAX_CANVAS_FILE_BYTES)
    throw new CanvasError('The board is too large to migrate its model selections', 409)
  const migrated = await inspectCanvasBoardText(workspace, id, text)
  await writeCanvasFile(workspace, boardFile(id), text, async () => {
    if ((await readCanvasFile(workspace, boardFile(id))) !== stored.file.text)
      throw new CanvasError('The board changed during model migration. Reload it before continuing.', 409)
  })
  return migrated
}
