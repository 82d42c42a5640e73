import type { RoundResult, Rules } from './define-game.ts'
import {
  applyFrame,
  copyJson,
  startMatch,
  viewOf,
  type Copy,
  type Match,
  type Progress,
  type RoundEvent,
} from './engine.ts'
import { BrivaltoError } from './errors.ts'

export interface RegisteredTest {
  name: string
  run: () => unknown
}

export interface SimulationOptions {
  /** How many, named "p1", "p2" and so on, or their ids. By default the fewest that the rules allow. */
  players?: number | string[]
  /** The same seed gives the same random numbers. 1 by default. */
  seed?: number
}

export type SendResult = { ok: true } | { ok: false; reason: string }

/** Read by the runner behind `multiplayer_rules_test`. */
export const registeredTests: RegisteredTest[] = []

/** A test passes unless it throws. */
export function test(name: string, run: () => unknown): void {
  registeredTests.push({ name, run })
}

export function assert(condition: unknown, message = 'The assertion failed.'): asserts condition {
  if (!condition) throw new Error(message)
}

/** Compares as JSON does, whatever the order of keys. */
export function assertEqual(actual: unknown, expected: unknown, message?: string): void {
  const [got, wanted] = [sortedJson(actual), sortedJson(expected)]
  assert(got === wanted, `${message ? `${message}: ` : ''}expected ${wanted}, got ${got}`)
}

/** Starts a round of these rules in memory. Time passes only through `tick` and `advance`. */
export function simulateRoom<State, View>(
  rules: Rules<State, View>,
  options: SimulationOptions = {},
): SimulatedRoom<State, View> {
  return new SimulatedRoom(rules, options)
}

/** Stricter than a real room: rules that throw, are not deterministic or leave more than JSON in the state fail the test. */
export class SimulatedRoom<State, View> {
  #rules: Rules
  #match: Match
  #waiting: RoundEvent[] = []
  #clock = 0

  constructor(rules: Rules<State, View>, { players = rules.players.min, seed = 1 }: SimulationOptions) {
    const ids = Array.isArray(players)
      ? players
      : Array.from({ length: players }, (_, seat) => `p${seat + 1}`)
    assert(ids.length <= rules.players.max, `These rules hold at most ${rules.players.max} players.`)
    this.#rules = rules
    this.#match = playTwice(() => startMatch(this.#rules, { players: ids, seed }, strictCopy)).match
  }

  get players(): string[] {
    return [...this.#match.players]
  }

  /** The whole state. A test may change it to set up a position. */
  get state(): State {
    return this.#match.state as State
  }

  get status(): 'playing' | 'finished' {
    return this.#match.result ? 'finished' : 'playing'
  }

  get result(): RoundResult | undefined {
    return this.#match.result
  }

  /** Milliseconds since the round began. */
  get now(): number {
    return this.#clock
  }

  view(playerId: string): View {
    return viewOf(this.#rules, this.#match, playerId) as View
  }

  /** In realtime rules this, `join` and `leave` take one tick, as they do in a room. */
  send(playerId: string, command: string, payload?: unknown): SendResult {
    this.#checkSeated(playerId)
    const event = { type: 'command', playerId, id: 0, name: command, payload: copyJson(payload) } as const
    const { error } = this.#play(event).outcomes[0]!
    return error ? { ok: false, reason: error.message } : { ok: true }
  }

  /** Holds from the next tick on. */
  setInput(playerId: string, input: unknown): void {
    this.#checkSeated(playerId)
    this.#waiting.push({ type: 'input', playerId, input: copyJson(input) })
  }

  join(playerId: string): void {
    assert(this.#rules.mode === 'realtime', 'Only realtime rules can be joined in the middle of a round.')
    assert(!this.#match.players.includes(playerId), `${playerId} is already in the room.`)
    assert(this.#match.players.length < this.#rules.players.max, 'The room is full.')
    this.#play({ type: 'join', playerId })
  }

  leave(playerId: string): void {
    this.#checkSeated(playerId)
    this.#play({ type: 'leave', playerId })
  }

  /** Realtime rules: runs so many ticks, or until the round ends. */
  tick(count = 1): void {
    assert(this.#rules.mode === 'realtime', 'Turn-based rules have no ticks. Use advance(milliseconds).')
    for (let done = 0; done < count && !this.#match.result; done++) this.#play()
  }

  /** Moves the clock, and runs the ticks and timers that fall due. */
  advance(milliseconds: number): void {
    const until = this.#clock + milliseconds
    while (!this.#match.result) {
      const rules = this.#rules
      const due = rules.mode === 'realtime' ? this.#match.now + rules.tickMs : this.#match.timerAt
      if (due === undefined || due > until) break
      this.#clock = due
      this.#play()
    }
    this.#clock = until
  }

  #play(event?: RoundEvent) {
    const rules = this.#rules
    const n = this.#match.frame + 1
    if (rules.mode === 'realtime') this.#clock = n * rules.tickMs
    const frame = { n, now: this.#clock, events: [...this.#waiting.splice(0), ...(event ? [event] : [])] }
    const progress = playTwice(() => applyFrame(rules, this.#match, frame, strictCopy))
    this.#match = progress.match
    return progress
  }

  #checkSeated(playerId: string) {
    assert(this.#match.players.includes(playerId), `${playerId} is not in the room.`)
  }
}

/** A second run that differs shows that the rules keep something outside their state. */
function playTwice(play: () => Progress) {
  const [first, second] = withoutOutsideWorld(() => [play(), play()] as const)
  if (first.errors[0]) throw first.errors[0]
  if (JSON.stringify(first.match) !== JSON.stringify(second.match)) {
    const message = 'The same frame gave two different states. Keep all that changes inside the state.'
    throw new BrivaltoError('desync', message)
  }
  return first
}

function withoutOutsideWorld<Result>(run: () => Result) {
  const real = { random: Math.random, now: Date.now }
  const forbid = (name: string, instead: string) => () => {
    throw new Error(`${name} differs from page to page. Use ${instead}.`)
  }
  Math.random = forbid('Math.random()', 'ctx.random()')
  Date.now = forbid('Date.now()', 'ctx.now')
  try {
    return run()
  } finally {
    Math.random = real.random
    Date.now = real.now
  }
}

const strictCopy: Copy = (match) =>
  JSON.parse(
    JSON.stringify(match, function (this: Record<string, unknown>, key, value: unknown) {
      const held = this[key] // `value` has already been through `toJSON`
      const isInstance =
        typeof held === 'object' &&
        held !== null &&
        !Array.isArray(held) &&
        ![Object.prototype, null].includes(Object.getPrototypeOf(held))
      if (isInstance || typeof held === 'function' || (typeof held === 'number' && !Number.isFinite(held))) {
        const kind = typeof held === 'number' ? held : `a ${(held as object).constructor.name}`
        throw new Error(`"${key}" holds ${kind}, but the state must be plain JSON.`)
      }
      return value
    }),
  )

function sortedJson(value: unknown) {
  return JSON.stringify(value, (_, held: unknown) =>
    typeof held === 'object' && held !== null && !Array.isArray(held)
      ? Object.fromEntries(Object.entries(held).sort(([a], [b]) => (a < b ? -1 : 1)))
      : held,
  )
}
