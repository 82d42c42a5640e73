import { MAX_TICK_MS, MIN_TICK_MS, MULTIPLAYER_MAX_CLIENTS, isRecord, type RoomMode } from './manifest.ts'

export interface PlayerRange {
  min: number
  max: number
}

export interface RoundResult {
  /** Player ids. Empty for a draw or a shared loss. */
  winners: string[]
  reason?: string
  /** Anything else for the result screen, as JSON. */
  data?: unknown
}

/** All that rules may know besides their state. Rules never use `Math.random`, `Date` or timers. */
export interface RulesContext {
  /** The ids of the players in the round, in seat order; later arrivals follow. */
  readonly players: readonly string[]
  /** Milliseconds since the round began. */
  readonly now: number
  /** From 0 up to but not including 1. */
  random(): number
  /** A whole number from `min` to `max`, both included. */
  randomInt(min: number, max: number): number
  /** A shuffled copy. */
  shuffle<T>(items: readonly T[]): T[]
  /** Calls `onTimer` after so many milliseconds, in place of any earlier timer. `null` cancels it. */
  setTimer(milliseconds: number | null): void
  /** Ends the round once the current function returns. */
  finish(result?: Partial<RoundResult>): void
}

export interface CommandContext extends RulesContext {
  /** Who sent the command. The service vouches for it. */
  readonly playerId: string
  /** Refuses the command and undoes its changes. The sender gets the code "rejected" with this message. */
  reject(message: string): never
}

export interface StepContext extends RulesContext {
  /** Counts from 1. */
  readonly tick: number
  /** The length of a tick in seconds. */
  readonly dt: number
}

/** Declared as a method, so that a command may narrow `payload`. It still comes from a player: check it. */
export type Command<State> = { run(state: State, payload: unknown, ctx: CommandContext): void }['run']

export interface GameDefinition<State, View> {
  players: PlayerRange
  /** The state at the start of a round: plain JSON, which the other functions change in place. */
  setup(ctx: RulesContext): State
  commands?: Record<string, Command<State>>
  onTimer?(state: State, ctx: RulesContext): void
  /** A player gave up their seat. Without it a turn-based round ends, won by those who stayed. */
  onLeave?(state: State, playerId: string, ctx: RulesContext): void
  /** What one player may see. Without it everyone sees the whole state. */
  playerView?(state: State, playerId: string): View
}

export interface RealtimeGameDefinition<State, Input, View> extends GameDefinition<State, View> {
  /** From 20 to 1000; 50 by default. */
  tickMs?: number
  /** Turns what a player sent into an input; `undefined` counts as no input. */
  parseInput?(raw: unknown): Input | undefined
  /** A player dropped into the running round. Not called for those in `ctx.players` during `setup`. */
  onJoin?(state: State, playerId: string, ctx: RulesContext): void
  /** One tick. `inputs` holds each player's latest input, and nothing for a player who has none. */
  step(state: State, inputs: Readonly<Record<string, Input | undefined>>, ctx: StepContext): void
}

export type Rules<State = unknown, View = State, Input = unknown> =
  | (GameDefinition<State, View> & { mode: 'turn-based' })
  | (RealtimeGameDefinition<State, Input, View> & { mode: 'realtime'; tickMs: number })

/** What a room must know of its rules. */
export interface RoomAdapter {
  mode: RoomMode
  players: PlayerRange
  tickMs?: number
}

const DEFAULT_TICK_MS = 50

/** Turn-based rules: the state changes only when a player sends a command or the timer fires. */
export function defineGame<State, View = State>(definition: GameDefinition<State, View>): Rules<State, View> {
  const usage =
    'defineGame({ players: { min, max }, setup(ctx) { return state }, commands: { name(state, payload, ctx) {} } })'
  checkDefinition(definition, usage)
  if (!definition.commands) throw new Error(`The rules need commands: ${usage}.`)
  return { ...definition, ...createRoomAdapter('turn-based', definition.players), mode: 'turn-based' }
}

/** Realtime rules: `step` runs once a tick with every player's latest input. */
export function defineRealtimeGame<State, Input = unknown, View = State>(
  definition: RealtimeGameDefinition<State, Input, View>,
): Rules<State, View, Input> {
  const usage =
    'defineRealtimeGame({ players: { min, max }, tickMs, setup(ctx) { return state }, step(state, inputs, ctx) {} })'
  checkDefinition(definition, usage)
  if (typeof definition.step !== 'function') throw new Error(`The rules need a step function: ${usage}.`)
  const tickMs = checkTickMs(tickMsOf(definition))
  return { ...definition, ...createRoomAdapter('realtime', definition.players), mode: 'realtime', tickMs }
}

export function createRoomAdapter(mode: RoomMode, { min, max }: PlayerRange): RoomAdapter {
  if (![min, max].every(Number.isInteger) || min < 1 || min > max || max > MULTIPLAYER_MAX_CLIENTS)
    throw new Error(`players must be { min, max }: whole numbers from 1 to ${MULTIPLAYER_MAX_CLIENTS}.`)
  return { mode, players: { min, max } }
}

export function checkTickMs(tickMs: number): number {
  if (!Number.isInteger(tickMs) || tickMs < MIN_TICK_MS || tickMs > MAX_TICK_MS)
    throw new Error(`tickMs must be a whole number of milliseconds from ${MIN_TICK_MS} to ${MAX_TICK_MS}.`)
  return tickMs
}

export function tickMsOf(adapter: { tickMs?: number }): number {
  return adapter.tickMs ?? DEFAULT_TICK_MS
}

function checkDefinition(definition: unknown, usage: string) {
  if (!isRecord(definition) || !isRecord(definition.players) || typeof definition.setup !== 'function')
    throw new Error(`The rules need players and a setup function: ${usage}.`)
  for (const [name, command] of Object.entries(definition.commands ?? {})) {
    if (typeof command !== 'function') throw new Error(`The command "${name}" must be a function: ${usage}.`)
  }
}
