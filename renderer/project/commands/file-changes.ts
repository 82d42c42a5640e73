/*
 * Undoes or reapplies the file changes of a checkpoint and turns the result, good or bad, into a
 * `ChangeOutcome`. `changeControls` binds the requests to one project and conversation. Its
 * `change` raises `changingFiles`, saves the open panel, sends the request through the host and
 * sorts errors into conflicts, interruptions and plain failures. For conflicts, `canvasTitles`
 * finds readable names first, and the caller can then call `change` again with a choice and the
 * `expected` list.
 */
import { canvasNodeTitle } from '#shared/canvas/canvas-assets.ts'
import type { CheckpointChange, FileSide, UndoResult } from '#shared/history/api.ts'
import { nodeOnBoard } from '#shared/history/node-on-board.ts'
import { getBoard, getCanvasWorkspace } from '../../canvas/client/canvas-requests.ts'
import { untitledNodes } from '../../canvas/nodes/untitled-nodes.ts'
import { boardName } from '../../canvas/workspace/board-name.ts'
import { ApiError, errorText } from '../../client/api-error.ts'
import { projectName } from '../../client/project-name.ts'
import {
  getCheckpointChanges,
  getCheckpointFile,
  reapplyCheckpoint,
  undoCheckpoint,
} from '../../client/requests/checkpoints.ts'
import { t } from '../../i18n/translate.ts'
import '../changes/texts.ts'
import { type ProjectWindow } from '../window/project-window.ts'
import { areChangesDisabled } from '../window/window-values.ts'

export type Direction = 'undo' | 'reapply'
export type ConflictChoice = 'keep' | 'overwrite'

export type ChangeOutcome =
  | ({ status: 'done' } & UndoResult)
  | {
      status: 'conflicts'
      conflicts: string[]
      /** What to name to overwrite them. */
      expected: string[]
      onlyCopies: string[]
      blocked: boolean
      /**
       * Keyed by file path. A path without an entry has no title, which is also the case for all
       * paths when the canvas can't be read.
       */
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

/**
 * An error with one of these codes sets `unfinishedRestore` in window state, besides giving the
 * outcome `failed`.
 */
const INTERRUPTED_CODES = ['CHECKPOINT_INCOMPLETE', 'workspace_recovery']

export function changeControls(projectWindow: ProjectWindow, conversationId: string): ChangeControls {
  const { projectId } = projectWindow
  return {
    load: (checkpointId) => getCheckpointChanges(projectId, conversationId, checkpointId),
    file: (checkpointId, path) => getCheckpointFile(projectId, conversationId, checkpointId, path),
    async change(direction, checkpointId, conflicts, expected) {
      // The message is empty because nothing was tried and there is no error to tell of.
      if (areChangesDisabled(projectWindow.state)) return { status: 'failed', message: '' }
      projectWindow.set({ changingFiles: true })
      try {
        // Edits still in the panel must be stored before files are changed beneath it. If saving
        // throws, the request isn't sent and the error is sorted below like any other.
        await projectWindow.savePanel?.()
        const request = direction === 'undo' ? undoCheckpoint : reapplyCheckpoint
        const { project } = projectWindow.conversation
        const texts = {
          subject: project ? projectName(project) : '',
          running: t(direction === 'undo' ? 'checkpoints.undoing' : 'checkpoints.reapplying'),
          done: t(direction === 'undo' ? 'checkpoints.undoDone' : 'checkpoints.reapplyDone'),
        }
        const result = await projectWindow.host.followWork(texts, () =>
          request(projectId, conversationId, checkpointId, conflicts, expected),
        )
        return { status: 'done', ...result }
      } catch (error) {
        // In another conversation, the turn that shows the outcome is out of sight.
        if (projectWindow.host.conversationId !== conversationId)
          projectWindow.host.toast({ title: errorText(error), tone: 'danger', stays: true })
        // A 409 that lists no conflicts isn't a choice for the person and falls through to
        // `failed`.
        if (error instanceof ApiError && error.status === 409 && error.conflicts) {
          const { conflicts, onlyCopies = [], nodes = {}, blocked = false } = error
          // A board with known nodes is named node by node, any other file by its path. For `a.ts`
          // and a board with nodes n1 and n2, this gives three entries: the path and one for each
          // node.
          const expected = conflicts.flatMap(
            (path) => nodes[path]?.map((node) => nodeOnBoard(path, node)) ?? path,
          )
          const titles = await canvasTitles(projectId, conflicts, nodes)
          return { status: 'conflicts', conflicts, expected, onlyCopies, blocked, titles }
        }
        const wasInterrupted = error instanceof ApiError && INTERRUPTED_CODES.includes(error.code ?? '')
        if (wasInterrupted) projectWindow.set({ unfinishedRestore: true })
        return { status: 'failed', message: errorText(error) }
      } finally {
        // Runs after the returns above as well. With conflicts, the flag therefore stays up until
        // the titles have been looked up.
        projectWindow.set({ changingFiles: false })
      }
    },
  }
}

/** What the person calls the canvas files among these, whose names are ids, and the `nodes` on them. */
async function canvasTitles(
  projectId: string,
  paths: string[],
  nodes: Record<string, string[]>,
): Promise<Map<string, string>> {
  // Saves the canvas requests when no conflict lies in the canvas folder.
  if (!paths.some((path) => path.startsWith('canvas/'))) return new Map()
  const canvas = await getCanvasWorkspace(projectId).catch(() => undefined) // the paths tell enough
  if (!canvas) return new Map()
  const boardTitle = async (board: { id: string; name: string }) => {
    const changed = nodes[`canvas/boards/${board.id}.json`]
    // A board is fetched only when some of its nodes are in conflict. If that fails, its plain
    // name has to do.
    const detail = changed && (await getBoard(projectId, board.id).catch(() => undefined))
    if (!detail) return boardName(board)
    const titles = detail.board.nodes
      .filter((node) => changed.includes(node.id))
      .map((node) => canvasNodeTitle(node, { ...canvas, untitled: untitledNodes() }))
    return t('checkpoints.nodesOfBoard', {
      board: boardName(board),
      nodes: [...new Set(titles)].join(t('checkpoints.nodeSeparator')),
    })
  }
  const boards = canvas.boards.map(
    async (board) => [`canvas/boards/${board.id}.json`, await boardTitle(board)] as const,
  )
  // The keys repeat the form of the conflict paths, so a title is found by its path. The map
  // covers the whole canvas, not just the files in conflict.
  return new Map([
    ...(await Promise.all(boards)),
    ...canvas.documents.map(({ id, title }) => [`canvas/documents/${id}.md`, title] as const),
    ...canvas.tables.map(({ id, title }) => [`canvas/tables/${id}.json`, title] as const),
  ])
}
