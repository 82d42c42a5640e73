import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { parents } from '../../core/files/slash-path.ts'
import type { TurnRange } from '../checkpoint-extension.ts'
import { isNeverConflict } from '../checkpoint-store/canvas-undo.ts'
import type { FileChange, FileSide } from '../checkpoint-store/compare.ts'
import type { CheckpointStore } from '../checkpoint-store/index.ts'
import type { OtherFiles } from '../checkpoint-store/variant.ts'
import { writers } from './authors.ts'
import type { Mark, Write } from './run.ts'

/**
 * The turn between the first and the last mark as if only the agent had worked: snapshots that hold what others changed
 * on both sides. A file that others changed after the agent is there as the agent left it, so that an undo finds it
 * changed since.
 */
export async function agentRange(
  store: CheckpointStore,
  project: ProjectRecord,
  { marks, writes }: { marks: Mark[]; writes: Write[] },
): Promise<TurnRange> {
  const histories = new Map<string, FileHistory>()
  for (const [index, mark] of marks.entries()) {
    const previous = marks[index - 1]
    if (!previous || previous.commit === mark.commit) continue
    const writerOf = writers(writes, previous.began, mark.ended)
    for (const change of await store.changes(project, previous.commit, mark.commit)) {
      const { path, from } = change
      const history = histories.get(path) ?? begun(from)
      const author = writerOf(path) ?? mark.author
      const next =
        author === 'other'
          ? changedByOthers(history, change)
          : await changedByAgent(store, project, history, change)
      histories.set(path, author === 'either' ? { ...next, isAsked: true } : next)
    }
  }
  leaveOutInTheWay(histories)

  const [before, after]: OtherFiles[] = [new Map(), new Map()]
  const asked: string[] = []
  for (const [path, { start, end, isOthers, isAsked, ...own }] of histories) {
    if (isOthers && isSame(start, end)) continue // they have taken it back
    if (!isSame(own.before, start)) before!.set(path, own.before)
    if (!isSame(own.after, end)) after!.set(path, own.after)
    if (isAsked && !isNeverConflict(path) && !isSame(own.before, own.after)) asked.push(path)
  }
  const variant = (mark: Mark, files: OtherFiles) =>
    files.size > 0 ? store.variant(project, mark.commit, files) : mark.commit
  return {
    before: await variant(marks[0]!, before!),
    after: await variant(marks.at(-1)!, after!),
    ...(asked.length > 0 && { asked }),
  }
}

/** What happened to one file from the `start` of a turn to its `end`. */
interface FileHistory {
  start: FileSide | undefined
  end: FileSide | undefined
  /** The start with what others have changed. */
  before: FileSide | undefined
  /** The same with the agent's work. It lacks what others have made of that work since. */
  after: FileSide | undefined
  /** Whether others were the last to change it. */
  isOthers: boolean
  /** Whether `before` holds work of the agent that can't be told from that of others. */
  isAsked: boolean
}

function begun(file: FileSide | undefined): FileHistory {
  return { start: file, end: file, before: file, after: file, isOthers: true, isAsked: false }
}

function changedByOthers(history: FileHistory, { to }: FileChange): FileHistory {
  const next = { ...history, end: to, isOthers: true }
  return isSame(history.before, history.after) ? { ...next, before: to, after: to } : next
}

async function changedByAgent(
  store: CheckpointStore,
  project: ProjectRecord,
  history: FileHistory,
  { path, from, to }: FileChange,
): Promise<FileHistory> {
  const { before, after } = history
  const next = { ...history, end: to, after: to, isOthers: false }
  if (isSame(after, from) || isSame(before, from)) return next

  // Others have changed what the agent had left. An undo goes back to their file, without the agent's earlier work, and
  // asks where both changed the same.
  const versions = from && { base: after, ours: from, theirs: before }
  const others = versions && (await store.merge(project, path, versions, 'both'))
  if (!others) return { ...next, before: from ?? before, isAsked: true }
  return { ...next, before: others.file, isAsked: history.isAsked || others.isConflict }
}

/**
 * No snapshot can hold both a file of others and the folder that was in its place, or the other way round. What came
 * later is left out of `before`, so that an undo finds it in the way and asks.
 */
function leaveOutInTheWay(histories: Map<string, FileHistory>) {
  for (const [path, { before }] of histories) {
    for (const folder of before ? parents(path) : []) {
      const file = histories.get(folder)
      if (!file?.before) continue
      const later = file.start ? path : folder
      const history = histories.get(later)!
      const after = isSame(history.before, history.after) ? undefined : history.after
      histories.set(later, { ...history, before: undefined, after, isAsked: true })
    }
  }
}

function isSame(one: FileSide | undefined, other: FileSide | undefined): boolean {
  return one?.oid === other?.oid && one?.mode === other?.mode
}
