import type { ReactNode } from 'react'
import type { CanvasAsset } from '#shared/canvas/api.ts'
import type { AssetCanvasNode } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { DocumentsContext } from '../documents/use-canvas-documents.ts'
import type { TablesContext } from '../tables/use-canvas-tables.ts'

/** What the nodes of a board show or read besides their own data. */
export interface BoardContent {
  documents: DocumentsContext
  tables: TablesContext
  assets: readonly CanvasAsset[]
  /** Puts new assets into the listing at once. */
  onAssetsAdded: (assets: CanvasAsset[]) => void
  /** Saves the documents, then the tables. */
  flushContent: () => Promise<unknown>
  onSaveStyleSkill?: () => void
}

export interface BoardHandle {
  /** Resolves when the board as it stands is stored. */
  flush: () => Promise<void>
  /** Reads the board again. */
  refresh: () => Promise<void>
}

export interface BoardStatus {
  syncFailed: boolean
  saveFailed: boolean
}

/** What the workspace view gives the editor of its active board. Another board gets a new editor. */
export interface BoardProps extends BoardContent {
  project: ProjectRecord
  boardId: string
  ref: (handle: BoardHandle | null) => void
  /** Drawn over the board. */
  overlay: ReactNode
  /** Where the editor draws its notices; `null` until that exists. */
  noticeTarget: HTMLElement | null
  /** The editor draws it, because its node's references go with it. */
  expandedDocument?: { id: string; nodeId?: string; busy: boolean; onClose: () => void }
  onStatusChange: (status: BoardStatus) => void
  onSelectionChange: (nodes: AssetCanvasNode[]) => void
}
