// Plays rules. The service, a host, every page in lockstep and `simulateRoom` all run this code, and the same frames
// give each of them the same match.
import type { RoundResult, Rules, RulesContext } from './define-game.ts'
import { BrivaltoError, type Failure } from './errors.ts'

/** A round in progress, as JSON: enough for another page to carry it on. */
export interface Match {
  /** The last frame applied. */
  frame: number
  now: number
  seed: number
  players: string[]
  inputs: Record<string, unknown>
  state: unknown
  timerAt?: number
  result?: RoundResult
}

export interface RoundStart {
  players: string[]
  seed: number
}

export type RoundEvent =
  | { type: 'join' | 'leave'; playerId: string }
  | { type: 'input'; playerId: string; input?: unknown }
  | { type: 'command'; playerId: string; id: number; name: string; payload?: unknown }

/** What happened since the frame before. Realtime rules step once after each frame. */
export interface Frame {
  n: number
  now: number
  events: RoundEvent[]
}

export interface CommandOutcome {
  playerId: string
  id: number
  error?: Failure
}

export interface Progress {
  match: Match
  outcomes: CommandOutcome[]
  /** What the rules threw by mistake. */
  errors: BrivaltoError[]
}

/** How a state passes through JSON. Tests put in a strict one. */
export type Copy = <T>(value: T) => T

export const copyJson: Copy = (value) => (value === undefined ? value : JSON.parse(JSON.stringify(value)))

export function startMatch(rules: Rules, { players, seed }: RoundStart, copy: Copy = copyJson): Progress {
  const empty: Match = { frame: 0, now: 0, seed, players, inputs: {}, state: null }
  const progress: Progress = { match: empty, outcomes: [], errors: [] }
  const error = attempt(progress, { where: 'setup', copy }, (match) => {
    match.state = rules.setup(contextOf(match)) ?? null
  })
  if (error) progress.match = { ...empty, result: { winners: [], reason: 'rules_error' } }
  return progress
}

/** Never throws and never changes `match`: a function of the rules that throws is undone. */
export function applyFrame(rules: Rules, match: Match, frame: Frame, copy: Copy = copyJson): Progress {
  const progress: Progress = { match: { ...match, frame: frame.n, now: frame.now }, outcomes: [], errors: [] }
  const run = (where: string, change: (match: Match) => void) => attempt(progress, { where, copy }, change)

  if ((progress.match.timerAt ?? Infinity) <= frame.now && !progress.match.result) {
    delete progress.match.timerAt
    run('onTimer', (next) => rules.onTimer?.(next.state, contextOf(next)))
  }
  for (const event of frame.events) applyEvent(rules, progress, event, run)
  if (rules.mode === 'realtime' && !progress.match.result) {
    const failed = run('step', (next) =>
      rules.step(next.state, next.inputs, { ...contextOf(next), tick: frame.n, dt: rules.tickMs / 1000 }),
    )
    // An input that makes `step` throw would otherwise stop every later tick too.
    if (failed) progress.match.inputs = {}
  }
  return progress
}

/** A copy of what a player may see. */
export function viewOf(rules: Rules, match: Match, playerId: string): unknown {
  const state = copyJson(match.state)
  if (!rules.playerView || state === null) return state
  try {
    return copyJson(rules.playerView(state, playerId))
  } catch (cause) {
    throw rulesError('playerView', cause)
  }
}

/** FNV-1a of a match, by which pages in lockstep notice that they have drifted apart. */
export function hashMatch({ state, seed }: Match): number {
  const text = JSON.stringify([state, seed])
  let hash = 0x811c9dc5
  for (let index = 0; index < text.length; index++)
    hash = Math.imul(hash ^ text.charCodeAt(index), 0x01000193)
  return hash >>> 0
}

export function toRoundResult({ winners = [], reason, data }: Partial<RoundResult> = {}): RoundResult {
  if (!Array.isArray(winners) || winners.some((winner) => typeof winner !== 'string'))
    throw new BrivaltoError('invalid_request', 'winners must be a list of player ids.')
  return { winners, ...(reason && { reason: `${reason}` }), ...(data !== undefined && { data }) }
}

type Run = (where: string, change: (match: Match) => void) => BrivaltoError | undefined

function applyEvent(rules: Rules, progress: Progress, event: RoundEvent, run: Run) {
  const { playerId } = event
  const { match } = progress
  if (event.type === 'command') {
    const error = match.result
      ? new BrivaltoError('not_playing', 'The round is over.')
      : run(`the command "${event.name}"`, (next) => runCommand(rules, next, event))
    const failure = error && { code: error.code, message: error.message }
    progress.outcomes.push({ playerId, id: event.id, ...(failure && { error: failure }) })
    return
  }
  if (match.result) return

  const { [playerId]: _, ...otherInputs } = match.inputs
  if (event.type === 'input') {
    match.inputs = otherInputs
    if (rules.mode !== 'realtime' || event.input === undefined || event.input === null) return
    run('parseInput', (next) => {
      const input = rules.parseInput ? rules.parseInput(copyJson(event.input)) : event.input
      if (input !== undefined) next.inputs[playerId] = input
    })
  } else if (event.type === 'join') {
    match.players = [...match.players, playerId]
    if (rules.mode === 'realtime')
      run('onJoin', (next) => rules.onJoin?.(next.state, playerId, contextOf(next)))
  } else {
    match.players = match.players.filter((id) => id !== playerId)
    match.inputs = otherInputs
    if (rules.onLeave) run('onLeave', (next) => rules.onLeave?.(next.state, playerId, contextOf(next)))
    else if (rules.mode === 'turn-based') match.result = { winners: match.players, reason: 'player_left' }
  }
}

function runCommand(rules: Rules, match: Match, event: Extract<RoundEvent, { type: 'command' }>) {
  const reject = (message: string): never => {
    throw new BrivaltoError('rejected', message)
  }
  const { commands = {} } = rules
  if (!Object.hasOwn(commands, event.name)) reject(`There is no command "${event.name}".`)
  commands[event.name]!(match.state, copyJson(event.payload), {
    ...contextOf(match),
    playerId: event.playerId,
    reject,
  })
}

/** Runs a change on a copy, and keeps the copy only when nothing was thrown. */
function attempt(
  progress: Progress,
  { where, copy }: { where: string; copy: Copy },
  change: (match: Match) => void,
) {
  try {
    const next = copyJson(progress.match)
    change(next)
    // Through JSON again, so that a page that got this match over the network holds exactly the same values.
    progress.match = copy(next)
    return undefined
  } catch (cause) {
    if (cause instanceof BrivaltoError && cause.code === 'rejected') return cause
    const error = rulesError(where, cause)
    progress.errors.push(error)
    return error
  }
}

function rulesError(where: string, cause: unknown) {
  const reason = cause instanceof Error ? cause.message : String(cause)
  return new BrivaltoError('rules_error', `The rules failed in ${where}: ${reason}`, { cause })
}

function contextOf(match: Match): RulesContext {
  // Mulberry32: integer arithmetic only, so every browser draws the same numbers.
  const random = () => {
    match.seed = (match.seed + 0x6d2b79f5) | 0
    let mixed = Math.imul(match.seed ^ (match.seed >>> 15), 1 | match.seed)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4294967296
  }
  const randomInt = (min: number, max: number) => min + Math.floor(random() * (max - min + 1))
  return {
    players: [...match.players],
    now: match.now,
    random,
    randomInt,
    shuffle<T>(items: readonly T[]) {
      const shuffled = [...items]
      for (let index = shuffled.length - 1; index > 0; index--) {
        const other = randomInt(0, index)
        ;[shuffled[index], shuffled[other]] = [shuffled[other]!, shuffled[index]!]
      }
      return shuffled
    },
    setTimer(milliseconds) {
      if (milliseconds === null) delete match.timerAt
      else if (Number.isFinite(milliseconds)) match.timerAt = match.now + Math.max(1, milliseconds)
      else throw new Error('setTimer takes milliseconds or null.')
    },
    finish(result) {
      match.result ??= toRoundResult(result)
    },
  }
}
