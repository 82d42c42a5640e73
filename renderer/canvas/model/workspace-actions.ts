import type { CanvasFileIssue } from '#shared/canvas/api.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import type { TextEffort } from './editor-node.ts'

// What the workspace view adds to the document and table stores before it hands them to the board.
// A failure of any of these shows among the view's notices; an `add` then gives `undefined`.

/** The node whose references a generation reads. */
export interface ReferenceSource {
  boardId: string
  nodeId: string
}

export interface DocumentActions {
  projectId: string
  add: () => Promise<string | undefined>
  /** Opens the expanded editor. */
  open: (documentId: string, nodeId?: string) => void
  /** Saves the board, the documents and the tables. */
  flush: () => Promise<void>
  /** Saves the board first, because the service reads the node's references from it. */
  generate: (documentId: string, model: ModelRef, effort: TextEffort, source?: ReferenceSource) => void
  /** Absent in an asset canvas, which has no main document. */
  setMain?: (documentId: string) => void
  /** Opens the library picker. */
  pickImage: (documentId: string) => void
  /** These two ask which document to append to. */
  appendImage: (assetId: string) => void
  appendText: (text: string) => void
}

export type TableMode = 'edit' | 'preview'

export interface TableActions {
  issues: readonly CanvasFileIssue[]
  add: () => Promise<string | undefined>
  /** Opens the expanded editor. */
  open: (tableId: string, mode?: TableMode) => void
}
