import { createReadStream } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { ExtensionFactory } from '@earendil-works/pi-coding-agent'
import type { TurnChange } from '#shared/agent/turns.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { isRecord } from '#shared/core/record.ts'
import { ifMissing } from '../core/files/if-missing.ts'

/** Stands before each user message: the snapshot taken just before it. */
export const CHECKPOINT_ENTRY = 'brivalto-checkpoint'
/** The workspace and the conversation were put back to a checkpoint. */
export const CHECKPOINT_RESTORED_ENTRY = 'brivalto-checkpoint-restored'
/** A turn has ended, with the snapshot that closes it. */
export const TURN_END_ENTRY = 'brivalto-turn-end'
/** A turn's file changes were taken back, or put back again. */
export const CHECKPOINT_UNDONE_ENTRY = 'brivalto-checkpoint-undone'

const OWN_ENTRIES = 'brivalto-'

export interface StoredCheckpoint {
  version: 1
  commit: string
}

export interface StoredTurnEnd {
  version: 1
  /** The id of the checkpoint entry with which the turn began. */
  checkpoint: string
  commit: string
  files: number
  items?: TurnChange[]
}

export interface StoredCheckpointUndone {
  version: 1
  checkpoint: string
  /** The snapshot taken just before this undo or reapply. */
  previous: string
  /** Files left as they were because they had changed since the turn. */
  kept: number
  /** For each path that a reapply brings back, the snapshot that holds its content. */
  reapply?: Record<string, string>
}

/** The snapshots around a turn. */
export interface TurnRange {
  before: string
  after: string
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

/** Nothing for a message whose snapshot failed: it has no checkpoint. */
export function parseStoredCheckpoint(data: unknown): StoredCheckpoint | undefined {
  if (!isRecord(data) || data.version !== 1 || !isSnapshotId(data.commit)) return undefined
  return { version: 1, commit: data.commit }
}

export function parseStoredTurnEnd(data: unknown): StoredTurnEnd | undefined {
  if (!isRecord(data) || data.version !== 1) return undefined
  const { checkpoint, commit, files, items } = data
  if (!isEntryId(checkpoint) || !isSnapshotId(commit) || !isCount(files)) return undefined
  const listed = Array.isArray(items) && items.length === files && items.every(isTurnChange)
  return { version: 1, checkpoint, commit, files, ...(listed && { items }) }
}

export function parseStoredCheckpointUndone(data: unknown): StoredCheckpointUndone | undefined {
  if (!isRecord(data) || data.version !== 1) return undefined
  const { checkpoint, previous, kept, reapply } = data
  if (!isEntryId(checkpoint) || !isSnapshotId(previous) || !isCount(kept)) return undefined
  if (reapply === undefined) return { version: 1, checkpoint, previous, kept }
  return isReapplyMap(reapply) ? { version: 1, checkpoint, previous, kept, reapply } : undefined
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

/** Records a checkpoint before every user message of the built-in agent: it ends a message before it stores it. */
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

/** The snapshots around a turn of a branch; nothing while the turn has no end. */
export function turnRange(branch: readonly SessionEntry[], checkpointId: string): TurnRange | undefined {
  const start = branch.findIndex(({ id }) => id === checkpointId)
  const before = branch[start] && checkpointOf(branch[start])
  if (!before) return undefined
  for (const entry of branch.slice(start + 1)) {
    const end = turnEndOf(entry)
    if (end?.checkpoint === checkpointId) return { before: before.commit, after: end.commit }
  }
  return undefined
}

/**
 * The ends of the turns that the application's stop cut off, so that they can be undone as well: each closes with the
 * snapshot taken before the next message. Turns from the checkpoint `until` on belong to a run that records its own.
 */
export async function missingTurnEnds(
  branch: readonly SessionEntry[],
  until: string | undefined,
  changed: (from: string, to: string) => Promise<Pick<StoredTurnEnd, 'files' | 'items'>>,
): Promise<StoredTurnEnd[]> {
  const ends: StoredTurnEnd[] = []
  for (const { checkpoint, before, after } of unendedTurns(branch, until)) {
    try {
      ends.push({ version: 1, checkpoint, commit: after, ...(await changed(before, after)) })
    } catch {
      // Its snapshots were cleared since: there is nothing to undo, and the newer turns still get their ends.
    }
  }
  return ends
}

function unendedTurns(
  branch: readonly SessionEntry[],
  until: string | undefined,
): (TurnRange & { checkpoint: string })[] {
  const ended = new Set(branch.map((entry) => turnEndOf(entry)?.checkpoint))
  const turns: (TurnRange & { checkpoint: string })[] = []
  let opened: { id: string; commit?: string; hasMessage: boolean } | undefined
  for (const entry of branch) {
    if (opened && entry.type === 'message' && entry.message?.role === 'user') opened.hasMessage = true
    if (entry.type !== 'custom' || entry.customType !== CHECKPOINT_ENTRY) continue
    const commit = checkpointOf(entry)?.commit
    if (opened?.hasMessage && opened.commit && commit && !ended.has(opened.id)) {
      turns.push({ checkpoint: opened.id, before: opened.commit, after: commit })
    }
    if (entry.id === until) return turns
    opened = { id: entry.id, commit, hasMessage: false }
  }
  return turns
}

function checkpointOf(entry: SessionEntry): StoredCheckpoint | undefined {
  if (entry.type !== 'custom' || entry.customType !== CHECKPOINT_ENTRY) return undefined
  return parseStoredCheckpoint(entry.data)
}

function turnEndOf(entry: SessionEntry): StoredTurnEnd | undefined {
  if (entry.type !== 'custom' || entry.customType !== TURN_END_ENTRY) return undefined
  return parseStoredTurnEnd(entry.data)
}

export interface ReferencesSince {
  /** Only what entries from this time on name is kept. */
  before: number
  /** Hears of each ended turn that began before it, and so loses its undo. */
  turns?: (taken: number, checkpointId: string) => void
}

/** The snapshots that a project's conversations name, on every branch. */
export async function referencedSnapshots(
  conversationFolder: string,
  since?: ReferencesSince,
): Promise<Set<string>> {
  const snapshots = new Set<string>()
  for (const path of await conversationFiles(conversationFolder)) {
    const checkpoints = new Map<string, number>()
    for await (const line of ownLines(path)) {
      const entry = parseOwnEntry(line)
      if (!entry) continue
      const time = typeof entry.timestamp === 'string' ? Date.parse(entry.timestamp) : Number.NaN
      // An entry without a time keeps what it names.
      if (!since || !(time < since.before)) collectSnapshots(entry.data, snapshots)
      if (since?.turns) reportTurn(entry, time, checkpoints, since)
    }
  }
  return snapshots
}

async function conversationFiles(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(ifMissing([]))
  return entries
    .filter((entry) => entry.isFile() && entry.name.endsWith('.jsonl'))
    .map(({ parentPath, name }) => join(parentPath, name))
}

/** The lines that can hold an entry of ours. A conversation with many images is too large for one string. */
async function* ownLines(path: string): AsyncGenerator<string> {
  let parts: string[] = []
  for await (const piece of createReadStream(path, { encoding: 'utf8', highWaterMark: 64 * 1024 })) {
    const [first, ...lines] = String(piece).split('\n')
    parts.push(first!)
    if (lines.length === 0) continue
    const last = lines.pop()!
    yield* [parts.join(''), ...lines].filter(isOwn)
    parts = [last]
  }
  yield* [parts.join('')].filter(isOwn)
}

function isOwn(line: string): boolean {
  return line.includes(`"${OWN_ENTRIES}`)
}

function parseOwnEntry(line: string): Record<string, unknown> | undefined {
  const entry = parseJson(line) // a line that was cut off is passed over, as by the agent framework
  if (!isRecord(entry) || entry.type !== 'custom') return undefined
  return typeof entry.customType === 'string' && entry.customType.startsWith(OWN_ENTRIES) ? entry : undefined
}

/** Any depth and any key, so that the entries of other versions keep their snapshots too. */
function collectSnapshots(data: unknown, snapshots: Set<string>) {
  if (isSnapshotId(data)) snapshots.add(data)
  else if (typeof data === 'object' && data !== null) {
    for (const value of Object.values(data)) collectSnapshots(value, snapshots)
  }
}

function reportTurn(
  { id, customType, data }: Record<string, unknown>,
  time: number,
  checkpoints: Map<string, number>,
  { before, turns }: ReferencesSince,
) {
  if (!isRecord(data)) return
  if (customType === CHECKPOINT_ENTRY && typeof id === 'string' && typeof data.commit === 'string') {
    checkpoints.set(id, time)
  }
  if (customType !== TURN_END_ENTRY || typeof data.checkpoint !== 'string') return
  const taken = checkpoints.get(data.checkpoint)
  if (taken === undefined || !(taken < before)) return
  checkpoints.delete(data.checkpoint) // a restore copies ends to the new branch, and a turn is lost once
  turns?.(taken, data.checkpoint)
}

/** A snapshot's commit in the checkpoint store. */
export function isSnapshotId(value: unknown): value is string {
  return typeof value === 'string' && /^[0-9a-f]{40}$/.test(value)
}

function isEntryId(value: unknown): value is string {
  return typeof value === 'string' && value !== ''
}

function isCount(value: unknown): value is number {
  return typeof value === 'number' && Number.isInteger(value) && value >= 0
}

function isReapplyMap(value: unknown): value is Record<string, string> {
  return isRecord(value) && Object.values(value).every(isSnapshotId)
}

function isTurnChange(value: unknown): value is TurnChange {
  if (!isRecord(value) || typeof value.path !== 'string') return false
  if (value.kind !== 'added' && value.kind !== 'modified' && value.kind !== 'removed') return false
  const { lines } = value
  return lines === undefined || (isRecord(lines) && isCount(lines.added) && isCount(lines.removed))
}
