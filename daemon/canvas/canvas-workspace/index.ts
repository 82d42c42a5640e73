import type {
  CanvasBoardDetail,
  CanvasDocumentDetail,
  CanvasOpsEvent,
  CanvasTableDetail,
  CanvasWorkspace,
} from '#shared/canvas/api.ts'
import { CanvasOpError } from '#shared/canvas/canvas-core/canvas-op-error.ts'
import { applyCanvasOps } from '#shared/canvas/canvas-core/ops.ts'
import { createCanvasDocument } from '#shared/canvas/canvas-document.ts'
import { createCanvasTable, type CanvasTable } from '#shared/canvas/canvas-table/index.ts'
import { isCanvasBoard } from '#shared/canvas/canvas-workspace.ts'
import type { CanvasBoard, CanvasBoardFile } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import type { CanvasDocument } from '#shared/canvas/schemas/canvas-document-schema.ts'
import type { CanvasIndex } from '#shared/canvas/schemas/canvas-index-schema.ts'
import type { CanvasOp } from '#shared/canvas/schemas/canvas-ops-schema.ts'
import type { EditorViewport } from '#shared/canvas/schemas/editor-layout-schema.ts'
import { withCode } from '#shared/core/known-errors.ts'
import { sameJson } from '#shared/core/same-json.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { unlessDiskFull } from '../../core/files/unless-disk-full.ts'
import { KeyedQueue } from '../../core/keyed-queue.ts'
import { addCanvasAsset } from '../../media/files/project-media.ts'
import { readProjectAssets } from '../../projects/asset-registry/index.ts'
import { canvasBoardContent, heldBoard } from '../../projects/canvas-boards.ts'
import { CanvasError, writeCanvasFile, type UnchangedCheck } from '../../projects/canvas-files.ts'
import type { ProjectManager } from '../../projects/project-manager/index.ts'
import type { MediaOptions, MediaSource } from '../../projects/project-manager/media.ts'
import { getWorkspaceMedia } from '../../projects/workspace/resolve.ts'
import { canvasAssetCatalog, registerCanvasAsset } from '../canvas-assets.ts'
import { saveCanvasView } from '../canvas-views.ts'
import { withImageLink } from './asset-links.ts'
import { changeBoardList, type BoardListAction } from './board-list.ts'
import type { BoardInspection } from './board-loader.ts'
import { requireBoardReferences } from './board-references.ts'
import { ensureCanvasIndex, openCanvasIndex, openFirstBoard } from './creation.ts'
import { INDEX_FILE, readCanvasDocument, readCanvasTable } from './files.ts'
import { listCanvasWorkspace } from './listing.ts'
import { keepMessageFilesOf } from './message-files.ts'
import { boardPosition, openStoredBoard, withStoredView, type MediaMigrations } from './opening.ts'
import {
  BoardChangedError,
  formatCanvasIndex,
  prepareCanvasBoard,
  retryIfBoardChanged,
  writeCanvasDocument,
  writeCanvasDocuments,
  writeCanvasTable,
  writePreparedBoard,
} from './writes.ts'

export const UNTITLED_DOCUMENT = 'Untitled document'

type Projects = Pick<ProjectManager, 'get' | 'touch' | 'addMedia'>
type OpsListener = (event: CanvasOpsEvent) => void

interface BoardPlan {
  ops: CanvasOp[]
  /** New ones that added nodes show. They are written once the whole change is known to apply. */
  documents: CanvasDocument[]
}

/** Works a change out from the board as it is on disk. It runs under the lock, so it may call only lock-free functions. */
type BoardChange = (content: CanvasBoardFile) => Promise<BoardPlan>

/** The one way in which the service reads and changes a canvas. `expected` is the revision that a save was made from. */
export class CanvasStore {
  #projects: Projects
  #mediaMigrations: MediaMigrations
  #locks = new KeyedQueue()
  #listeners = new Map<string, Set<OpsListener>>()

  constructor(projects: Projects, mediaMigrations: MediaMigrations) {
    this.#projects = projects
    this.#mediaMigrations = mediaMigrations
  }

  /** Fails for a project that is unknown or whose folder is gone. */
  project(id: string): ProjectRecord {
    const project = this.#projects.get(id)
    if (!project) throw new CanvasError('Project not found', 404)
    if (!project.workspaceAvailable)
      throw new CanvasError('Canvas requires an available project workspace', 409)
    return project
  }

  /** Not re-entrant: an operation that calls a locking member of the store would wait for itself. */
  withCanvasLock<T>(workspace: string, operation: () => Promise<T> | T): Promise<T> {
    return this.#locks.run(workspace, operation)
  }

  /** Checks the project, then runs the operation under its canvas lock. */
  async locked<T>(id: string, operation: (project: ProjectRecord) => Promise<T> | T): Promise<T> {
    const project = this.project(id)
    return this.withCanvasLock(project.workspacePath, () => operation(project))
  }

  workspace(id: string): Promise<CanvasWorkspace> {
    return this.locked(id, ({ workspacePath }) => listCanvasWorkspace(workspacePath))
  }

  /** The main document when no id is given. Takes no lock. */
  async read(id: string, documentId?: string): Promise<CanvasDocumentDetail | undefined> {
    return readCanvasDocument(this.project(id).workspacePath, documentId)
  }

  createDocument(id: string, title: string): Promise<CanvasDocumentDetail> {
    return this.locked(id, (project) =>
      writeDocument(project, createCanvasDocument(title.trim() || UNTITLED_DOCUMENT)),
    )
  }

  /** Saves over the main document when no `documentId` is given, and never creates one. */
  save(id: string, { document, revision: expected }: CanvasDocumentDetail, documentId?: string) {
    return this.locked(id, async (project) => {
      const requireUnchanged = () => requireDocumentAt(project, documentId, expected)
      const stored = await requireUnchanged()
      if (stored.document.id !== document.id) throw new CanvasError('The document ID must stay unchanged')
      return writeDocument(project, document, requireUnchanged)
    })
  }

  async setMainDocument(id: string, documentId: string): Promise<void> {
    if (!hasMainDocument(this.project(id)))
      throw new CanvasError('Main game design documents require a game project', 409)
    await this.locked(id, async (project) => {
      await requireDocument(project, documentId)
      const index = { ...(await ensureCanvasIndex(project.workspacePath)), mainDocumentId: documentId }
      await writeCanvasFile(project.workspacePath, INDEX_FILE, formatCanvasIndex(index))
    })
  }

  /** Appends an image to the end of a document. */
  insertAsset(id: string, documentId: string, assetId: string): Promise<CanvasDocumentDetail> {
    return this.locked(id, async (project) => {
      const asset = await this.asset(id, assetId)
      if (asset.mediaType !== 'image') throw new CanvasError('Choose an image asset')
      const { document, revision } = await requireDocument(project, documentId)
      const changed = { ...document, markdown: withImageLink(document.markdown, asset) }
      return writeDocument(project, changed, () => requireDocumentAt(project, documentId, revision))
    })
  }

  /** Takes no lock. */
  async table(id: string, tableId: string): Promise<CanvasTableDetail> {
    const detail = await readCanvasTable(this.project(id).workspacePath, tableId)
    if (!detail) throw new CanvasError('Table not found', 404)
    return detail
  }

  createTable(id: string, title: string): Promise<CanvasTableDetail> {
    return this.locked(id, ({ workspacePath }) => writeCanvasTable(workspacePath, createCanvasTable(title)))
  }

  saveTable(id: string, table: CanvasTable, expected: string): Promise<CanvasTableDetail> {
    return this.locked(id, async ({ workspacePath }) => {
      const requireUnchanged = async () => {
        if ((await this.table(id, table.id)).revision !== expected)
          throw withCode(
            'canvas_changed',
            new CanvasError('The table changed. Review the latest version before saving.', 409),
          )
      }
      await requireUnchanged()
      return writeCanvasTable(workspacePath, table, requireUnchanged)
    })
  }

  board(id: string, boardId: string): Promise<CanvasBoardDetail> {
    return this.locked(id, async (project) => {
      const first = await openFirstBoard(project.workspacePath, boardId)
      const stored = first ?? (await this.openBoard(project, boardId))
      // The board also opens where nothing can be written, with the files where they are.
      const isChanged = !first && (await keepMessageFilesOf(project, stored.detail.board).catch(() => false))
      return withStoredView(project, (isChanged ? await this.openBoard(project, boardId) : stored).detail)
    })
  }

  /**
   * The board without this computer's view, for a change by a caller that holds the lock. Writes the canvas of a project
   * that has none.
   */
  async openBoard(project: ProjectRecord, boardId: string): Promise<BoardInspection> {
    if (await openFirstBoard(project.workspacePath, boardId)) await ensureCanvasIndex(project.workspacePath)
    return openStoredBoard(project, boardId, this.#mediaMigrations)
  }

  saveBoard(id: string, board: CanvasBoard, expected: string): Promise<CanvasBoardDetail> {
    return this.locked(id, async (project) => {
      const stored = await this.openBoard(project, board.id)
      if (stored.detail.revision !== expected) throw new BoardChangedError()
      if (!isCanvasBoard(board)) throw new CanvasError('Invalid canvas board')

      const written = await this.#writeBoard(project, stored, {
        content: canvasBoardContent(board),
        documents: [],
      })
      const { viewport, fitView } = board.editorLayout
      if (!fitView) await saveCanvasView(project.storagePath, board.id, viewport)
      return withStoredView(project, written)
    })
  }

  saveView(id: string, boardId: string, view: EditorViewport): Promise<void> {
    return this.locked(id, async ({ workspacePath, storagePath }) => {
      boardPosition(await openCanvasIndex(workspacePath), boardId)
      await saveCanvasView(storagePath, boardId, view)
    })
  }

  /** Applies all operations or none to the board as it is on disk, and tells the project's listeners. */
  applyOps(id: string, boardId: string, change: CanvasOp[] | BoardChange, batch?: string) {
    return this.locked(id, async (project) => {
      let plan: BoardPlan | undefined
      const { from, revision, board, ops } = await retryIfBoardChanged(async () => {
        const stored = await this.openBoard(project, boardId)
        const before = contentOf(stored.detail)
        // Planned once: a second plan would give its documents new ids, and the first ones are on disk already.
        plan ??= Array.isArray(change) ? { ops: change, documents: [] } : await change(before)
        const { ops, documents } = plan
        const written = await this.#writeBoard(project, stored, {
          content: applyOrRefuse(before, ops),
          documents,
        })
        return { ...written, from: stored.detail.revision, ops }
      })

      // Inside the lock, so that listeners hear batches in the order in which they were applied.
      const event = { boardId, from, revision, ops, ...(batch !== undefined && { batch }) }
      for (const listener of this.#listeners.get(id) ?? []) listener(event)
      return { from, revision, board }
    })
  }

  /** Hears only `applyOps`. The listener runs under the lock: it must neither wait nor throw. */
  onOps(id: string, listener: OpsListener): () => void {
    const listeners = this.#listeners.get(id) ?? new Set()
    this.#listeners.set(id, listeners.add(listener))
    return () => {
      if (listeners.delete(listener) && listeners.size === 0) this.#listeners.delete(id)
    }
  }

  changeBoards(id: string, action: BoardListAction): Promise<CanvasIndex> {
    return this.locked(id, (project) => changeBoardList(project, action))
  }

  /** The catalog entry of a recorded asset. Takes no lock. */
  async asset(id: string, assetId: string) {
    const { workspacePath } = this.project(id)
    const [asset] = await canvasAssetCatalog(workspacePath, await readProjectAssets(workspacePath), [assetId])
    return asset!
  }

  /** Copies a file into the project's media. A canvas that can't be opened refuses it. */
  addAsset(id: string, name: string, source: MediaSource, details?: MediaOptions & { description?: string }) {
    return this.locked(id, async (project) => {
      await ensureCanvasIndex(project.workspacePath)
      return addCanvasAsset(project, this.#projects, name, source, details)
    })
  }

  /** Records a media file of the workspace where it is. */
  async registerAsset(id: string, filePath: string) {
    const file = await getWorkspaceMedia(this.project(id).workspacePath, filePath)
    return this.locked(id, async ({ workspacePath }) => {
      await ensureCanvasIndex(workspacePath)
      return registerCanvasAsset(workspacePath, file)
    })
  }

  /** Makes every check of the board and of the new documents before it writes either. */
  async #writeBoard(
    project: ProjectRecord,
    stored: BoardInspection,
    { content: given, documents }: { content: CanvasBoardFile; documents: CanvasDocument[] },
  ): Promise<CanvasBoardDetail> {
    const { workspacePath } = project
    const { board } = stored.detail
    const content = this.#mediaMigrations.migratedMediaBoard(given)
    await requireBoardReferences(workspacePath, content, { stored: board, newDocuments: documents })
    // A rewrite in another key order would look like an edit to the file history, and make an undo conflict.
    if (sameJson(content, stored.file.json)) return stored.detail

    const prepared = await prepareCanvasBoard(workspacePath, heldBoard(content, board.editorLayout))
    if (documents.length > 0)
      await writeCanvasDocuments(workspacePath, documents, { selectMain: hasMainDocument(project) })
    const written = await writePreparedBoard(workspacePath, prepared, stored)
    if (!sameJson(content, contentOf(stored.detail)))
      await this.#projects.touch(project.id).catch(unlessDiskFull)
    return written
  }
}

/** An Asset Canvas has no game, so none of its documents is the game's design. */
export function hasMainDocument({ type }: ProjectRecord): boolean {
  return type !== 'asset-canvas'
}

function writeDocument(project: ProjectRecord, document: CanvasDocument, requireUnchanged?: UnchangedCheck) {
  const selectMain = hasMainDocument(project)
  return writeCanvasDocument(project.workspacePath, document, { selectMain, requireUnchanged })
}

async function requireDocumentAt(project: ProjectRecord, documentId: string | undefined, revision: string) {
  const detail = await requireDocument(project, documentId)
  if (detail.revision !== revision)
    throw withCode(
      'canvas_changed',
      new CanvasError('The document changed. Review the latest version before saving.', 409),
    )
  return detail
}

async function requireDocument({ workspacePath }: ProjectRecord, documentId: string | undefined) {
  const detail = await readCanvasDocument(workspacePath, documentId)
  if (!detail) throw new CanvasError('Document not found', 404)
  return detail
}

/** The loader's nodes are in the file form already. */
function contentOf({ board: { editorLayout: _layout, ...content } }: CanvasBoardDetail): CanvasBoardFile {
  return content
}

function applyOrRefuse(content: CanvasBoardFile, ops: CanvasOp[]) {
  try {
    return applyCanvasOps(content, ops).board
  } catch (error) {
    throw error instanceof CanvasOpError ? new CanvasError(error.message, error.conflict ? 409 : 400) : error
  }
}
