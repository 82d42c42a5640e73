import type { CanvasBoardDetail } from '#shared/canvas/api.ts'
import { isAssetCanvasDocument, withoutContentNodeSizes } from '#shared/canvas/asset-canvas.ts'
import { canvasTextKey } from '#shared/canvas/canvas-chains.ts'
import { normalizeLegacyCharacterModes } from '#shared/canvas/legacy/canvas-character-tools.ts'
import { migrateSavedNodes } from '#shared/canvas/legacy/canvas-preset-fields.ts'
import { mergeCanvasDocument } from '#shared/canvas/merge/board-merge.ts'
import { asList, asRecord } from '#shared/core/record.ts'
import { sameJson } from '#shared/core/same-json.ts'
import { ApiError } from '../../../client/api-error.ts'
import { t } from '../../../i18n/translate.ts'
import {
  cancelCanvasJob,
  generateNode,
  getBoard,
  isRevisionConflict,
  listBoardJobs,
  putBoard,
  putBoardView,
  regenerateNode,
} from '../../client/canvas-requests.ts'
import { DraftStorage } from '../../client/draft-storage.ts'
import { boardFingerprint } from '../../rules/board-form.ts'
import '../texts.ts'
import { sameContent, sameView, type Board } from './board-content.ts'

const SAVE_ATTEMPTS = 3

export type ConflictChoice = 'local' | 'remote'

interface Stored {
  board: Board
  revision: string
}

interface Draft {
  base: Board
  local: Board
  /** See `#unanswered`. */
  sent: readonly unknown[]
}

interface BoardPersistenceNeeds {
  projectId: string
  boardId: string
  onConflict: () => void
  /** Saves the documents and tables, which a generation may read. */
  flushContent: () => Promise<unknown>
}

/** One board's file on the service, and its draft. `save`, `refresh` and `resolveConflict` must not overlap. */
export class BoardPersistence {
  readonly #needs: BoardPersistenceNeeds
  readonly #drafts: DraftStorage<Draft>
  /** What the editor's board descends from. It moves on only when the editor is handed the merged board. */
  #stored: Stored | undefined
  #conflict: { base: Board; remote: Board } | undefined
  /** The hashes of the boards that were sent without an answer. Finding one stored later is no foreign change. */
  #unanswered: readonly unknown[] = []

  constructor(needs: BoardPersistenceNeeds) {
    const { projectId, boardId } = needs
    this.#needs = needs
    this.#drafts = new DraftStorage({ kind: 'board', projectId, boardId }, { parse: parseDraft })
  }

  /** The stored board, merged with the drafts that earlier editors left. */
  async load(): Promise<Board> {
    const { board } = (this.#stored = await this.#read())
    this.#drafts.bringOver(({ base }) => sameContent(base, board))
    const [newest, ...others] = await this.#drafts.takeOver()
    if (!newest) return board

    let merged = mergeInto(board, newest)
    if (!merged) this.#raiseConflict(newest.base, newest.local, board)
    for (const draft of others) {
      const restored = mergeInto(board, draft)
      if (restored && sameContent(restored, board)) continue // saved since
      const both = merged && restored && mergeCanvasDocument(board, merged, restored)
      if (both) merged = both
      else this.#drafts.setAside(draft)
    }
    if (merged) this.keepDraft(merged)
    return merged ?? newest.local
  }

  isSaved(board: Board): boolean {
    return sameContent(board, this.#loaded.board) && sameView(board, this.#loaded.board)
  }

  /** Writes the draft, or removes it when nothing is unsaved. A pan or zoom alone is not worth one. */
  keepDraft(local: Board) {
    const base = this.#conflict?.base ?? this.#loaded.board
    const isUnsaved = this.#conflict || this.#unanswered.length > 0 || !sameContent(base, local)
    this.#drafts.write(isUnsaved ? [{ base, local, sent: this.#unanswered }] : [])
  }

  /** Gives the board as stored: the very same object unless someone else's changes were merged in. */
  async save(board: Board): Promise<Board> {
    this.#guard()
    const base = this.#loaded
    if (this.#unanswered.length === 0 && sameContent(board, base.board)) return this.#saveView(board)

    let candidate = { board, revision: base.revision }
    for (let attempt = 1; attempt <= SAVE_ATTEMPTS; attempt++) {
      const saved = await this.#send(candidate, board)
      if (saved) {
        this.#stored = sameContent(saved.board, board) ? { ...saved, board } : saved
        return this.#stored.board
      }
      const fresh = await this.#read()
      candidate = { ...fresh, board: this.#mergeOrConflict(base.board, board, fresh.board) }
    }
    throw new Error('The board keeps changing. Try saving again.')
  }

  /** Merges what changed on the service into `latest()`, the board at that moment; `undefined` when nothing did. */
  async refresh(latest: () => Board): Promise<Board | undefined> {
    this.#guard()
    const { projectId, boardId } = this.#needs
    const base = this.#loaded
    const detail = await getBoard(projectId, boardId, base.revision)
    if (!detail || detail.revision === base.revision) return undefined

    const fresh = toStored(detail)
    const merged = this.#mergeOrConflict(base.board, latest(), fresh.board)
    this.#stored = fresh
    this.#unanswered = []
    return merged
  }

  /** Folds the edits made during a save into the saved board. */
  reconcile(sent: Board, latest: Board, saved: Board): Board {
    return this.#mergeOrConflict(sent, latest, saved)
  }

  /** "local" keeps only those of the other side's changes that came after the conflict was raised. */
  async resolveConflict(choice: ConflictChoice, board: Board): Promise<Board> {
    const { projectId, boardId } = this.#needs
    let stored = await this.#read()

    if (choice === 'local') {
      const seen = this.#conflict?.remote ?? stored.board
      const merged = sameContent(seen, stored.board) ? board : mergeCanvasDocument(seen, board, stored.board)
      if (!merged) {
        this.#raiseConflict(this.#conflict!.base, board, stored.board)
        throw new Error('The board changed again. Review the latest version before choosing.')
      }
      const detail = { board: { id: boardId, ...merged }, revision: stored.revision }
      stored = toStored(await putBoard(projectId, detail))
    }
    this.#stored = stored
    this.#conflict = undefined
    this.#unanswered = []
    this.keepDraft(stored.board)
    return stored.board
  }

  jobs() {
    return listBoardJobs(this.#needs.projectId, this.#needs.boardId)
  }

  /** With `reuse`, a node whose output already fits gives the job that made it. */
  async generate(nodeId: string, options?: { reuse?: boolean }) {
    await this.#prepareRun()
    return generateNode(this.#needs.projectId, this.#needs.boardId, nodeId, options)
  }

  async regenerate(nodeId: string) {
    await this.#prepareRun()
    return regenerateNode(this.#needs.projectId, this.#needs.boardId, nodeId)
  }

  cancel(jobId: string) {
    return cancelCanvasJob(this.#needs.projectId, jobId)
  }

  get #loaded() {
    if (!this.#stored) throw new Error(t('canvas.reloadBeforeSaving'))
    return this.#stored
  }

  #guard() {
    if (this.#conflict) throw new Error(t('canvas.boardEditedElsewhere'))
  }

  async #prepareRun() {
    this.#guard()
    await this.#needs.flushContent()
    this.#guard()
  }

  async #read() {
    return toStored(await getBoard(this.#needs.projectId, this.#needs.boardId))
  }

  async #saveView(board: Board) {
    const stored = this.#loaded
    if (!sameView(board, stored.board)) {
      await putBoardView(this.#needs.projectId, this.#needs.boardId, board.editorLayout.viewport)
    }
    this.#stored = { ...stored, board }
    return board
  }

  /** Gives `undefined` when the revision is no longer current. */
  async #send({ board, revision }: Stored, edited: Board) {
    const { projectId, boardId } = this.#needs
    const before = this.#unanswered
    // A merged board holds changes that the editor hasn't seen, so it must not pass for the editor's own.
    if (board === edited) this.#unanswered = [...new Set([...before, changeHash(this.#loaded.board, board)])]
    this.keepDraft(edited)
    await globalThis.scheduler?.yield() // the draft and the request each serialise the whole board
    try {
      const saved = await putBoard(projectId, { board: { id: boardId, ...board }, revision })
      this.#unanswered = []
      return toStored(saved)
    } catch (error) {
      if (error instanceof ApiError) this.#unanswered = before
      if (isRevisionConflict(error)) return undefined
      throw error
    }
  }

  #mergeOrConflict(base: Board, local: Board, remote: Board) {
    const merged = mergeInto(remote, { base, local, sent: this.#unanswered })
    if (merged) return merged
    this.#raiseConflict(base, local, remote)
    throw new Error(t('canvas.boardEditedElsewhere'))
  }

  #raiseConflict(base: Board, local: Board, remote: Board) {
    this.#conflict = { base, remote }
    this.keepDraft(local)
    this.#needs.onConflict()
  }
}

/** Gives `undefined` when both sides changed the same thing. */
function mergeInto(remote: Board, { base, local, sent }: Draft) {
  const isOwnSave = sent.length > 0 && sent.includes(changeHash(base, remote))
  return isOwnSave || sameContent(base, remote) ? local : mergeCanvasDocument(base, local, remote)
}

function toStored({ board: { id: _id, ...board }, revision }: CanvasBoardDetail): Stored {
  return { board: normalizeLegacyCharacterModes(board), revision }
}

/** Tells apart the boards that descend from `base`. It hashes only what differs: all 2,000 nodes would cost frames. */
function changeHash(base: Board, { nodes, edges, viewport }: Board) {
  const kept = nodes.map((node, at) => sameJson(node, base.nodes[at]))
  const changed = nodes.filter((_, at) => !kept[at])
  const keepsEdges = sameJson(edges, base.edges)
  const fingerprint = boardFingerprint({ nodes: changed, edges: keepsEdges ? [] : edges, viewport })
  return canvasTextKey([...kept, keepsEdges].map(Number).join('') + fingerprint)
}

function parseDraft(entry: unknown): Draft | undefined {
  const { base, local, sent } = asRecord(entry)
  const [first, second] = [base, local].map(upgrade)
  if (!isAssetCanvasDocument(first) || !isAssetCanvasDocument(second)) return undefined
  return { base: first, local: second, sent: asList(sent) }
}

/** A draft may be from an older version of the application. Throws on what is no board at all. */
function upgrade(board: unknown): unknown {
  const migrated = migrateSavedNodes({ ...asRecord(board), version: 2 }) as Board
  return withoutContentNodeSizes(normalizeLegacyCharacterModes(migrated))
}
