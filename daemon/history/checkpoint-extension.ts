import type { ExtensionFactory } from '@earendil-works/pi-coding-agent'
import type { TurnChange } from '#shared/agent/turns.ts'
import { isRecord } from '#shared/core/record.ts'
import { isObjectId } from './checkpoint-objects/object-file.ts'

/** Precedes each user message and names the snapshot taken just before it. */
export const CHECKPOINT_ENTRY = 'brivalto-checkpoint'
/** The workspace and the conversation were put back to a checkpoint. */
export const CHECKPOINT_RESTORED_ENTRY = 'brivalto-checkpoint-restored'
/** A turn has ended, with the snapshot that closes it. */
export const TURN_END_ENTRY = 'brivalto-turn-end'
/** A turn's file changes were taken back, or put back again. */
export const CHECKPOINT_UNDONE_ENTRY = 'brivalto-checkpoint-undone'

export interface StoredCheckpoint {
  version: 1
  commit: string
}

export interface StoredTurnEnd {
  version: 1
  /** The id of the checkpoint entry with which the turn began. */
  checkpoint: string
  commit: string
  /** The snapshot to undo to, when it isn't the one with which the turn began: others changed files as well. */
  before?: string
  /** As in `TurnRange`. */
  asked?: string[]
  files: number
  items?: TurnChange[]
}

/** What the agent changed in a turn, and between which snapshots, where they aren't those around the turn. */
export type TurnWork = Pick<StoredTurnEnd, 'before' | 'asked' | 'files' | 'items'> & { commit?: string }

export interface StoredCheckpointUndone {
  version: 1
  checkpoint: string
  /** The snapshot taken just before this undo or reapply. */
  previous: string
  /** Files left as they were because they had changed since the turn. */
  kept: number
  /** For each path that a reapply brings back, the snapshot that holds its content. */
  reapply?: Record<string, string>
  /** For each of these snapshots, the one that its undo left. */
  left?: Record<string, string>
  /** Where another turn's undo or reapply took the files: the checkpoint of that turn, by snapshot. */
  by?: Record<string, string>
}

/** The snapshots around a turn. */
export interface TurnRange {
  before: string
  after: string
  /** Files in which the agent's work can't be told from that of others, so that an undo has to ask. */
  asked?: string[]
  /** With `asked`: the snapshot that the turn began with, which holds those files without the agent's work. */
  start?: string
}

/** An earlier attempt at a turn's message, which an edit has replaced. Its changes are still there, except those `undone`. */
export interface ReplacedTurn extends TurnRange {
  undone: string[]
}

/** What is read here of a conversation's entries. */
export interface SessionEntry {
  id: string
  type: string
  customType?: string
  data?: unknown
  message?: { role: string }
  /** ISO text. */
  timestamp?: string
}

/** `undefined` for a message whose snapshot failed: it has no checkpoint. */
export function parseStoredCheckpoint(data: unknown): StoredCheckpoint | undefined {
  if (!isRecord(data) || data.version !== 1 || !isObjectId(data.commit)) return undefined
  return { version: 1, commit: data.commit }
}

export function parseStoredTurnEnd(data: unknown): StoredTurnEnd | undefined {
  if (!isRecord(data) || data.version !== 1) return undefined
  const { checkpoint, commit, before, asked, files, items } = data
  if (!isEntryId(checkpoint) || !isObjectId(commit) || !isCount(files)) return undefined
  const listed = Array.isArray(items) && items.length === files && items.every(isTurnChange)
  return {
    version: 1,
    checkpoint,
    commit,
    ...(isObjectId(before) && { before }),
    ...(Array.isArray(asked) && asked.every((path) => typeof path === 'string') && { asked }),
    files,
    ...(listed && { items }),
  }
}

export function parseStoredCheckpointUndone(data: unknown): StoredCheckpointUndone | undefined {
  if (!isRecord(data) || data.version !== 1) return undefined
  const { checkpoint, previous, kept, reapply, left, by } = data
  if (!isEntryId(checkpoint) || !isObjectId(previous) || !isCount(kept)) return undefined
  if (reapply === undefined) return { version: 1, checkpoint, previous, kept }
  if (!isSnapshotMap(reapply)) return undefined
  return {
    version: 1,
    checkpoint,
    previous,
    kept,
    reapply,
    ...(isSnapshotMap(left) && { left }),
    ...(isEntryMap(by) && { by }),
  }
}

/**
 * Takes a snapshot and records it for the message that is about to be stored. A failure is recorded too: without an
 * entry of its own, a message that replaces another would be read as having that one's checkpoint.
 */
export async function recordCheckpoint(
  append: (data: { version: 1; commit?: string }) => void,
  snapshot: () => Promise<string>,
  onFailure?: (cause: unknown) => void,
): Promise<void> {
  try {
    append({ version: 1, commit: await snapshot() })
  } catch (cause) {
    try {
      append({ version: 1 })
    } finally {
      onFailure?.(cause)
    }
    throw cause
  }
}

/**
 * Records a checkpoint before every user message of the built-in agent. The framework emits `message_end` before it
 * stores the message.
 */
export function checkpointExtension(
  snapshot: () => Promise<string>,
  onFailure?: (cause: unknown) => void,
): ExtensionFactory {
  return (agent) => {
    agent.on('message_end', async ({ message }) => {
      if (message.role !== 'user') return
      await recordCheckpoint((data) => agent.appendEntry(CHECKPOINT_ENTRY, data), snapshot, onFailure)
    })
  }
}

/** The snapshots around a turn of a branch; `undefined` while the turn has no end. */
export function turnRange(branch: readonly SessionEntry[], checkpointId: string): TurnRange | undefined {
  const at = branch.findIndex(({ id }) => id === checkpointId)
  const began = branch[at] && checkpointOf(branch[at])
  if (!began) return undefined
  for (const entry of branch.slice(at + 1)) {
    const end = turnEndOf(entry)
    if (end?.checkpoint !== checkpointId) continue
    const { before = began.commit, commit: after, asked } = end
    return { before, after, ...(asked && { asked, start: firstStart(branch, at) ?? began.commit }) }
  }
  return undefined
}

/** The snapshot before the first of the replaced attempts that the turn covers. */
function firstStart(branch: readonly SessionEntry[], at: number): string | undefined {
  const ended = new Set(branch.map((entry) => turnEndOf(entry)?.checkpoint))
  const first = replacedAttempts(branch, at).find((attempt) => ended.has(attempt))
  const entry = branch.find(({ id }) => id === first)
  return entry && checkpointOf(entry)?.commit
}

/**
 * The ends that turns of a branch lack, in whatever way they ended. A turn ends at the next snapshot that exists, the last
 * one at `closing`. `changed` returns `undefined` for a turn of which nobody knows what the agent did in it.
 */
export async function missingTurnEnds(
  branch: readonly SessionEntry[],
  closing: string,
  changed: (turn: TurnRange, replaced?: ReplacedTurn) => Promise<TurnWork | undefined>,
): Promise<StoredTurnEnd[]> {
  const ends = new Map(branch.map(turnEndOf).map((end) => [end?.checkpoint, end]))
  const snapshots = branch.flatMap((entry, at) => {
    const commit = checkpointOf(entry)?.commit
    return commit ? { id: entry.id, commit, at } : []
  })
  const missing: StoredTurnEnd[] = []
  for (const [index, { id, commit: before, at }] of snapshots.entries()) {
    if (ends.has(id)) continue
    const after = snapshots[index + 1]?.commit ?? closing
    const replaced = replacedAttempts(branch, at).findLast((attempt) => ends.has(attempt))
    const earlier = replaced === undefined ? undefined : replacedTurn(branch, replaced, ends.get(replaced)!)
    const work = await changed({ before, after }, earlier)
    if (!work) continue
    const end: StoredTurnEnd = { version: 1, checkpoint: id, commit: after, ...work }
    ends.set(id, end)
    missing.push(end)
  }
  return missing
}

/** The checkpoints of all attempts at a turn's message, its own last. */
export function attemptsAt(branch: readonly SessionEntry[], checkpointId: string): string[] {
  const at = branch.findIndex(({ id }) => id === checkpointId)
  return [...replacedAttempts(branch, at), checkpointId]
}

/**
 * The checkpoints of earlier attempts at the message whose checkpoint is the branch's entry `at`. An edit leaves them on
 * the branch, without their messages.
 */
function replacedAttempts(branch: readonly SessionEntry[], at: number): string[] {
  const earlier = branch.slice(0, at)
  const lastMessage = earlier.findLastIndex(({ message }) => message?.role === 'user')
  const attempts: string[] = []
  for (const entry of earlier.slice(lastMessage + 1)) {
    if (isCheckpoint(entry)) attempts.push(entry.id)
    // A restore took this one's changes back.
    else if (entry.customType === CHECKPOINT_RESTORED_ENTRY) attempts.pop()
  }
  return attempts
}

function replacedTurn(
  branch: readonly SessionEntry[],
  checkpointId: string,
  { before, commit: after, asked }: StoredTurnEnd,
): ReplacedTurn {
  const began = branch.find(({ id }) => id === checkpointId)!
  const undone = Object.keys(lastUndo(branch, checkpointId)?.reapply ?? {})
  const stillAsked = asked?.filter((path) => !undone.includes(path))
  return {
    before: before ?? checkpointOf(began)!.commit,
    after,
    undone,
    ...(stillAsked && { asked: stillAsked }),
  }
}

function isCheckpoint({ type, customType }: SessionEntry): boolean {
  return type === 'custom' && customType === CHECKPOINT_ENTRY
}

function checkpointOf(entry: SessionEntry): StoredCheckpoint | undefined {
  return isCheckpoint(entry) ? parseStoredCheckpoint(entry.data) : undefined
}

function turnEndOf(entry: SessionEntry): StoredTurnEnd | undefined {
  if (entry.type !== 'custom' || entry.customType !== TURN_END_ENTRY) return undefined
  return parseStoredTurnEnd(entry.data)
}

/** What was last recorded of a turn's undo. */
export function lastUndo(
  branch: readonly SessionEntry[],
  checkpointId: string,
): StoredCheckpointUndone | undefined {
  return branch.map(undoOf).findLast((each) => each?.checkpoint === checkpointId)
}

/** When an undo was made: a copy of its entry is younger. */
export function undoTime({ data, timestamp }: SessionEntry): string | undefined {
  return isRecord(data) && typeof data.made === 'string' ? data.made : timestamp
}

export function undoOf(entry: SessionEntry): StoredCheckpointUndone | undefined {
  if (entry.type !== 'custom' || entry.customType !== CHECKPOINT_UNDONE_ENTRY) return undefined
  return parseStoredCheckpointUndone(entry.data)
}

function isEntryId(value: unknown): value is string {
  return typeof value === 'string' && value !== ''
}

function isCount(value: unknown): value is number {
  return typeof value === 'number' && Number.isInteger(value) && value >= 0
}

function isSnapshotMap(value: unknown): value is Record<string, string> {
  return isRecord(value) && Object.values(value).every(isObjectId)
}

function isEntryMap(value: unknown): value is Record<string, string> {
  return isRecord(value) && Object.values(value).every(isEntryId)
}

function isTurnChange(value: unknown): value is TurnChange {
  if (!isRecord(value) || typeof value.path !== 'string') return false
  if (value.kind !== 'added' && value.kind !== 'modified' && value.kind !== 'removed') return false
  const { lines } = value
  return lines === undefined || (isRecord(lines) && isCount(lines.added) && isCount(lines.removed))
}
