import { isAssetCanvasDocument } from '#shared/canvas/asset-canvas.ts'
import { canvasNodeRuns } from '#shared/canvas/canvas-chains.ts'
import { EditHistory } from '../../model/edit-history.ts'
import type { EditorNode } from '../../model/editor-node.ts'
import { nodesById } from '../../model/node-tree.ts'
import { MODEL_CONNECTION_RULES } from '../../rules/connection-rules.ts'
import { replayChange, sameContent, sameView, type Board } from './board-content.ts'
import { BoardPersistence } from './board-persistence.ts'
import { BoardSession, type BoardInputs } from './board-session.ts'
import { BoardSync } from './board-sync.ts'

const MAX_UNDO_STEPS = 50

/** By project and board. Another page of the application doesn’t end the undo of a board. */
const histories = new Map<string, EditHistory<Board>>()
/** The assets that nodes showed when an undo took them away, by project, board and node. */
const outputs = new Map<string, string>()

/** Saves the board whole, on the revision that it was read at, and undoes by whole boards. */
export class WholeBoardSession extends BoardSession {
  readonly storage: BoardPersistence
  readonly sync: BoardSync
  readonly history: EditHistory<Board>
  #observed: Board | undefined
  /** What the person's next change starts from. During a gesture it is the board from before it. */
  #recorded: Board | undefined

  constructor(projectId: string, boardId: string, inputs: BoardInputs) {
    super(projectId, boardId, inputs, MODEL_CONNECTION_RULES)
    this.history = historyOf(projectId, boardId)
    this.storage = new BoardPersistence({
      projectId,
      boardId,
      onConflict: () => this.set({ conflicted: true, portMenu: undefined }),
      flushContent: () => this.state.flushContent(),
    })
    this.sync = new BoardSync(this, this.storage)
  }

  undo() {
    if (!this.isInGesture) this.#restore(this.history.undo(this.board()))
  }

  redo() {
    if (!this.isInGesture) this.#restore(this.history.redo(this.board()))
  }

  takeIn(board: Board) {
    this.#show(board, this.editorNodes(board))
  }

  /** Shows the board with someone else's changes in it, which undo leaves alone. */
  mergeIn(merged: Board) {
    const [from, recorded] = [this.board(), this.#recorded]
    this.#show(merged, this.editorNodes(merged))
    if (this.isInGesture && recorded) this.#recorded = replayChange({ from, to: this.board() }, recorded)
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
    if (this.#recorded) this.history.record(this.#recorded, board)
    this.#recorded = board
    this.sync.changed()
  }

  #restore(undone: Board | undefined) {
    if (!undone || !isAssetCanvasDocument(undone)) return
    const board = this.#withOutputs(undone)
    const nodes = this.editorNodes(board).map((node) => (node.selected ? { ...node, selected: false } : node))
    this.#show(board, nodes)
  }

  /**
   * Undo leaves alone what was generated. But after a cut, a paste and a generation, one undo takes the node away, and
   * the next brings back the one that was cut, which had no output yet. It gets the last one.
   */
  #withOutputs(board: Board): Board {
    const [current, restored] = [this.board(), board].map(({ nodes }) => nodesById(nodes))
    const keyOf = (id: string) => `${this.projectId} ${this.boardId} ${id}`
    for (const { id, type, data } of current!.values())
      if (!restored!.has(id) && canvasNodeRuns({ type }) && 'assetId' in data && data.assetId)
        outputs.set(keyOf(id), data.assetId)

    const assets = nodesById(this.state.assets)
    const nodes = board.nodes.map((node) => {
      const assetId = current!.has(node.id) ? undefined : outputs.get(keyOf(node.id))
      if (!assetId || !assets.has(assetId) || ('assetId' in node.data && node.data.assetId)) return node
      return { ...node, data: { ...node.data, assetId } } as typeof node
    })
    return { ...board, nodes }
  }

  #show({ edges, viewport }: Board, nodes: EditorNode[]) {
    this.#recorded = undefined // this is no new change of the person's
    this.set({ nodes, edges, size: viewport })
    this.#recorded = this.board()
  }
}

function historyOf(projectId: string, boardId: string) {
  const key = `${projectId} ${boardId}`
  const history =
    histories.get(key) ??
    new EditHistory<Board>({ maxSteps: MAX_UNDO_STEPS, isSame: sameContent, replay: replayChange })
  histories.set(key, history)
  return history
}
