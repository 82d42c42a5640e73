import { errorText } from '../../../client/api-error.ts'
import { isWindowClosing } from '../../../shell/window/close-guard.ts'
import { announceChange } from '../../client/found-drafts.ts'
import { SerialQueue } from '../../client/serial-queue.ts'
import { sameContent, type Board } from './board-content.ts'
import type { BoardPersistence, ConflictChoice } from './board-persistence.ts'

const AUTOSAVE_DELAY = 350
/** Steady typing puts the autosave off without end; the draft doesn't wait for it. */
const DRAFT_DELAY = 700

export interface SyncState {
  conflicted: boolean
  resolving: boolean
  saveError?: string
  /** The last refresh failed. */
  syncFailed: boolean
}

interface EditedBoard {
  readonly state: SyncState
  set(change: Partial<SyncState>): void
  /** The board as it stands. */
  board(): Board
  /** Shows another board in place of this one. */
  takeIn(board: Board): void
  /** Shows the board with someone else's changes in it. */
  mergeIn(merged: Board): void
}

/**
 * Saves a board soon after it changes and folds in what others changed. Each step works on the board as it stands
 * when the step's turn comes, and its answer is merged whether or not the editor is still shown.
 */
export class BoardSync {
  readonly #editor: EditedBoard
  readonly #storage: BoardPersistence
  readonly #queue = new SerialQueue()
  #waitingSave: Promise<void> | undefined
  #autosave: ReturnType<typeof setTimeout> | undefined
  #draft: ReturnType<typeof setTimeout> | undefined
  #hasLeft = false

  constructor(editor: EditedBoard, storage: BoardPersistence) {
    this.#editor = editor
    this.#storage = storage
  }

  changed() {
    this.#draft ??= setTimeout(() => this.keepDraft(), DRAFT_DELAY)
    clearTimeout(this.#autosave)
    this.#autosave = setTimeout(() => {
      if (!isWindowClosing()) this.#save().catch(() => {}) // `saveError` shows it
    }, AUTOSAVE_DELAY)
  }

  keepDraft() {
    clearTimeout(this.#draft)
    this.#draft = undefined
    this.#storage.keepDraft(this.#editor.board())
  }

  /** Resolves when the board as it stands is stored, changes made meanwhile included. */
  async flush() {
    clearTimeout(this.#autosave)
    await this.#queue.idle()
    do await this.#save()
    while (!this.#editor.state.resolving && !this.#storage.isSaved(this.#editor.board()))
  }

  /** The editor goes away. What can't be saved stays as a draft, which the workspace view tells of if its board is gone. */
  leave() {
    this.keepDraft()
    this.#hasLeft = true
    this.flush().catch(announceChange)
  }

  async refresh() {
    if (this.#editor.state.resolving || isWindowClosing()) return
    try {
      await this.#queue.run(async () => {
        const merged = await this.#storage.refresh(() => this.#editor.board())
        if (merged) this.#apply(merged)
      })
    } catch (error) {
      this.#editor.set({ syncFailed: !isWindowClosing() && !this.#editor.state.conflicted })
      throw error
    }
    this.#editor.set({ syncFailed: false })
    // The service answers again, so a save that failed may succeed now.
    if (this.#editor.state.saveError) this.changed()
  }

  async resolve(choice: ConflictChoice) {
    this.#editor.set({ resolving: true })
    try {
      await this.#queue.run(async () => {
        const board = this.#editor.board()
        const stored = await this.#storage.resolveConflict(choice, board)
        this.#editor.set({ conflicted: false, saveError: undefined, syncFailed: false })
        if (choice === 'remote') this.#editor.takeIn(stored)
        else this.#applySaved(board, stored)
      })
    } finally {
      this.#editor.set({ resolving: false })
    }
  }

  #save() {
    if (this.#editor.state.resolving) return this.#queue.idle()
    return (this.#waitingSave ??= this.#queue.run(async () => {
      this.#waitingSave = undefined
      const sent = this.#editor.board()
      try {
        this.#applySaved(sent, await this.#storage.save(sent))
        this.#editor.set({ saveError: undefined })
      } catch (error) {
        if (!this.#hasLeft) this.keepDraft() // or the next editor, which may have taken it over, would find it again
        this.#editor.set({ saveError: errorText(error) })
        throw error
      }
    }))
  }

  #applySaved(sent: Board, saved: Board) {
    const latest = this.#editor.board()
    this.#apply(saved === sent ? latest : this.#storage.reconcile(sent, latest, saved))
  }

  #apply(merged: Board) {
    if (!sameContent(merged, this.#editor.board())) this.#editor.mergeIn(merged)
    this.keepDraft() // its base has moved on
  }
}
