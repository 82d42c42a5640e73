import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { Winner } from '../checkpoint-store/canvas-merge.ts'
import { isNeverConflict } from '../checkpoint-store/canvas-undo.ts'
import type { FileChange, FileSide } from '../checkpoint-store/compare.ts'
import type { CheckpointStore } from '../checkpoint-store/index.ts'
import type { OtherFiles } from '../checkpoint-store/variant.ts'
import type { ChangedTurn, TakenWork } from './services.ts'

interface Overwriting extends Pick<ChangedTurn, 'later'> {
  overwritten: string[]
  /** The snapshots before and after, and the one to reapply whole files from. */
  previous: string
  left: string
  source: string
}

/**
 * What was taken from later turns together with the files that the person agreed to overwrite, and from earlier ones with
 * files that were reapplied in place of what comes back. Of a board or a document, a turn loses only what was overwritten
 * of its own.
 */
export async function takenWork(
  store: CheckpointStore,
  project: ProjectRecord,
  { later, overwritten, previous, left, source }: Overwriting,
): Promise<TakenWork[]> {
  const losing = later
    .map((turn) => ({
      ...turn,
      lost: new Set(turn.isNewer ? [...turn.returned, ...overwritten] : turn.returned),
    }))
    .filter(({ lost }) => lost.size > 0)
  if (losing.length === 0) return []
  const changes = new Map((await store.changes(project, previous, left)).map((each) => [each.path, each]))
  const works = losing.map(async ({ checkpoint, range, undonePaths, lost, edited }) => {
    // A file that is again as it was when the message was edited still has this turn's work.
    const sinceEdit = edited && (await store.differing(project, edited, left))
    const own = await store.changes(project, range.before, range.after)
    const applied = own.filter(({ path }) => !undonePaths.includes(path) && !isNeverConflict(path))
    const whole: string[] = []
    const parts: OtherFiles = new Map()
    let kept = applied.length
    for (const each of applied) {
      const isLost = lost.has(each.path) && (!sinceEdit || sinceEdit.has(each.path))
      const change = isLost && changes.get(each.path)
      const loss = change && (await lossOf(store, project, each, change))
      if (!loss) continue
      if (loss.isWhole) kept--
      if (loss.redone) parts.set(each.path, loss.redone)
      else whole.push(each.path)
    }
    const redone = parts.size > 0 ? await store.variant(project, left, parts) : source
    const reapply = Object.fromEntries([
      ...whole.map((path) => [path, source]),
      ...Array.from(parts.keys(), (path) => [path, redone]),
    ])
    return { checkpoint, reapply, left, kept }
  })
  return (await Promise.all(works)).filter(({ reapply }) => Object.keys(reapply).length > 0)
}

interface Loss {
  isWhole: boolean
  /** A board or a document as it was left, with what was taken of the turn's change once more. */
  redone?: FileSide
}

/** How much of a turn's change of a file another change has taken from it. */
async function lossOf(
  store: CheckpointStore,
  project: ProjectRecord,
  { path, from: before, to: after }: FileChange,
  { from: found, to: left }: FileChange,
): Promise<Loss | undefined> {
  const undoneIn = async (file: FileSide, winner: Winner) =>
    (await store.merge(project, path, { base: after, ours: file, theirs: before }, winner))?.file
  // A later turn's change of the same text doesn't keep this one's, which was below it, from being lost.
  const undone = found && (await undoneIn(found, 'theirs'))
  if (!undone || !left) return { isWhole: true }
  const both = await store.merge(project, path, { base: found, ours: undone, theirs: left }, 'ours')
  if (!both) return { isWhole: true }
  if (!both.isConflict) return undefined
  const redone = await store.merge(project, path, { base: undone, ours: left, theirs: found }, 'theirs')
  return { isWhole: (await undoneIn(left, 'ours'))?.oid === left.oid, redone: redone?.file }
}
