import { appendFileSync, existsSync, readFileSync, realpathSync, rmSync, statSync } from 'node:fs'
import { lstat } from 'node:fs/promises'
import { dirname, join, relative, sep } from 'node:path'
import { parseJson } from '#shared/core/parse-json.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { parents } from '../core/files/slash-path.ts'
import { withWriteWatcher, type WriteWatcher } from '../core/files/watched-writes.ts'
import type { HttpServer } from '../core/http/http-server.ts'
import { settlesWithin } from '../core/settles-within.ts'
import type { TurnRange } from './checkpoint-extension.ts'
import type { FileChange, FileSide } from './checkpoint-store/compare.ts'
import { checkpointDirectory, type CheckpointStore } from './checkpoint-store/index.ts'
import type { OtherFiles } from './checkpoint-store/variant.ts'

/** "other" is the person, and every program that the agent doesn't run. */
type Author = 'agent' | 'other'

/** A snapshot taken during a run. What changed since the one before it has one author, but for what the writes tell. */
interface Mark {
  commit: string
  author: Author
  began: number
  ended: number
}

/** The service wrote a path itself, so that its author is certain. */
interface Write {
  path: string
  author: Author
  at: number
}

interface Run {
  project: ProjectRecord
  /** Holds the same as this record, line by line, in case the service dies. */
  log: string
  /** The workspace as it is named, and where that leads. */
  folders: string[]
  marks: Mark[]
  writes: Write[]
  /** The agent's calls under way that may write files. */
  calls: Set<string>
  /** How often the agent has changed files, also in earlier runs. */
  agentChanges: number
  /** A mark failed while the agent worked, so the next one covers that time too. */
  missed: boolean
  /** Of a run that a crash cut off: what changed later isn't the agent's. */
  overBy?: number
  last: Promise<void>
  isOver: boolean
}

/**
 * How long before the report of a call its writes may have begun. An outside agent doesn't wait until the service has
 * heard of the call.
 */
const REPORT_DELAY = 500
/** How long a call may have gone on after the last that a run noted before a crash. */
const UNNOTED_WORK = 60_000
/** Of a mark that takes longer, because a tool wrote huge files, the agent waits no more than this. */
const LONGEST_WAIT = 2_000
/** Requests that an agent's own tools send: through a plugin's page, or to start another turn. */
const AGENT_SECTIONS = new Set(['conversations', 'plugin-files'])

/**
 * Tells the agent's changes to a project from those that the person and other programs make during its turn. Snapshots
 * before and after each call that may write say when a file changed; of what the service writes itself, it knows for whom.
 */
export class AgentWork {
  #store: CheckpointStore
  #mayWrite: (tool: string) => boolean
  #runs = new Map<string, Run>()

  /** `mayWrite`: whether a tool writes files other than through the service. */
  constructor(store: CheckpointStore, mayWrite: (tool: string) => boolean) {
    this.#store = store
    this.#mayWrite = mayWrite
  }

  /** Attributes what the routes of a project write to the person. Routes registered before this call are not covered. */
  install(server: HttpServer) {
    const watcher = this.#watcher('other')
    server.addHook('onRoute', (route) => {
      const [, projects, id, section] = route.url.split('/')
      if (projects !== 'projects' || id !== ':projectId' || AGENT_SECTIONS.has(section ?? '')) return
      const { handler } = route
      route.handler = function (request, reply) {
        return withWriteWatcher(watcher, () => handler.call(this, request, reply))
      }
    })
  }

  /** Runs something of the service for the agent. */
  asAgent = <T>(operation: () => T): T => withWriteWatcher(this.#watcher('agent'), operation)

  /** Runs something of the service that goes on for the person. */
  asPerson = <T>(operation: () => T): T => withWriteWatcher(this.#watcher('other'), operation)

  /**
   * For an operation that begins between two turns: the returned function tells whether the agent has changed the
   * project's files since.
   */
  watchChanges(projectId: string): () => Promise<boolean> {
    const earlier = this.#runs.get(projectId)
    const before = earlier?.agentChanges ?? 0
    return async () => {
      const run = this.#runs.get(projectId)
      if (!run || (run === earlier && run.isOver)) return false
      // A call under way may have written, or may only read.
      await (run.calls.size > 0 ? this.#mark(run, 'agent') : run.last)
      return run.missed || run.agentChanges > before
    }
  }

  /** Takes a snapshot with which a turn begins or ends. `take` is told whether a run begins with it. */
  async turnSnapshot(project: ProjectRecord, take: (beginsRun: boolean) => Promise<string>): Promise<string> {
    const runUnderWay = () => {
      const run = this.#runs.get(project.id)
      return run?.isOver ? undefined : run
    }
    // Not one of the queued marks: it may wait for a request whose write waits for those.
    const commit = await take(!runUnderWay())
    const run = runUnderWay() ?? this.#begin(project)
    const at = now()
    addMark(run, { commit, author: authorNow(run), began: at, ended: at })
    for (const call of run.calls) note(run, { ended: call })
    run.calls.clear()
    const { overBy } = run
    run.overBy = undefined
    if (overBy !== undefined) await this.#attribute(run, 'other', overBy)
    return commit
  }

  #begin(project: ProjectRecord): Run {
    // The last turn may not be closed yet.
    const { marks = [], writes = [], agentChanges = 0 } = this.#runs.get(project.id) ?? {}
    const run = { ...newRun(project), marks, writes, agentChanges }
    this.#runs.set(project.id, run)
    rmSync(run.log, { force: true })
    return run
  }

  /** Goes on with the run that a crash cut off, so that its last snapshot can be taken. */
  resume(project: ProjectRecord) {
    const run = newRun(project)
    const isNoted = existsSync(run.log)
    const text = isNoted ? readFileSync(run.log, 'utf8') : ''
    if (isNoted) run.overBy = statSync(run.log).mtimeMs + UNNOTED_WORK
    for (const line of text.split('\n').map(parseJson) as (LogLine | undefined)[]) {
      if (!line) continue // the crash cut it off
      if ('mark' in line) run.marks.push(line.mark)
      else if ('write' in line) run.writes.push(line.write)
      else if ('call' in line) run.calls.add(line.call)
      else run.calls.delete(line.ended)
    }
    this.#runs.set(project.id, run)
  }

  /** From here on nothing is noted until the next turn begins. */
  runOver(projectId: string) {
    const run = this.#runs.get(projectId)
    if (run) run.isOver = true
  }

  /**
   * A tool is about to run, and waits for this for a moment. An outside agent doesn't wait: its call `isReported`, and may
   * have begun some time ago.
   */
  async callStarts(projectId: string, callId: string, tool: string, isReported = false): Promise<void> {
    const run = this.#runs.get(projectId)
    const mayWrite = this.#mayWrite(tool)
    // What an outside agent reads, it may change so soon that the next mark comes too late.
    if (!run || !(mayWrite || isReported)) return
    const isFirst = run.calls.size === 0
    if (mayWrite) {
      run.calls.add(callId)
      note(run, { call: callId })
    }
    // Some agents report a call only once it has run, for however long: its end then takes all until now for the agent.
    if (isReported) await Promise.resolve()
    const begunBy = isReported ? Date.now() - REPORT_DELAY : undefined
    if (isFirst) await settlesWithin(this.#mark(run, 'other', begunBy), LONGEST_WAIT)
  }

  async callEnds(projectId: string, callId: string): Promise<void> {
    const run = this.#runs.get(projectId)
    if (!run?.calls.delete(callId)) return
    note(run, { ended: callId })
    if (run.calls.size > 0) return
    await settlesWithin(this.#mark(run, 'agent'), LONGEST_WAIT)
  }

  /** A call waits for the person's answer, and writes nothing meanwhile. Its agent may report it only later. */
  async whileAsked<T>(projectId: string, callId: string, answer: () => Promise<T>): Promise<T> {
    const run = this.#runs.get(projectId)
    if (!run) return await answer()
    const isReported = run.calls.has(callId)
    await this.callEnds(projectId, callId)
    await settlesWithin(run.last, LONGEST_WAIT) // what was marked for a start that was reported just now
    try {
      return await answer()
    } finally {
      if (run.calls.size === 0) await settlesWithin(this.#mark(run, 'other'), LONGEST_WAIT)
      if (isReported) {
        run.calls.add(callId)
        note(run, { call: callId })
      }
    }
  }

  /**
   * The same turn as if only the agent had worked: snapshots that hold what others changed on both sides. A file that
   * others changed after the agent is there as the agent left it, so that an undo finds it changed since.
   */
  async rangeOf(project: ProjectRecord, turn: TurnRange): Promise<TurnRange> {
    const run = this.#runs.get(project.id)
    if (turn.before === turn.after) return turn
    // The last time that the files were in these states: what came before explains nothing of the difference.
    const end = run?.marks.findLastIndex(({ commit }) => commit === turn.after) ?? -1
    const start =
      run?.marks.slice(0, Math.max(end, 0)).findLastIndex(({ commit }) => commit === turn.before) ?? -1
    if (!run || start === -1) return turn
    const marks = run.marks.slice(start, end + 1)
    run.marks.splice(0, end)
    const writes = run.writes
    run.writes = writes.filter(({ at }) => at >= run.marks[0]!.began)

    const histories = new Map<string, FileHistory>()
    for (const [index, mark] of marks.entries()) {
      const previous = marks[index - 1]
      if (!previous || previous.commit === mark.commit) continue
      const authorOf = authors(mark, writes, previous.began)
      for (const change of await this.#store.changes(project, previous.commit, mark.commit))
        histories.set(change.path, continued(histories.get(change.path), change, authorOf(change.path)))
    }

    const before: OtherFiles = new Map()
    const after: OtherFiles = new Map()
    for (const [path, { state, start, end, ...left }] of histories) {
      if (state === 'both' && isSame(start, end)) continue // others have taken it back
      if (!isSame(left.before, start)) before.set(path, left.before)
      if (!isSame(left.after, end)) after.set(path, left.after)
    }
    return {
      before: before.size > 0 ? await this.#store.variant(project, turn.before, before) : turn.before,
      after: after.size > 0 ? await this.#store.variant(project, turn.after, after) : turn.after,
    }
  }

  /**
   * Marks are taken one after the other, and one that fails leaves its time to the next. What changed after `begunBy` may
   * be of a call that had begun by then.
   */
  #mark(run: Run, author: Author, begunBy?: number): Promise<void> {
    run.last = run.last.then(async () => {
      const began = now()
      try {
        const commit = await this.#store.snapshot(run.project)
        addMark(run, { commit, author, began, ended: now() })
        if (begunBy !== undefined) await this.#attribute(run, 'agent', begunBy)
      } catch {
        run.missed ||= author === 'agent'
      }
    })
    return run.last
  }

  /** What changed from a time on until the last mark is of this author, whoever the mark names. */
  async #attribute(run: Run, author: Author, since: number) {
    const [previous, mark] = run.marks.slice(-2)
    if (!previous || !mark || previous.commit === mark.commit) return
    const at = (previous.ended + mark.began) / 2 // surely between the two
    for (const { path } of await this.#store.changes(run.project, previous.commit, mark.commit))
      if (await hasChangedSince(join(run.project.workspacePath, path), since))
        addWrite(run, { path, author, at })
  }

  #watcher(author: Author): WriteWatcher {
    return {
      before: async (path) => {
        for (const [run, place] of this.#placesOf(path)) {
          // Without a mark between them, nobody could tell what each of two authors did to one file.
          const since = run.marks.at(-1)?.began ?? 0
          const isShared = run.writes.some(
            (write) => write.at >= since && write.author !== author && write.path === place,
          )
          if (isShared) await this.#mark(run, authorNow(run))
          addWrite(run, { path: place, author, at: now() })
        }
      },
      after: (path) => {
        for (const [run, place] of this.#placesOf(path)) addWrite(run, { path: place, author, at: now() })
      },
    }
  }

  *#placesOf(path: string): Generator<[Run, string]> {
    for (const run of this.#runs.values()) {
      if (run.isOver) continue
      const folder = run.folders.find((each) => path.startsWith(each + sep))
      if (folder) yield [run, relative(folder, path).replaceAll(sep, '/')]
    }
  }
}

/** One line of a run's log. */
type LogLine = { mark: Mark } | { write: Write } | { call: string } | { ended: string }

function newRun(project: ProjectRecord): Run {
  const { workspacePath } = project
  const folders = [workspacePath, realpathSync(workspacePath)]
  const log = join(checkpointDirectory(project), 'brivalto-turn.jsonl')
  const nothing = {
    marks: [],
    writes: [],
    agentChanges: 0,
    calls: new Set<string>(),
    missed: false,
    isOver: false,
  }
  return { project, log, folders, ...nothing, last: Promise.resolve() }
}

/** Synchronous, since the agent may bring the service down at once. Without it, only a crash loses something. */
function note({ log }: Run, line: LogLine) {
  try {
    appendFileSync(log, `${JSON.stringify(line)}\n`)
  } catch {}
}

/** For times that outlive the process. */
function now() {
  return performance.timeOrigin + performance.now()
}

function authorNow({ calls }: Run): Author {
  return calls.size > 0 ? 'agent' : 'other'
}

function addMark(run: Run, { author, ...mark }: Mark) {
  const known = { ...mark, author: run.missed ? 'agent' : author }
  if (known.author === 'agent' && known.commit !== run.marks.at(-1)?.commit) run.agentChanges++
  run.marks.push(known)
  note(run, { mark: known })
  run.missed = false
}

function addWrite(run: Run, write: Write) {
  if (write.author === 'agent') run.agentChanges++
  run.writes.push(write)
  note(run, { write })
}

/** Returns a function that tells who changed a path before a mark. A folder's author is that of all in it. */
function authors({ author, ended }: Mark, writes: Write[], since: number): (path: string) => Author {
  const known = new Map(
    writes.filter(({ at }) => at >= since && at <= ended).map((write) => [write.path, write.author]),
  )
  return (path) => {
    const place = known.has(path) ? path : parents(path).find((folder) => known.has(folder))
    return (place !== undefined && known.get(place)) || author
  }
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

/** Of a file that is gone, the folder tells. */
async function hasChangedSince(path: string, time: number): Promise<boolean> {
  const stats = await lstat(path).catch(() => lstat(dirname(path)).catch(() => undefined))
  return !stats || stats.ctimeMs >= time
}
