import type { UndoResult, FileSide, CheckpointChange } from '#shared/history/api.ts'
import { getCanvasWorkspace } from '../../canvas/client/canvas-requests.ts'
import { ApiError, errorText } from '../../client/api-error.ts'
import {
  getCheckpointChanges,
  getCheckpointFile,
  reapplyCheckpoint,
  undoCheckpoint,
} from '../../client/requests/checkpoints.ts'
import { type ProjectWindow } from '../window/project-window.ts'
import { areChangesDisabled } from '../window/window-values.ts'

export type Direction = 'undo' | 'reapply'
export type ConflictChoice = 'keep' | 'overwrite'

export type ChangeOutcome =
  | ({ status: 'done' } & UndoResult)
  | {
      status: 'conflicts'
      conflicts: string[]
      onlyCopies: string[]
      blocked: boolean
      titles: Map<string, string>
    }
  | { status: 'failed'; message: string }

export interface FileView {
  path: string
  before: FileSide
  after: FileSide
}

/** What a turn's footer does with the files that the turn changed. */
export interface ChangeControls {
  load: (checkpointId: string) => Promise<CheckpointChange[]>
  file: (checkpointId: string, path: string) => Promise<FileView>
  change: (
    direction: Direction,
    checkpointId: string,
    conflicts?: ConflictChoice,
    expected?: readonly string[],
  ) => Promise<ChangeOutcome>
}

const INTERRUPTED_CODES = ['CHECKPOINT_INCOMPLETE', 'workspace_recovery']

export function changeControls(projectWindow: ProjectWindow, conversationId: string): ChangeControls {
  const { projectId } = projectWindow
  return {
    load: (checkpointId) => getCheckpointChanges(projectId, conversationId, checkpointId),
    file: (checkpointId, path) => getCheckpointFile(projectId, conversationId, checkpointId, path),
    async change(direction, checkpointId, conflicts, expected) {
      if (areChangesDisabled(projectWindow.state)) return { status: 'failed', message: '' }
      projectWindow.set({ changingFiles: true })
      try {
        await projectWindow.savePanel?.()
        const request = direction === 'undo' ? undoCheckpoint : reapplyCheckpoint
        const result = await request(projectId, conversationId, checkpointId, conflicts, expected)
        return { status: 'done', ...result }
      } catch (error) {
        if (error instanceof ApiError && error.status === 409 && error.conflicts) {
          const { conflicts, onlyCopies = [], blocked = false } = error
          const titles = await canvasTitles(projectId, conflicts)
          return { status: 'conflicts', conflicts, onlyCopies, blocked, titles }
        }
        const wasInterrupted = error instanceof ApiError && INTERRUPTED_CODES.includes(error.code ?? '')
        if (wasInterrupted) projectWindow.set({ unfinishedRestore: true })
        return { status: 'failed', message: errorText(error) }
      } finally {
        projectWindow.set({ changingFiles: false })
      }
    },
  }
}

/** What the person calls the canvas files among these, whose names are ids. */
async function canvasTitles(projectId: string, paths: string[]): Promise<Map<string, string>> {
  if (!paths.some((path) => path.startsWith('canvas/'))) return new Map()
  const canvas = await getCanvasWorkspace(projectId).catch(() => undefined) // the paths tell enough
  if (!canvas) return new Map()
  return new Map([
    ...canvas.boards.map(({ id, name }) => [`canvas/boards/${id}.json`, name] as const),
    ...canvas.documents.map(({ id, title }) => [`canvas/documents/${id}.md`, title] as const),
    ...canvas.tables.map(({ id, title }) => [`canvas/tables/${id}.json`, title] as const),
  ])
}
