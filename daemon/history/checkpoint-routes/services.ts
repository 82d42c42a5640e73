import type { RuntimeEventBus } from '#shared/core/events.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { SessionEntry, StoredCheckpointUndone, TurnRange } from '../checkpoint-extension.ts'
import type { CheckpointStore } from '../checkpoint-store/index.ts'
import type { ProjectWrites } from '../project-writes.ts'

/** What the routes use of a stored conversation. */
export interface Conversation {
  summary: { id: string }
}

/** The result of undoing or reapplying a turn's files. */
export interface UndoneFiles {
  changed: string[]
  conflicts: string[]
  /** The snapshot taken before. */
  previous: string
  /** The turn's files that are not back at their state before the turn. */
  kept: number
  /** What a reapply still has to bring back, by path with its snapshot. */
  reapply?: Record<string, string>
  /** Of an undo: the snapshot to reapply its files from, and the one that it left. */
  snapshots?: { source: string; left: string }
  /** What was taken from later turns with files that the person agreed to overwrite. */
  taken?: TakenWork[]
}

export interface TakenWork {
  /** The checkpoint of the turn. */
  checkpoint: string
  /** By path, the snapshot to reapply it from. */
  reapply: Record<string, string>
  /** The snapshot that was left. */
  left: string
  /** How many files still hold work of the turn. */
  kept: number
}

/** A turn whose files are undone or reapplied. */
export interface ChangedTurn {
  range: TurnRange
  /** What earlier undos have taken back of it. */
  undone?: StoredCheckpointUndone
  /** The turns that came after what comes back now, each with the files that are undone there already. */
  later: LaterTurn[]
}

export interface LaterTurn {
  checkpoint: string
  range: TurnRange
  undonePaths: string[]
  /** Whether it began later, and not only had files reapplied. */
  isNewer: boolean
  /** The files that were reapplied after those that come back now were undone. */
  returned: string[]
  /** The snapshot from when the undone message was edited, if that was after this turn. */
  edited?: string
}

/** Calls `record` once the files are changed, while they can still be changed back should it fail. */
export type UndoFiles = (turn: ChangedTurn, record: (files: UndoneFiles) => void) => Promise<UndoneFiles>

/** What an undo or reapply of one turn made of another, or of the same turn in a branch of its conversation. */
export interface OtherTurn {
  conversationId: string
  checkpointId: string
  undone: boolean
  kept: number
}

interface Rewind {
  undoCheckpoint(
    project: ProjectRecord,
    conversation: Conversation,
    checkpointId: string,
    undo: UndoFiles,
    direction: 'undo' | 'reapply',
  ): Promise<
    Pick<Required<UndoneFiles>, 'changed' | 'conflicts' | 'kept' | 'reapply'> & { others: OtherTurn[] }
  >
  restoreCheckpoint(
    project: ProjectRecord,
    conversation: Conversation,
    checkpointId: string,
    restoreFiles: (commit: string, rewind: (before: string) => Promise<void>) => Promise<void>,
  ): Promise<void>
  restoreUnfinished(
    project: ProjectRecord,
    restoreFiles: (complete?: () => Promise<void>) => Promise<void>,
    rewound?: Rewound,
  ): Promise<void>
}

/** A conversation in which an interrupted restore or undo was already recorded. */
export interface Rewound {
  conversation: Conversation
  /** The id of the entry that records it. */
  entry: string
}

export interface CheckpointRouteServices {
  store: CheckpointStore
  writes: ProjectWrites
  events: Pick<RuntimeEventBus, 'publish'>
  projects: {
    get(projectId: string): ProjectRecord | undefined
    touch(projectId: string): Promise<unknown>
    refreshPreviewReadiness(projectId: string): Promise<unknown>
  }
  conversations: {
    list(project: ProjectRecord): Promise<{ id: string }[]>
    get(project: ProjectRecord, conversationId: string): Promise<Conversation | undefined>
    view(
      project: ProjectRecord,
      conversation: Conversation,
    ): Promise<{ getBranch(): readonly SessionEntry[] }>
  }
  agents: {
    turnsClosed(projectId: string): Promise<void>
    isProjectBusy(projectId: string): boolean
    invalidateProjectSessions(projectId: string): void
  }
  /** Rewinds conversations together with the files. */
  rewind: Rewind
  /** Stops the running game; the result starts it again. */
  previews: { interrupt(project: ProjectRecord): Promise<() => void> }
  /** Takes a snapshot of the project's files as they are now, while nothing writes to them. */
  snapshot: (project: ProjectRecord) => Promise<string>
  /** Records a plugin change left unrecorded; throws when it can't. */
  settle: (project: ProjectRecord) => Promise<void>
  /** The snapshots still referenced from a time on, and how many turns would lose their undo. */
  history: (project: ProjectRecord, before?: number) => Promise<{ named: Iterable<string>; turns: number }>
  /** Whether the project is being published or generates something. */
  busy: (project: ProjectRecord) => boolean
  /** The title of what is being generated on the project's canvas. */
  generating: (projectId: string) => string | undefined
  /** Removes a canvas that was only opened, and holds nobody's work. */
  removeUntouchedCanvas: (project: ProjectRecord) => Promise<void>
}
