import {
  attemptsAt,
  CHECKPOINT_ENTRY,
  parseStoredCheckpoint,
  type SessionEntry,
  type StoredCheckpointUndone,
  turnRange,
  undoOf,
  undoTime,
} from './checkpoint-extension.ts'
import type { ChangedTurn, UndoneFiles } from './checkpoint-routes/services.ts'
import { isMergeable } from './checkpoint-store/canvas-merge.ts'

type Branch = readonly SessionEntry[]
/** The branch of the conversation whose turn is undone or reapplied, then those of the project's other conversations. */
type Branches = readonly Branch[]
/** What each entry of a branch records of an undo. */
type Records = (StoredCheckpointUndone | undefined)[]
type Target = [path: string, source: string]

/** What has been undone of a turn. */
export function undoState(branch: Branch, checkpointId: string): StoredCheckpointUndone | undefined {
  const states = branch.map(undoOf).filter((state) => state?.checkpoint === checkpointId)
  const [first, last] = [states[0], states.at(-1)]
  // Entries of earlier releases have no targets: there the first undo knows the original content.
  return last && first && !last.reapply ? { ...last, previous: first.previous } : last
}

/** The same for all turns. */
function undoStates(records: Records): Map<string, StoredCheckpointUndone> {
  const states = records.filter((state) => state !== undefined)
  return new Map(states.map((state) => [state.checkpoint, state]))
}

/**
 * The turns that came after the state that an undo of this turn goes back to, or a reapply of this record. To a reapply,
 * those that have been reapplied since then are later, too.
 */
export function laterTurns(
  branches: Branches,
  checkpointId: string,
  reapplied?: StoredCheckpointUndone,
): ChangedTurn['later'] {
  const entries = inOrder(branches)
  const records = entries.map(undoOf)
  const targets = Object.entries(reapplied?.reapply ?? {})
  const attempts = attemptsAt(branches[0]!, checkpointId)
  const began = entries.findIndex(({ id }) => id === checkpointId)
  const since = reapplied
    ? Math.min(...targets.map((target) => undoneAt(records, checkpointId, target)))
    : entries.findIndex(({ id }) => id === attempts[0])
  const states = undoStates(records)
  const returned = returnedFiles(records, checkpointId, targets)
  return entries.flatMap((entry, at) => {
    if (entry.type !== 'custom' || entry.customType !== CHECKPOINT_ENTRY) return []
    const checkpoint = entry.id
    const isNewer = at > since && !attempts.includes(checkpoint)
    const files = returned.get(checkpoint) ?? []
    const branch = isNewer || files.length > 0 ? branches.find((each) => each.includes(entry)) : undefined
    const range = branch && turnRange(branch, checkpoint)
    const state = states.get(checkpoint)
    if (!range || (state && !state.reapply)) return []
    return {
      checkpoint,
      range,
      undonePaths: Object.keys(state?.reapply ?? {}),
      isNewer,
      returned: files,
      ...(isNewer && at < began && { edited: parseStoredCheckpoint(entries[began]!.data)!.commit }),
    }
  })
}

/**
 * A turn's undo record, for a reapply. Another turn may have taken its files. When that turn can't be found any more to
 * bring back its own work, the files count as changed since, so that the person is asked.
 */
export function withoutLostTurns(branches: Branches, undone: StoredCheckpointUndone): StoredCheckpointUndone {
  const { checkpoint, reapply = {}, left = {}, by = {} } = undone
  const records = inOrder(branches).map(undoOf)
  const states = undoStates(records)
  const returned = returnedFiles(records, checkpoint, Object.entries(reapply))
  const isFound = ([source, commit]: [string, string]) => {
    const turn = by[source]
    if (turn === undefined) return true
    const state = states.get(turn)
    if (Object.values(state?.reapply ?? {}).some((own) => state!.left?.[own] === commit)) return true
    // Of a board or a document, a turn brings back only its own part, without what others made of that.
    return (returned.get(turn) ?? []).some((path) => reapply[path] === source && !isMergeable(path))
  }
  return { ...undone, left: Object.fromEntries(Object.entries(left).filter(isFound)) }
}

/** All entries in the order in which they were written. Those that a branch shares with its conversation count once. */
export function inOrder(branches: Branches): SessionEntry[] {
  const known = new Set<string>()
  const timed = branches.flatMap((branch) => {
    const own = branch.filter(({ id }) => !known.has(id))
    for (const { id } of own) known.add(id)
    let time = ''
    return own.map((entry) => {
      // A clock that was set back doesn't change the order of a conversation.
      if (entry.timestamp && entry.timestamp > time) time = entry.timestamp
      const made = undoTime(entry)
      return { entry, time: made && made !== entry.timestamp ? made : time }
    })
  })
  return timed.sort((a, b) => Number(a.time > b.time) - Number(a.time < b.time)).map(({ entry }) => entry)
}

/** By turn, the files that were reapplied after the targets were undone. */
function returnedFiles(records: Records, checkpointId: string, targets: Target[]): Map<string, string[]> {
  const states = undoStates(records)
  const returned = new Map<string, string[]>()
  for (const [source, earlier] of statesBefore(records, checkpointId, targets)) {
    const files = targets.filter((target) => target[1] === source)
    for (const [checkpoint, { reapply }] of earlier.states) {
      const back = files.filter(([path]) => reapply?.[path] && !states.get(checkpoint)!.reapply?.[path])
      const paths = back.map(([path]) => path)
      if (paths.length > 0) returned.set(checkpoint, [...(returned.get(checkpoint) ?? []), ...paths])
    }
  }
  return returned
}

interface Earlier {
  /** The entry after them. */
  end: number
  states: Map<string, StoredCheckpointUndone>
}

/** By source, what had been undone of all turns before a turn's files were undone from it. */
function statesBefore(records: Records, checkpointId: string, targets: Target[]): Map<string, Earlier> {
  const earlier = new Map<string, Earlier>()
  for (const target of targets) {
    if (earlier.has(target[1])) continue
    const undone = undoneAt(records, checkpointId, target)
    // One undo may have recorded several turns.
    const isBefore = (record: Records[number], at: number) =>
      at < undone && record?.previous !== records[undone]!.previous
    const end = records.findLastIndex(isBefore) + 1
    earlier.set(target[1], { end, states: undoStates(records.slice(0, end)) })
  }
  return earlier
}

/**
 * The new states of other turns: what was overwritten of their work is undone there, too, and what the record that was
 * reapplied brought back with it no longer is.
 */
export function otherStates(
  branches: Branches,
  checkpointId: string,
  files: UndoneFiles,
  reapplied?: StoredCheckpointUndone,
): StoredCheckpointUndone[] {
  const { previous, taken = [] } = files
  const entries = inOrder(branches)
  const records = entries.map(undoOf)
  const states = undoStates(records)
  const changed = new Set<string>()

  const returned = Object.entries(reapplied?.reapply ?? {}).filter(([path]) => !files.reapply?.[path])
  const earlier = statesBefore(records, checkpointId, returned)
  for (const [checkpoint, state] of states) {
    const { reapply, kept, left } = state
    if (checkpoint === checkpointId || !reapply) continue
    const began = entries.findIndex(({ id }) => id === checkpoint)
    const isBack = ([path, source]: Target) => {
      const own = reapply[path]
      if (own === undefined || own === source) return own !== undefined
      if (!isMergeable(path)) {
        // The whole file has all that was in it then.
        const { end, states: then } = earlier.get(source)!
        return began < end && !then.get(checkpoint)?.reapply?.[path]
      }
      // Of a board or a document, only what the same undo took comes back with it.
      const isLater =
        undoneAt(records, checkpoint, [path, own]) > undoneAt(records, checkpointId, [path, source])
      return isLater && left?.[own] === reapplied?.left?.[source]
    }
    const back = new Set(returned.filter(isBack).map(([path]) => path))
    if (back.size === 0) continue
    const rest = Object.fromEntries(Object.entries(reapply).filter(([path]) => !back.has(path)))
    const isUndone = Object.keys(rest).length > 0
    states.set(checkpoint, { ...state, previous, kept: isUndone ? kept + back.size : 0, reapply: rest })
    changed.add(checkpoint)
  }

  for (const { checkpoint, reapply: sources, left: commit, kept } of taken) {
    const state = states.get(checkpoint)
    const reapply = { ...state?.reapply, ...sources }
    const left = { ...state?.left }
    const by = { ...state?.by }
    for (const source of Object.values(sources)) {
      left[source] = commit
      by[source] = checkpointId
    }
    states.set(checkpoint, { version: 1, checkpoint, previous, kept, reapply, left, by })
    changed.add(checkpoint)
  }
  return Array.from(changed, (checkpoint) => states.get(checkpoint)!)
}

/** The entry with which a file of a turn was undone from this snapshot. */
function undoneAt(records: Records, checkpointId: string, [path, source]: Target): number {
  return records.findIndex((state) => state?.checkpoint === checkpointId && state.reapply?.[path] === source)
}
