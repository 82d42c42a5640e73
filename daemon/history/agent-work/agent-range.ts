import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { TurnRange } from '../checkpoint-extension.ts'
import type { FileChange, FileSide } from '../checkpoint-store/compare.ts'
import type { CheckpointStore } from '../checkpoint-store/index.ts'
import type { OtherFiles } from '../checkpoint-store/variant.ts'
import { writers } from './authors.ts'
import type { Author, Mark, Write } from './run.ts'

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
      const author = writerOf(change.path) ?? mark.author
      const history = histories.get(change.path)
      const next = continued(history, change, author)
      if (history?.state === 'both' && author === 'agent')
        next.after = (await store.replay(project, change, history.after)) ?? history.after
      histories.set(change.path, next)
    }
  }

  const before: OtherFiles = new Map()
  const after: OtherFiles = new Map()
  for (const [path, { state, start, end, ...left }] of histories) {
    if (state === 'both' && isSame(start, end)) continue // others have taken it back
    if (!isSame(left.before, start)) before.set(path, left.before)
    if (!isSame(left.after, end)) after.set(path, left.after)
  }
  const variant = (mark: Mark, files: OtherFiles) =>
    files.size > 0 ? store.variant(project, mark.commit, files) : mark.commit
  return { before: await variant(marks[0]!, before), after: await variant(marks.at(-1)!, after) }
}

/** What happened to one file from the `start` of a turn to its `end`: `before` and `after` are the agent's change alone. */
interface FileHistory {
  /** "both": others went on with what the agent had left. */
  state: 'others' | 'agent' | 'both'
  start: FileSide | undefined
  end: FileSide | undefined
  before: FileSide | undefined
  after: FileSide | undefined
}

function continued(history: FileHistory | undefined, { from, to }: FileChange, author: Author): FileHistory {
  const start = history ? history.start : from
  if (!history || history.state === 'others')
    return author === 'agent'
      ? { state: 'agent', start, end: to, before: from, after: to }
      : { state: 'others', start, end: to, before: to, after: to }
  if (history.state === 'both') return { ...history, end: to }
  return author === 'agent' ? { ...history, end: to, after: to } : { ...history, end: to, state: 'both' }
}

function isSame(one: FileSide | undefined, other: FileSide | undefined): boolean {
  return one?.oid === other?.oid && one?.mode === other?.mode
}
