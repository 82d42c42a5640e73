import { isAssetCanvasDocument } from '#shared/canvas/asset-canvas.ts'
import type { EditorNode } from '../../model/editor-node.ts'
import { MODEL_CONNECTION_RULES } from '../../rules/connection-rules.ts'
import { sameContent, sameView, type Board } from './board-content.ts'
import { BoardHistory } from './board-history.ts'
import { BoardPersistence } from './board-persistence.ts'
import { BoardSession, type BoardInputs } from './board-session.ts'
import { BoardSync } from './board-sync.ts'

/** Saves the board whole, on the revision that it was read at, and undoes by going back to an earlier board. */
export class WholeBoardSession extends BoardSession {
  readonly storage: BoardPersistence
  readonly sync: BoardSync
  readonly history = new BoardHistory()
  #observed: Board | undefined

  constructor(projectId: string, boardId: string, inputs: BoardInputs) {
    super(projectId, boardId, inputs, MODEL_CONNECTION_RULES)
    this.storage = new BoardPersistence({
      projectId,
      boardId,
      onConflict: () => this.set({ conflicted: true, portMenu: undefined }),
      flushContent: () => this.state.flushContent(),
    })
    this.sync = new BoardSync(this, this.storage)
  }

  undo() {
    if (!this.isInGesture) this.#restore(this.history.undo())
  }

  redo() {
    if (!this.isInGesture) this.#restore(this.history.redo())
  }

  /** Shows a board that came from the service. The selection stays, the undo history doesn't. */
  takeIn(board: Board) {
    this.history.reset(board)
    this.#show(board, this.editorNodes(board))
  }

  isLocked(id: string): boolean {
    return this.isBusy(id)
  }

  /** One upload runs at a time on a board. */
  waitsForUpload(): boolean {
    return this.state.uploading.size > 0
  }

  protected read() {
    return this.storage.load()
  }

  protected observe() {
    const [before, board] = [this.#observed, this.board()]
    this.#observed = board
    if (before && sameContent(before, board) && sameView(before, board)) return
    this.history.record(board)
    this.sync.changed()
  }

  #restore(board: Board | undefined) {
    if (!board || !isAssetCanvasDocument(board)) return
    const nodes = this.editorNodes(board).map((node) => (node.selected ? { ...node, selected: false } : node))
    this.#show(board, nodes)
  }

  #show({ edges, viewport }: Board, nodes: EditorNode[]) {
    this.set({ nodes, edges, size: viewport })
  }
}
