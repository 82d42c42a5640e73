import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { isNeverConflict } from '../checkpoint-store/canvas-undo.ts'
import type { FileChange, FileSide } from '../checkpoint-store/compare.ts'
import type { CheckpointStore } from '../checkpoint-store/index.ts'
import type { ChangedTurn, TakenWork } from './services.ts'

interface Overwriting extends Pick<ChangedTurn, 'later'> {
  overwritten: string[]
  /** The snapshots before and after. */
  found: string
  left: string
}

/**
 * What was taken from later turns together with the files that the person agreed to overwrite. Of a board or a document, a
 * turn loses only what was overwritten of its own.
 */
export async function takenWork(
  store: CheckpointStore,
  project: ProjectRecord,
  { later, overwritten, found, left }: Overwriting,
): Promise<TakenWork[]> {
  if (overwritten.length === 0 || later.length === 0) return []
  const change = new Map((await store.changes(project, found, left)).map((each) => [each.path, each]))
  const works = later.map(async ({ checkpoint, range, undone }) => {
    const own = await store.changes(project, range.before, range.after)
    const applied = own.filter(({ path }) => !undone.includes(path) && !isNeverConflict(path))
    const whole = new Set<string>()
    const parts = new Set<string>()
    for (const each of applied) {
      const overwriting = overwritten.includes(each.path) && change.get(each.path)
      const loss = overwriting && (await lossOf(store, project, each, overwriting))
      if (loss) (loss === 'whole' ? whole : parts).add(each.path)
    }
    return { checkpoint, paths: [...whole, ...parts], kept: applied.length - whole.size }
  })
  return (await Promise.all(works)).filter(({ paths }) => paths.length > 0)
}

/** How much of a turn's change of a file another change has taken from it. */
async function lossOf(
  store: CheckpointStore,
  project: ProjectRecord,
  { path, from: before, to: after }: FileChange,
  { from: found, to: left }: FileChange,
): Promise<'whole' | 'part' | undefined> {
  const undoneIn = async (file: FileSide) =>
    (await store.merge(project, path, { base: after, ours: file, theirs: before }, 'ours'))?.file
  const undone = found && (await undoneIn(found))
  if (!undone || !left) return 'whole'
  const both = await store.merge(project, path, { base: found, ours: undone, theirs: left }, 'ours')
  if (!both) return 'whole'
  if (!both.isConflict) return undefined
  return (await undoneIn(left))?.oid === left.oid ? 'whole' : 'part'
}
