import { relative, sep } from 'node:path'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { watchFolder } from '../../core/files/folder-watch.ts'
import { withWriteWatcher, type WriteWatcher } from '../../core/files/watched-writes.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { settlesWithin } from '../../core/settles-within.ts'
import type { ReplacedTurn, TurnRange } from '../checkpoint-extension.ts'
import { readFileClock } from '../checkpoint-store/file-clock.ts'
import type { CheckpointStore } from '../checkpoint-store/index.ts'
import { agentRange } from './agent-range.ts'
import { changedDuring, whoseTime, writers } from './authors.ts'
import { type Author, beginRun, type Mark, note, type Period, resumeRun, type Run } from './run.ts'

/**
 * How long before the report of a call its writes may have begun. An outside agent doesn't wait until the service has
 * heard of the call.
 */
const REPORT_DELAY = 500
/** Of a mark that takes longer, because a tool wrote huge files, the agent waits no more than this. */
const LONGEST_WAIT = 2_000
const UNRECORDED = ['.git', 'node_modules', '.DS_Store']
/** In the addresses that agents use: for the application's tools, through a plugin's page, and to start another turn. */
const AGENT_SECTIONS = ['agent-runtime-bridge', 'plugin-files', 'conversations']

/** A call of an outside agent. */
export interface ReportedCall {
  id: string
  tool: string
  /** It changes no files, though its tool isn't one of ours. */
  onlyReads?: boolean
  /** The earliest time at which it may have begun, where that is known. */
  began?: number
  /** Its agent reports it only now that it has run, for however long. */
  hasRun?: boolean
}

/** Who changed files in these periods. */
interface Work {
  author: Author
  worked: Period[]
}

/**
 * Tells the agent's changes to a project from those that the person and other programs make during its turn. Snapshots
 * before and after each call that may write say when a file changed; of what the service writes itself, it knows for whom.
 */
export class AgentWork {
  #store: CheckpointStore
  #mayWrite: (tool: string) => boolean
  #runs = new Map<string, Run>()
  #latest = 0

  /** `mayWrite`: whether a tool writes files other than through the service. */
  constructor(store: CheckpointStore, mayWrite: (tool: string) => boolean) {
    this.#store = store
    this.#mayWrite = mayWrite
  }

  /** Attributes what the routes write to the person. Those registered before this call are not covered. */
  install(server: HttpServer) {
    const watcher = this.#watcher('other')
    server.addHook('onRoute', (route) => {
      const { handler, url } = route
      if (AGENT_SECTIONS.some((section) => url.split('/').includes(section))) return
      route.handler = function (request, reply) {
        return withWriteWatcher(watcher, () => handler.call(this, request, reply))
      }
    })
  }

  /** Runs something of the service for the agent. A result that comes only in a later turn stays when that is undone. */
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
      // Without a mark, nobody knows what the agent's calls have written.
      return !(await this.#mark(run)) || run.agentChanges > before
    }
  }

  /** Takes a snapshot with which a turn begins or ends. `take` is told whether a run begins with it. */
  async turnSnapshot(project: ProjectRecord, take: (beginsRun: boolean) => Promise<string>): Promise<string> {
    const runUnderWay = () => {
      const run = this.#runs.get(project.id)
      return run?.isOver ? undefined : run
    }
    const clock = await readFileClock(project.workspacePath)
    // Not one of the queued marks: it may wait for a request whose write waits for those.
    const commit = await take(!runUnderWay())
    const run = runUnderWay() ?? beginRun(project, this.#runs.get(project.id))
    this.#runs.set(project.id, run)
    run.clock = clock
    const at = this.#now()
    for (const call of run.calls.keys()) note(run, { ended: call, at })
    for (const period of run.unreported) period.to = Math.min(period.to, at)
    run.turnBegan = at
    await this.#add(run, commit, at)
    return commit
  }

  /** Goes on with the run that a crash cut off, so that its last snapshot can be taken. */
  resume(project: ProjectRecord) {
    this.#runs.set(project.id, resumeRun(project))
  }

  /** From here on nothing is noted until the next turn begins. */
  runOver(projectId: string) {
    const run = this.#runs.get(projectId)
    if (!run) return
    run.isOver = true
    run.unwatch?.().catch(() => {}) // the folder may be gone
  }

  /**
   * Call when an outside agent begins a turn. It doesn't wait for the mark before a call, and may change or remove at once
   * what the person has just saved. So that is marked as it comes, and a watch tells when files went.
   */
  async watch(projectId: string): Promise<void> {
    const run = this.#runs.get(projectId)
    if (!run || run.unwatch) return
    const watch = watchFolder(run.project.workspacePath, UNRECORDED, {
      changed: () => void this.#markWhenIdle(run),
      gone: (paths) => {
        const at = this.#now()
        for (const path of paths) run.gone.set(path.replaceAll(sep, '/'), at)
      },
      lost: () => run.gone.clear(),
    }).catch(() => undefined) // the time of the folder has to do
    run.unwatch = async () => (await watch)?.()
    await watch
  }

  /** A tool is about to run, and waits for this for a moment. */
  async callStarts(projectId: string, callId: string, tool: string): Promise<void> {
    const run = this.#runs.get(projectId)
    if (run && this.#mayWrite(tool)) await this.#callBegins(run, callId)
  }

  async #callBegins(run: Run, call: string) {
    await this.#markWhenIdle(run)
    note(run, { call, since: this.#now() })
  }

  /** Some outside agents wait for this before they run a tool. They report the call afterwards. */
  async beforeReport(projectId: string, tool: string): Promise<void> {
    const run = this.#runs.get(projectId)
    if (run && this.#mayWrite(tool)) await this.#markWhenIdle(run)
  }

  /** An outside agent has begun a call, perhaps some time ago. */
  async callReported(projectId: string, { id, tool, onlyReads, began, hasRun }: ReportedCall): Promise<void> {
    const run = this.#runs.get(projectId)
    if (!run) return
    const isFirst = run.calls.size === 0
    if (!onlyReads && this.#mayWrite(tool)) {
      note(run, { call: id, since: hasRun ? 0 : (began ?? this.#now() - REPORT_DELAY) })
      if (began !== undefined) {
        // The watch has marked what the call changed before its report, as if others had.
        const work: Work = { author: 'agent', worked: [{ from: began, to: Infinity }] }
        run.last = run.last.then(() => this.#reviseMarks(run, marksOfTurn(run), work)).catch(() => {})
      }
    }
    // What an outside agent reads, it may change so soon that the next mark comes too late.
    if (isFirst) await this.#mark(run)
  }

  /**
   * A turn is stopped, and a tool may run since then that its agent never reports. Some editors save as the person turns
   * to "Stop", so an undo asks about what has changed.
   */
  toolMayRun(projectId: string, since: number) {
    this.#runs.get(projectId)?.unreported.push({ from: since, to: Infinity })
  }

  async callEnds(projectId: string, callId: string): Promise<void> {
    const run = this.#runs.get(projectId)
    if (!run?.calls.has(callId)) return
    note(run, { ended: callId, at: this.#now() })
    await this.#markWhenIdle(run)
  }

  /** A call waits for the person's answer, and writes nothing meanwhile. Its agent may report it only later. */
  async whileAsked<T>(projectId: string, callId: string, answer: () => Promise<T>): Promise<T> {
    const run = this.#runs.get(projectId)
    if (!run) return await answer()
    const isReported = run.calls.has(callId)
    await this.callEnds(projectId, callId)
    try {
      return await answer()
    } finally {
      if (isReported) await this.#callBegins(run, callId)
      else await this.#markWhenIdle(run)
    }
  }

  /** The same turn as if only the agent had worked; `undefined` when nothing is known of that time. */
  async rangeOf(project: ProjectRecord, turn: TurnRange): Promise<TurnRange | undefined> {
    const run = this.#runs.get(project.id)
    await run?.last
    if (turn.before === turn.after) return turn
    if (!run) return undefined
    // The last time that the files were in these states: what came before explains nothing of the difference.
    const end = run.marks.findLastIndex(({ commit }) => commit === turn.after)
    const start = run.marks.slice(0, Math.max(end, 0)).findLastIndex(({ commit }) => commit === turn.before)
    if (start === -1) return undefined
    const marks = run.marks.slice(start, end + 1)
    await this.#reviseMarks(run, marks, { author: 'either', worked: run.unreported })
    const { writes } = run
    run.marks.splice(0, end)
    run.writes = writes.filter(({ at }) => at >= run.marks[0]!.began)
    return await agentRange(this.#store, project, { marks, writes })
  }

  /** A turn together with the one that it replaced, as if only the agent had worked in them and nobody in between. */
  async joined(project: ProjectRecord, replaced: ReplacedTurn, turn: TurnRange): Promise<TurnRange> {
    const { before, after, undone } = replaced
    const changes = await this.#store.changes(project, before, after)
    const back = changes
      .filter(({ path }) => undone.includes(path))
      .map(({ path, from }) => [path, from] as const)
    const left = back.length > 0 ? await this.#store.variant(project, after, new Map(back)) : after
    const marks = [
      { commit: before, author: 'other' },
      { commit: left, author: 'agent' },
      { commit: turn.before, author: 'other' },
      { commit: turn.after, author: 'agent' },
    ] as const
    const joined = await agentRange(this.#store, project, {
      marks: marks.map((mark, at) => ({ ...mark, began: at, ended: at })),
      writes: [],
    })
    const asked = [replaced, turn, joined].flatMap((range) => range.asked ?? [])
    return { ...joined, ...(asked.length > 0 && { asked: [...new Set(asked)] }) }
  }

  async #markWhenIdle(run: Run) {
    if (run.calls.size === 0) await settlesWithin(this.#mark(run), LONGEST_WAIT)
  }

  /** Marks are taken one after the other. One that fails leaves its time to the next, and resolves to `false`. */
  #mark(run: Run): Promise<boolean> {
    const mark = run.last.then(async () => {
      const began = this.#now()
      try {
        await this.#add(run, await this.#store.snapshot(run.project), began)
        return true
      } catch {
        return false
      }
    })
    run.last = mark
    return mark
  }

  async #add(run: Run, commit: string, began: number) {
    const previous = run.marks.at(-1)
    const ended = this.#now()
    const worked = [...run.worked, ...Array.from(run.calls.values(), (from) => ({ from, to: ended }))]
    const author = whoseTime(worked, previous?.ended ?? began, ended)
    const mark: Mark = { commit, author: author === 'both' ? 'other' : author, began, ended }
    note(run, { mark })
    if (author === 'both' && previous)
      await this.#noteChanges(run, [previous, mark], { author: 'agent', worked })
  }

  /** Notes who made those changes in a turn that its marks give to others. */
  async #reviseMarks(run: Run, marks: Mark[], work: Work) {
    for (const [index, mark] of marks.entries()) {
      const isLater = work.worked.some(({ from }) => from <= mark.ended)
      if (index > 0 && isLater && mark.author === 'other')
        await this.#noteChanges(run, [marks[index - 1]!, mark], work)
    }
  }

  /** Notes what was changed between two marks in some periods, by the files' own times. */
  async #noteChanges(run: Run, [previous, mark]: [Mark, Mark], { author, worked }: Work) {
    if (previous.commit === mark.commit) return
    const { gone, clock, project } = run
    const changes = await this.#store.changes(project, previous.commit, mark.commit)
    const writerOf = writers(run.writes, previous.began, mark.ended)
    const at = (previous.ended + mark.began) / 2 // surely between the two
    for (const path of await changedDuring(worked, {
      workspace: project.workspacePath,
      changes,
      since: previous.began,
      gone,
      clock,
    }))
      if (!writerOf(path)) note(run, { write: { path, author, at } })
  }

  #watcher(orderedBy: Author): WriteWatcher {
    const ordered = this.#now()
    const authorIn = ({ turnBegan }: Run) => (ordered < turnBegan ? 'other' : orderedBy)
    return {
      before: async (path) => {
        for (const [run, place] of this.#placesOf(path)) {
          const author = authorIn(run)
          // Without a mark between them, nobody could tell what each of two authors did to one file.
          const since = run.marks.at(-1)?.began ?? 0
          const isShared = run.writes.some(
            (write) => write.at >= since && write.author !== author && write.path === place,
          )
          if (isShared) await this.#mark(run)
          note(run, { write: { path: place, author, at: this.#now() } })
        }
      },
      after: (path) => {
        for (const [run, place] of this.#placesOf(path))
          note(run, { write: { path: place, author: authorIn(run), at: this.#now() } })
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

  /** By the service's clock, which files don't always get their times from; never the same twice. */
  #now(): number {
    return (this.#latest = Math.max(Date.now(), this.#latest + 0.001))
  }
}

function marksOfTurn({ marks, turnBegan }: Run): Mark[] {
  return marks.slice(marks.findLastIndex(({ began }) => began <= turnBegan))
}
