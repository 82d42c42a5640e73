import type { CanvasOpsEvent } from '#shared/canvas/api.ts'
import { applyCanvasOps } from '#shared/canvas/canvas-core/ops.ts'
import { MAX_CANVAS_OPS } from '#shared/canvas/canvas-limits.ts'
import type { CanvasBoardFile } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import type { CanvasOp } from '#shared/canvas/schemas/canvas-ops-schema.ts'
import { ApiError, errorText } from '../../client/api-error.ts'
import { isRevisionConflict } from '../client/canvas-requests.ts'
import { SerialQueue } from '../client/serial-queue.ts'
import { areInEffect, foldOps } from './op-lists.ts'

const COALESCE_DELAY = 400
/** Until a batch that the event stream didn't confirm is looked for, or an unanswered one is tried again. */
const FALLBACK_DELAY = 2000
const MAX_UNDO_STEPS = 200
const REMEMBERED_REVISIONS = 50
const WHOLE_SAVE_ATTEMPTS = 3

export interface StoredBoard {
  board: CanvasBoardFile
  revision: string
}

export interface BoardOpAdapter {
  /** Gives `undefined` when `knownRevision` is still current. */
  load(knownRevision?: string): Promise<StoredBoard | undefined>
  send(ops: CanvasOp[], batch: string): Promise<{ from: string; revision: string }>
  /** Replaces the board that has this revision, for a change that is too large to send. */
  save(board: StoredBoard): Promise<StoredBoard>
}

export interface BoardOpState {
  /** The confirmed board with every pending batch applied. */
  board: CanvasBoardFile
  canUndo: boolean
  canRedo: boolean
  /** Why changes are waiting to be sent again. */
  sendError?: string
}

interface Batch {
  id: string
  ops: CanvasOp[]
  /** `unanswered`: the request failed, and the service may or may not have applied it. */
  state: 'waiting' | 'sending' | 'sent' | 'unanswered'
  coalesceKey?: string
}

interface UndoEntry {
  ops: CanvasOp[]
  inverse: CanvasOp[]
  coalesceKey?: string
}

/** A board that is edited by operations: they show at once, and go to the service one batch at a time. */
export class BoardOpStore {
  readonly #adapter: BoardOpAdapter
  readonly #report: (message: string) => void
  readonly #clientId = crypto.randomUUID()
  readonly #listeners = new Set<() => void>()
  /** Sends and loads never overlap, so a loaded board holds every batch that was answered before. */
  readonly #queue = new SerialQueue()
  readonly #undo: UndoEntry[] = []
  #redo: UndoEntry[] = []
  #confirmed: StoredBoard
  #revisions: string[]
  #pending: Batch[] = []
  #state: BoardOpState
  #batchCount = 0
  /** Why a change was last dropped. */
  #loss: Error | undefined
  #sendTimer: ReturnType<typeof setTimeout> | undefined
  #fallbackTimer: ReturnType<typeof setTimeout> | undefined
  #waitingRefresh: Promise<void> | undefined
  #closed = false

  static async open(adapter: BoardOpAdapter, report: (message: string) => void): Promise<BoardOpStore> {
    const stored = await adapter.load()
    if (!stored) throw new Error('The board could not be read')
    return new BoardOpStore(adapter, report, stored)
  }

  private constructor(adapter: BoardOpAdapter, report: (message: string) => void, stored: StoredBoard) {
    this.#adapter = adapter
    this.#report = report
    this.#confirmed = stored
    this.#revisions = [stored.revision]
    this.#state = { board: stored.board, canUndo: false, canRedo: false }
  }

  get boardId(): string {
    return this.#confirmed.board.id
  }

  get state(): BoardOpState {
    return this.#state
  }

  subscribe(listener: () => void): () => void {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  /**
   * Throws, and changes nothing, when the operations don't apply to the shown board. Changes in a row with the same
   * `coalesceKey` are one batch and one undo step.
   */
  apply(
    ops: CanvasOp[],
    { coalesceKey, undoable = true }: { coalesceKey?: string; undoable?: boolean } = {},
  ) {
    if (ops.length === 0) return
    const { board, inverse } = applyCanvasOps(this.#state.board, ops)
    this.#enqueue(ops, coalesceKey)
    if (undoable) this.#record({ ops, inverse, coalesceKey })
    this.#publish({ board })
    this.#sendIn(coalesceKey === undefined ? 0 : COALESCE_DELAY)
  }

  undo() {
    this.#replay(this.#undo, this.#redo, 'inverse')
  }

  redo() {
    this.#replay(this.#redo, this.#undo, 'ops')
  }

  /** Ends the coalescing: what was typed is sent now, and the next change is an undo step of its own. */
  settle() {
    delete this.#undo.at(-1)?.coalesceKey
    delete this.#pending.at(-1)?.coalesceKey
    this.#sendIn(0)
  }

  receive({ boardId, from, revision, ops, batch: batchId }: CanvasOpsEvent) {
    if (this.#closed || boardId !== this.boardId) return
    const batch = this.#pending.find(({ id }) => id === batchId)
    // An undo brings an earlier revision back, so `from` alone would let the late event of an own batch apply twice.
    if (!batch && batchId?.startsWith(`${this.#clientId}:`)) return

    if (from === this.#confirmed.revision) this.#confirmOps(ops, revision, batch)
    else if (!this.#revisions.includes(revision)) void this.refresh()
  }

  /** Reads the board again. A failure leaves everything as it is. */
  refresh(): Promise<void> {
    return (this.#waitingRefresh ??= this.#queue
      .run(() => {
        this.#waitingRefresh = undefined
        return this.#load()
      })
      .catch(() => {}))
  }

  /** Resolves when the service has every change. Fails when one was dropped meanwhile, or can't be sent now. */
  async flush() {
    const earlierLoss = this.#loss
    do {
      this.#stopSendTimer()
      await this.#queue.run(() => this.#sendPending())
    } while (!this.#closed && this.#nextBatch())
    if (this.#loss && this.#loss !== earlierLoss) throw this.#loss
  }

  close() {
    this.#closed = true
    this.#stopSendTimer()
    clearTimeout(this.#fallbackTimer)
    this.#listeners.clear()
  }

  #enqueue(ops: CanvasOp[], coalesceKey: string | undefined) {
    const last = this.#pending.at(-1)
    if (coalesceKey !== undefined && last?.coalesceKey === coalesceKey) last.ops = foldOps(last.ops, ops)
    else {
      const id = `${this.#clientId}:${++this.#batchCount}`
      this.#pending.push({ id, ops: [...ops], state: 'waiting', coalesceKey })
    }
  }

  #record(entry: UndoEntry) {
    const last = this.#undo.at(-1)
    if (entry.coalesceKey !== undefined && last?.coalesceKey === entry.coalesceKey) {
      last.ops = foldOps(last.ops, entry.ops)
      last.inverse = foldOps(entry.inverse, last.inverse)
    } else if (this.#undo.push(entry) > MAX_UNDO_STEPS) this.#undo.shift()
    this.#redo = []
  }

  #replay(from: UndoEntry[], to: UndoEntry[], direction: 'ops' | 'inverse') {
    const entry = from.pop()
    if (!entry) return
    try {
      this.apply(entry[direction], { undoable: false })
      to.push({ ops: entry.ops, inverse: entry.inverse })
    } catch (error) {
      this.#report(errorText(error))
    }
    this.#publish()
  }

  #sendIn(delay: number) {
    this.#stopSendTimer()
    if (this.#closed) return
    this.#sendTimer = setTimeout(() => {
      this.#sendTimer = undefined
      this.#queue.run(() => this.#sendPending()).catch(() => {}) // `sendError` shows it
    }, delay)
  }

  #stopSendTimer() {
    clearTimeout(this.#sendTimer)
    this.#sendTimer = undefined
  }

  #nextBatch() {
    return this.#pending.find(({ state }) => state === 'waiting' || state === 'unanswered')
  }

  async #sendPending() {
    try {
      for (let batch = this.#nextBatch(); batch && !this.#closed; batch = this.#nextBatch()) {
        const isStillTyped = batch.coalesceKey !== undefined && this.#sendTimer !== undefined
        if (isStillTyped) break
        await (batch.state === 'unanswered' ? this.#load() : this.#send(batch))
      }
    } catch (error) {
      this.#publish({ sendError: errorText(error) })
      this.#sendIn(FALLBACK_DELAY)
      throw error
    }
    if (this.#state.sendError !== undefined) this.#publish({ sendError: undefined })
  }

  async #send(batch: Batch) {
    delete batch.coalesceKey
    try {
      await (batch.ops.length > MAX_CANVAS_OPS ? this.#saveWhole(batch) : this.#sendOps(batch))
    } catch (error) {
      if (!this.#pending.includes(batch)) return // its event came, only the answer was lost
      if (!isRefusal(error)) {
        batch.state = 'unanswered'
        throw error
      }
      this.#drop(batch, error)
      this.#rebase()
      if (error.status === 409) void this.refresh()
    }
  }

  async #sendOps(batch: Batch) {
    batch.state = 'sending'
    const { from, revision } = await this.#adapter.send(batch.ops, batch.id)
    if (this.#closed || !this.#pending.includes(batch)) return
    batch.state = 'sent'
    if (from === this.#confirmed.revision) return this.#confirmOps(batch.ops, revision, batch)

    // Other writes came in between. Their events usually follow, and then this batch's own.
    clearTimeout(this.#fallbackTimer)
    this.#fallbackTimer = setTimeout(() => {
      if (this.#pending.includes(batch)) void this.refresh()
    }, FALLBACK_DELAY)
  }

  async #saveWhole(batch: Batch) {
    for (let attempt = 1; ; attempt++) {
      batch.state = 'waiting'
      await this.#load()
      if (this.#closed || !this.#pending.includes(batch)) return
      batch.state = 'sending'
      const { board } = applyCanvasOps(this.#confirmed.board, batch.ops, { check: false })
      try {
        return this.#confirm(await this.#adapter.save({ ...this.#confirmed, board }), [batch])
      } catch (error) {
        if (!isRevisionConflict(error)) throw error
        // Not a refusal of the change itself: it is tried again later.
        if (attempt === WHOLE_SAVE_ATTEMPTS) throw new Error(errorText(error), { cause: error })
      }
    }
  }

  async #load(): Promise<void> {
    if (this.#closed) return
    const known = this.#confirmed
    const loaded = await this.#adapter.load(known.revision)
    if (this.#closed) return
    if (this.#confirmed !== known) return this.#load() // an event came meanwhile, and may be newer than the answer

    const landed = this.#pending.filter(
      ({ state, ops }) =>
        state === 'sent' || (state === 'unanswered' && loaded && areInEffect(ops, loaded.board)),
    )
    for (const batch of this.#pending) if (batch.state === 'unanswered') batch.state = 'waiting'
    if (loaded || landed.length > 0) this.#confirm(loaded ?? known, landed)
  }

  #confirmOps(ops: CanvasOp[], revision: string, batch: Batch | undefined) {
    const { board } = applyCanvasOps(this.#confirmed.board, ops, { check: false })
    this.#confirm({ board, revision }, batch ? [batch] : [])
  }

  #confirm(stored: StoredBoard, landed: Batch[]) {
    this.#confirmed = stored
    this.#revisions = [...this.#revisions, stored.revision].slice(-REMEMBERED_REVISIONS)
    this.#pending = this.#pending.filter((batch) => !landed.includes(batch))
    this.#rebase()
  }

  /** A batch that no longer applies is dropped, unless it has left already: then the service decides. */
  #rebase() {
    let { board } = this.#confirmed
    let isReported = false
    for (const batch of this.#pending) {
      try {
        board = applyCanvasOps(board, batch.ops).board
      } catch (error) {
        if (batch.state !== 'waiting') continue
        this.#drop(batch, isReported ? undefined : (error as Error))
        isReported = true
      }
    }
    this.#publish({ board })
  }

  #drop(batch: Batch, reason: Error | undefined) {
    this.#pending = this.#pending.filter((other) => other !== batch)
    if (!reason || this.#closed) return
    this.#loss = reason
    this.#report(reason.message)
  }

  #publish(change?: Partial<BoardOpState>) {
    if (this.#closed) return
    this.#state = {
      ...this.#state,
      ...change,
      canUndo: this.#undo.length > 0,
      canRedo: this.#redo.length > 0,
    }
    for (const listener of this.#listeners) listener()
  }
}

/** These end by themselves, or once the board was read again. */
const PASSING = ['plugin_working', 'workspace_busy', 'workspace_stale']

/** The service has judged the request, so sending it again would change nothing. */
function isRefusal(error: unknown): error is ApiError {
  if (!(error instanceof ApiError) || PASSING.includes(error.code ?? '')) return false
  return error.status < 500 && error.status !== 408 && error.status !== 429
}
