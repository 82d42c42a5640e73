import { MAX_CANVAS_BOARDS } from '#shared/canvas/canvas-limits.ts'
import { createCanvasBoard } from '#shared/canvas/canvas-workspace.ts'
import type { CanvasIndex } from '#shared/canvas/schemas/canvas-index-schema.ts'
import { withCode } from '#shared/core/known-errors.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { CanvasError, removeCanvasFile, writeCanvasFile } from '../../projects/canvas-files.ts'
import { saveCanvasView } from '../canvas-views.ts'
import { ensureCanvasIndex, UNTITLED_BOARD } from './creation.ts'
import { boardFile, INDEX_FILE, layoutFile } from './files.ts'
import { boardPosition } from './opening.ts'
import { formatCanvasIndex, writeCanvasBoard } from './writes.ts'

export type BoardListAction =
  | { type: 'create'; name: string }
  | { type: 'rename'; boardId: string; name: string }
  | { type: 'move'; boardId: string; direction: -1 | 1 }
  | { type: 'delete'; boardId: string }

/** A board's file is written before the index lists it, and removed after the index has dropped it. */
export async function changeBoardList(project: ProjectRecord, action: BoardListAction): Promise<CanvasIndex> {
  const { workspacePath } = project
  const current = await ensureCanvasIndex(workspacePath)
  const index = { ...current, boards: changedBoards(current, action) }
  const text = formatCanvasIndex(index)

  if (action.type === 'create')
    await writeCanvasBoard(workspacePath, createCanvasBoard(index.boards.at(-1)!.id), undefined)
  await writeCanvasFile(workspacePath, INDEX_FILE, text)
  if (action.type === 'delete') await removeBoardFiles(project, action.boardId)
  return index
}

function changedBoards(index: CanvasIndex, action: BoardListAction): CanvasIndex['boards'] {
  const { boards } = index
  if (action.type === 'create') {
    if (boards.length >= MAX_CANVAS_BOARDS)
      throw new CanvasError(`The workspace supports up to ${MAX_CANVAS_BOARDS} boards`)
    return [...boards, { id: crypto.randomUUID(), name: action.name.trim() || UNTITLED_BOARD }]
  }

  const position = boardPosition(index, action.boardId)
  switch (action.type) {
    case 'rename':
      return boards.with(position, { id: action.boardId, name: action.name.trim() || UNTITLED_BOARD })
    case 'move': {
      const target = position + action.direction
      const neighbour = boards[target]
      return neighbour ? boards.with(target, boards[position]!).with(position, neighbour) : boards
    }
    case 'delete':
      if (boards.length === 1) throw withCode('board_last', new CanvasError('Keep at least one board', 409))
      return boards.toSpliced(position, 1)
  }
}

async function removeBoardFiles({ workspacePath, storagePath }: ProjectRecord, boardId: string) {
  await removeCanvasFile(workspacePath, boardFile(boardId))
  await removeCanvasFile(workspacePath, layoutFile(boardId))
  await saveCanvasView(storagePath, boardId)
}
