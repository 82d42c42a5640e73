import { sameContent, type Board } from './board-content.ts'

const MAX_UNDO_STEPS = 50
/** Changes that follow each other faster than this undo as one step. */
const BURST_PAUSE = 450

/** Undo and redo over whole boards. Pan and zoom are no steps. */
export class BoardHistory {
  #undo: Board[] = []
  #redo: Board[] = []
  #last: Board | undefined
  /** The board before the burst of changes that is going on. */
  #pending: Board | undefined
  #timer: ReturnType<typeof setTimeout> | undefined

  get canUndo(): boolean {
    return this.#pending !== undefined || this.#undo.length > 0
  }

  get canRedo(): boolean {
    return this.#redo.length > 0
  }

  /** Forgets all steps and starts from this board. */
  reset(board: Board) {
    clearTimeout(this.#timer)
    this.#undo = []
    this.#redo = []
    this.#pending = undefined
    this.#last = board
  }

  record(board: Board) {
    if (!this.#last || sameContent(board, this.#last)) return
    this.#pending ??= this.#last
    this.#last = board
    this.#redo = []
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => this.commit(), BURST_PAUSE)
  }

  /** Ends the burst, so that the next change is a step of its own. */
  commit() {
    clearTimeout(this.#timer)
    if (this.#pending) this.#undo = [...this.#undo, this.#pending].slice(-MAX_UNDO_STEPS)
    this.#pending = undefined
  }

  /** Gives the board to show. */
  undo(): Board | undefined {
    this.commit()
    return this.#move(this.#undo, this.#redo)
  }

  redo(): Board | undefined {
    return this.#move(this.#redo, this.#undo)
  }

  #move(from: Board[], to: Board[]) {
    const board = from.pop()
    if (!board) return undefined
    to.push(this.#last!)
    return (this.#last = board)
  }
}
