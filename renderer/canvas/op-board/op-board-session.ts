import type { Viewport } from '@xyflow/react'
import { createStore } from 'zustand/vanilla'
import type { CanvasBoardDetail, CanvasNodeVersion } from '#shared/canvas/api.ts'
import { applyCanvasOps, canvasDiffOps } from '#shared/canvas/canvas-core/ops.ts'
import {
  canvasNodeLayouts,
  isResizableCanvasNodeType,
  RESIZABLE_CANVAS_NODE_SIZES,
} from '#shared/canvas/canvas-node-layout.ts'
import type { AssetCanvasContent } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import type { CanvasOp } from '#shared/canvas/schemas/canvas-ops-schema.ts'
import { sameJson } from '#shared/core/same-json.ts'
import { BoardSession, type BoardInputs } from '../board/state/board-session.ts'
import {
  cancelCanvasJob,
  generateNode,
  getBoard,
  listBoardVersions,
  listBoardJobs,
  postBoardOps,
  putBoard,
  putBoardView,
  regenerateNode,
} from '../client/canvas-requests.ts'
import { onBoardOperations } from '../client/canvas-stream.ts'
import { nodesById } from '../model/node-tree.ts'
import { BoardOpStore, type BoardOpAdapter, type StoredBoard } from './board-op-store.ts'
import { OP_CONNECTION_RULES } from './op-connection-rules.ts'
import { typingKey } from './op-lists.ts'

const VIEW_SAVE_DELAY = 500

/** Gives the store what the commands did to the nodes, as operations, and shows the store's board. */
export class OpBoardSession extends BoardSession {
  /** Each node's earlier and current results, by its id. */
  readonly versions = createStore<Record<string, CanvasNodeVersion[]>>(() => ({}))
  readonly storage
  readonly sync = {
    flush: async () => this.#ops?.flush(),
    refresh: async () => this.#ops?.refresh(),
  }
  #ops: BoardOpStore | undefined
  /** The board that the nodes were last made from. Whatever they differ in is a change of the person's. */
  #shown: AssetCanvasContent | undefined
  #viewTimer: ReturnType<typeof setTimeout> | undefined

  constructor(projectId: string, boardId: string, inputs: BoardInputs) {
    super(projectId, boardId, inputs, OP_CONNECTION_RULES)
    const run =
      <Answer>(start: (projectId: string, boardId: string, nodeId: string) => Promise<Answer>) =>
      async (nodeId: string) => {
        await this.state.flushContent() // the service reads linked documents and tables from their files
        return start(projectId, boardId, nodeId)
      }
    this.storage = {
      jobs: () => this.#readJobs(),
      generate: run(generateNode),
      regenerate: run(regenerateNode),
      cancel: (jobId: string) => cancelCanvasJob(projectId, jobId),
    }
  }

  get history() {
    const { canUndo = false, canRedo = false } = this.#ops?.state ?? {}
    return { canUndo, canRedo, commit: () => this.#ops?.settle() }
  }

  /** Follows the operations of others. The returned function sends what is left and closes the store. */
  follow(): () => void {
    const ops = this.#ops!
    const stopEvents = onBoardOperations(this.projectId, (event) => ops.receive(event))
    return () => {
      stopEvents()
      void ops
        .flush()
        .catch((error) => this.report(error))
        .finally(() => ops.close())
    }
  }

  undo() {
    if (!this.isInGesture) this.#ops?.undo()
  }

  redo() {
    if (!this.isInGesture) this.#ops?.redo()
  }

  isLocked(): boolean {
    return false
  }

  waitsForUpload(id: string): boolean {
    return this.state.uploading.has(id)
  }

  takeIn(board: AssetCanvasContent) {
    // A drag or resize isn't in the store until it ends, and must survive what arrives meanwhile.
    const unfinished = this.isInGesture ? this.#changes() : []
    const exists = (op: CanvasOp) => op.op !== 'update-node' || nodesById(board.nodes).has(op.id)
    const shown = applyCanvasOps(board, unfinished.filter(exists), { check: false }).board
    this.#shown = board
    this.set({ nodes: this.editorNodes(shown), edges: shown.edges, size: shown.viewport })
  }

  override setViewport(viewport: Viewport, fitView: boolean | undefined) {
    if (sameJson(this.state.view, { viewport, fitView })) return
    super.setViewport(viewport, fitView)
    clearTimeout(this.#viewTimer)
    // A view that isn't remembered is no loss worth telling of.
    const save = () => void putBoardView(this.projectId, this.boardId, viewport).catch(() => {})
    this.#viewTimer = setTimeout(save, VIEW_SAVE_DELAY)
  }

  protected async read(signal?: AbortSignal) {
    const detail = await getBoard(this.projectId, this.boardId)
    const ops = await BoardOpStore.open(this.#adapter(detail), (message) => this.report(message))
    signal?.throwIfAborted()
    ops.subscribe(() => {
      const { board, sendError } = ops.state
      if (board !== this.#shown) this.takeIn(board)
      if (sendError !== this.state.saveError) this.set({ saveError: sendError })
    })
    this.#ops?.close()
    this.#ops = ops
    return detail.board
  }

  protected observe() {
    const ops = this.#changes().map(withDefaultSize)
    try {
      this.#ops!.apply(ops, { coalesceKey: typingKey(ops) })
    } catch (error) {
      this.takeIn(this.#ops!.state.board)
      this.report(error)
    }
  }

  #changes() {
    return canvasDiffOps(this.#shown!, this.board())
  }

  #adapter(opened: CanvasBoardDetail): BoardOpAdapter {
    const { projectId, boardId } = this
    return {
      load: async (knownRevision) => {
        const detail =
          knownRevision === undefined ? opened : await getBoard(projectId, boardId, knownRevision)
        return detail && withoutLayout(detail)
      },
      send: (ops, batch) => postBoardOps(projectId, boardId, { ops, batch }),
      save: async ({ board, revision }) => {
        const editorLayout = { ...this.board().editorLayout, nodes: canvasNodeLayouts(board.nodes) }
        return withoutLayout(await putBoard(projectId, { board: { ...board, editorLayout }, revision }))
      },
    }
  }

  async #readJobs() {
    const { projectId, boardId } = this
    const [jobs, versions] = await Promise.all([
      listBoardJobs(projectId, boardId),
      listBoardVersions(projectId, boardId),
    ])
    const known = new Map(Object.entries(this.versions.getState()))
    // An unchanged list stays the same object, so that its node isn't drawn again.
    const kept = Object.entries(versions).map(
      ([id, list]) => [id, sameJson(list, known.get(id)) ? known.get(id)! : list] as const,
    )
    this.versions.setState(Object.fromEntries(kept), true)
    return jobs
  }
}

function withoutLayout({
  board: { editorLayout: _layout, ...board },
  revision,
}: CanvasBoardDetail): StoredBoard {
  return { board, revision }
}

function withDefaultSize(op: CanvasOp): CanvasOp {
  if (op.op !== 'add-node' || !isResizableCanvasNodeType(op.node.type)) return op
  const size = RESIZABLE_CANVAS_NODE_SIZES[op.node.type]
  const { width = size.width, height = size.height } = op.node
  return { ...op, node: { ...op.node, width, height } }
}
