import Type from 'typebox'
import type { TurnChange } from '#shared/agent/turns.ts'

const closed = { additionalProperties: false }

/** After how many days file history is cleared automatically; 0 keeps it. */
export const FILE_HISTORY_AUTO_CLEAR_DAYS = [0, 7, 30, 90, 365] as const

export const FileHistoryUpdate = Type.Object(
  { autoClearDays: Type.Enum([...FILE_HISTORY_AUTO_CLEAR_DAYS]) },
  closed,
)
export type FileHistoryUpdate = Type.Static<typeof FileHistoryUpdate>

export interface FileHistorySettings {
  autoClearDays: number
  /** Why the settings file can't be used. */
  problem?: string
}

/** `before` is in milliseconds since the epoch. */
export const HistoryClearing = Type.Object({ before: Type.Integer({ minimum: 0 }) })
export type HistoryClearing = Type.Static<typeof HistoryClearing>

export interface FileHistorySize {
  bytes: number
  /** What clearing everything before the asked time would free, and the turns that could no longer be undone. */
  removableBytes?: number
  turns?: number
}

export interface SweepResult {
  /** Objects removed, or that a clear would remove. */
  removed: number
  bytes: number
  /** The size of the whole store. */
  held: number
}

export type DiffItem = Pick<TurnChange, 'path' | 'kind'>

export interface CheckpointChange extends TurnChange {
  /** The file's current state; absent while an agent works in the project. */
  state?: 'applied' | 'undone' | 'changed'
}

/** A file before or after a turn; `null` where it doesn't exist. */
export type FileSide =
  | { binary: true; truncated?: true }
  | { binary: false; content: string; truncated?: true }
  | null

/** Without `conflicts`, files that changed since the turn make the request fail with their paths. */
export const UndoRequest = Type.Object({
  conflicts: Type.Optional(Type.Enum(['keep', 'overwrite'])),
  /** The files that the person agreed to overwrite, or of a board the nodes, as `nodeOnBoard` names them. */
  expected: Type.Optional(Type.Array(Type.String())),
})
export type UndoRequest = Type.Static<typeof UndoRequest>

export interface UndoResult {
  changed: string[]
  /** Files that were left because they had changed since. */
  conflicts: string[]
  undone: boolean
  /** How many of the turn's files were not reverted. */
  kept: number
}

export interface HistoryApi {
  'GET /projects/:projectId/conversations/:conversationId/checkpoints/:checkpointId/changes': {
    answer: { changes: CheckpointChange[] }
  }
  'GET /projects/:projectId/conversations/:conversationId/checkpoints/:checkpointId/file': {
    query: { path: string }
    answer: { path: string; before: FileSide; after: FileSide }
  }
  'POST /projects/:projectId/conversations/:conversationId/checkpoints/:checkpointId/undo': {
    body: UndoRequest | undefined
    answer: UndoResult
  }
  'POST /projects/:projectId/conversations/:conversationId/checkpoints/:checkpointId/reapply': {
    body: UndoRequest | undefined
    answer: UndoResult
  }
  'POST /projects/:projectId/conversations/:conversationId/checkpoints/:checkpointId/restore': {}

  'GET /projects/:projectId/checkpoints/unfinished': { answer: { unfinished: boolean } }
  'GET /projects/:projectId/checkpoints/unfinished/changes': { answer: { changes: DiffItem[] } }
  'POST /projects/:projectId/checkpoints/unfinished/restore': {}

  'GET /projects/:projectId/checkpoints/history': { query: { before?: number }; answer: FileHistorySize }
  'POST /projects/:projectId/checkpoints/history/clear': { body: HistoryClearing; answer: SweepResult }
  'GET /settings/file-history': { answer: FileHistorySettings }
  'PUT /settings/file-history': { body: FileHistoryUpdate; answer: FileHistorySettings }
}
