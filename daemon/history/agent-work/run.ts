import { appendFileSync, existsSync, readFileSync, realpathSync, rmSync, statSync } from 'node:fs'
import { utimes } from 'node:fs/promises'
import { join } from 'node:path'
import { parseJson } from '#shared/core/parse-json.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { type FileClock, SAME_CLOCK } from '../checkpoint-store/file-clock.ts'
import { checkpointDirectory } from '../checkpoint-store/index.ts'

/** "other" is the person, and every program that the agent doesn't run. What "either" may have changed, an undo asks about. */
export type Author = 'agent' | 'other' | 'either'

/** A snapshot taken during a run. What changed since the one before it has one author, but for what the writes tell. */
export interface Mark {
  commit: string
  author: Author
  began: number
  ended: number
}

/** A path that changed between two marks, and whose author is known. */
export interface Write {
  path: string
  author: Author
  at: number
}

export interface Period {
  from: number
  to: number
}

/** What happens in a run. A call is one of the agent's that may write files. */
type Step =
  | { mark: Mark }
  | { write: Write }
  | { call: string; since: number }
  | { ended: string; at: number }

/** Logs of an earlier release have no times for calls. What a later mark covers needs none. */
type LoggedStep =
  | Exclude<Step, { since: number } | { at: number }>
  | { call: string; since?: number }
  | { ended: string; at?: number }

/** What the steps add up to. */
export interface Run {
  project: ProjectRecord
  /** Holds the steps, in case the service dies. */
  log: string
  /** The workspace as it is named, and where that leads. */
  folders: string[]
  /** As it was when the turn began. */
  clock: FileClock
  marks: Mark[]
  writes: Write[]
  /** The calls under way, with when each began. */
  calls: Map<string, number>
  /** When the calls that have ended ran, as far as no mark covers it. */
  worked: Period[]
  /** When the turn under way began; of no use after a crash, since no order outlives the service. */
  turnBegan: number
  /** How often the agent has changed files, also in earlier runs. */
  agentChanges: number
  /** When tools may have run that their agent never reports. */
  unreported: Period[]
  /** When files went, as far as a watch has told. */
  gone: Map<string, number>
  /** The end of that watch. */
  unwatch: (() => Promise<void>) | undefined
  /** The last mark that was asked for. */
  last: Promise<unknown>
  pulse: NodeJS.Timeout | undefined
  isOver: boolean
}

/** How often the log says that the service is alive, while a call is under way. */
const PULSE = 1_000
/** How long a call may have gone on after the last step in a log of an earlier release, which has no pulse. */
const LONGEST_UNNOTED = 60_000

/** Begins after another run, whose turn may not be closed yet. */
export function beginRun(project: ProjectRecord, earlier: Run | undefined): Run {
  const { marks = [], writes = [], agentChanges = 0 } = earlier ?? {}
  const run = { ...emptyRun(project), marks, writes, agentChanges }
  rmSync(run.log, { force: true })
  return run
}

/** Takes up the run that a crash cut off, with all its calls. */
export function resumeRun(project: ProjectRecord): Run {
  const run = emptyRun(project)
  if (!existsSync(run.log)) return run
  const lines = readFileSync(run.log, 'utf8').split('\n')
  const steps = lines
    .map((line) => parseJson(line) as LoggedStep | undefined)
    .filter((step) => step !== undefined) // the crash may have cut off the last
  const hasPulse = !steps.some((step) => 'call' in step && step.since === undefined)
  const at = Math.min(statSync(run.log).mtimeMs + (hasPulse ? PULSE : LONGEST_UNNOTED), Date.now())
  const lastMark = steps.findLastIndex((step) => 'mark' in step)
  for (const [index, step] of steps.entries()) {
    if ('call' in step) add(run, { since: 0, ...step })
    else if ('ended' in step) add(run, { at: index < lastMark ? 0 : at, ...step })
    else add(run, step)
  }
  for (const call of run.calls.keys()) note(run, { ended: call, at })
  return run
}

function emptyRun(project: ProjectRecord): Run {
  const { workspacePath } = project
  return {
    project,
    log: join(checkpointDirectory(project), 'brivalto-turn.jsonl'),
    folders: [workspacePath, realpathSync(workspacePath)],
    clock: SAME_CLOCK,
    marks: [],
    writes: [],
    calls: new Map(),
    worked: [],
    turnBegan: 0,
    agentChanges: 0,
    unreported: [],
    gone: new Map(),
    unwatch: undefined,
    last: Promise.resolve(),
    pulse: undefined,
    isOver: false,
  }
}

/** Synchronous, since the agent may bring the service down at once. Without the log, only a crash loses something. */
export function note(run: Run, step: Step) {
  add(run, step)
  try {
    appendFileSync(run.log, `${JSON.stringify(step)}\n`)
  } catch {}
  run.pulse ??= setInterval(() => beat(run), PULSE).unref()
}

function beat(run: Run) {
  const time = new Date()
  if (run.calls.size > 0 && !run.isOver) return void utimes(run.log, time, time).catch(() => {})
  clearInterval(run.pulse)
  run.pulse = undefined
}

function add(run: Run, step: Step) {
  if ('write' in step) {
    run.writes.push(step.write)
    if (step.write.author === 'agent') run.agentChanges++
  } else if ('mark' in step) {
    const { mark } = step
    if (mark.author === 'agent' && mark.commit !== run.marks.at(-1)?.commit) run.agentChanges++
    run.marks.push(mark)
    run.worked = run.worked.filter(({ to }) => to > mark.began)
  } else if ('call' in step) run.calls.set(step.call, step.since)
  else {
    run.worked.push({ from: run.calls.get(step.ended)!, to: step.at })
    run.calls.delete(step.ended)
  }
}
