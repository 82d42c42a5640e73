import type { SessionEntry } from '@earendil-works/pi-coding-agent'
import {
  CHECKPOINT_ENTRY,
  type StoredCheckpointUndone,
  turnRange,
  undoOf,
} from '../../history/checkpoint-extension.ts'
import type { ChangedTurn, UndoneFiles } from '../../history/checkpoint-routes/services.ts'
import { isMergeable } from '../../history/checkpoint-store/canvas-merge.ts'

type Branch = readonly SessionEntry[]

/** What has been undone of a turn. */
export function undoState(branch: Branch, checkpointId: string): StoredCheckpointUndone | undefined {
  const states = branch.map(undoOf).filter((state) => state?.checkpoint === checkpointId)
  const [first, last] = [states[0], states.at(-1)]
  // Entries of earlier releases have no targets: there the first undo knows the original content.
  return last && first && !last.reapply ? { ...last, previous: first.previous } : last
}

/** The same for all turns. */
function undoStates(branch: Branch): Map<string, StoredCheckpointUndone> {
  const states = branch.map(undoOf).filter((state) => state !== undefined)
  return new Map(states.map((state) => [state.checkpoint, state]))
}

/** The turns that came after the state that an undo of this turn goes back to, or a reapply of what was `undone`. */
export function laterTurns(
  branch: Branch,
  checkpointId: string,
  undone?: StoredCheckpointUndone,
): ChangedTurn['later'] {
  const targets = Object.entries(undone?.reapply ?? {})
  const since = undone
    ? Math.min(...targets.map((target) => undoneAt(branch, checkpointId, target)))
    : branch.findIndex(({ id }) => id === checkpointId)
  const states = undoStates(branch)
  const checkpoints = branch
    .slice(since + 1)
    .filter((entry) => entry.type === 'custom' && entry.customType === CHECKPOINT_ENTRY)
  return checkpoints.flatMap(({ id: checkpoint }) => {
    const range = turnRange(branch, checkpoint)
    const state = states.get(checkpoint)
    if (!range || (state && !state.reapply)) return []
    return { checkpoint, range, undone: Object.keys(state?.reapply ?? {}) }
  })
}

/**
 * The new states of other turns: what was overwritten of their work is undone there, too, and what a reapply of what was
 * `undone` brought back with it no longer is.
 */
export function otherStates(
  branch: Branch,
  checkpointId: string,
  files: UndoneFiles,
  undone?: StoredCheckpointUndone,
): StoredCheckpointUndone[] {
  const { previous, taken = [], overwritten = [] } = files
  const states = undoStates(branch)
  const changed = new Set<string>()

  const returned = Object.entries(undone?.reapply ?? {}).filter(([path]) => !files.reapply?.[path])
  for (const [checkpoint, state] of states) {
    const { reapply, kept, left } = state
    if (checkpoint === checkpointId || !reapply) continue
    const isBack = ([path, source]: [string, string]) => {
      const own = reapply[path]
      if (own === undefined || own === source) return own !== undefined
      const isLater =
        undoneAt(branch, checkpoint, [path, own]) > undoneAt(branch, checkpointId, [path, source])
      // Of a board or a document, only what the same undo took comes back with it. A whole file has all that was in it.
      const isTaken = isMergeable(path) ? left?.[own] === undone?.left?.[source] : overwritten.includes(path)
      return isLater && isTaken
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
    for (const source of Object.values(sources)) left[source] = commit
    states.set(checkpoint, { version: 1, checkpoint, previous, kept, reapply, left })
    changed.add(checkpoint)
  }
  return Array.from(changed, (checkpoint) => states.get(checkpoint)!)
}

/** The entry with which a file of a turn was undone from this snapshot. */
function undoneAt(
  branch: Branch,
  checkpointId: string,
  [path, source]: [path: string, source: string],
): number {
  return branch.findIndex((entry) => {
    const state = undoOf(entry)
    return state?.checkpoint === checkpointId && state.reapply?.[path] === source
  })
}
