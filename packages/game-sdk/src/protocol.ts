// What pages and the game service say to each other. In a room every message is one JSON text.
import type { RoundResult } from './define-game.ts'
import type { CommandOutcome, Frame, Match, RoundStart } from './engine.ts'
import type { Failure } from './errors.ts'

export interface Player {
  id: string
  name: string
  /** From 0, and the player's for as long as they stay: good for colours and starting places. */
  seat: number
  /** `false` while the seat is held for a player who was cut off. */
  connected: boolean
}

export interface Room {
  /** The invitation code. */
  code: string
  status: 'waiting' | 'playing' | 'finished'
  /** Counts from 1; 0 before the first start. */
  round: number
  /** In seat order. */
  players: Player[]
  minPlayers: number
  maxPlayers: number
  dropIn: boolean
  isPublic: boolean
  /** Who may start and restart. Drop-in rooms have nobody. */
  ownerId?: string
  /** Whose browser runs custom rules, or reports their result in lockstep. */
  hostId?: string
  /** Only while the status is "finished". */
  result?: RoundResult
}

export interface AccountUser {
  id: string
  name: string
}

export interface LeaderboardEntry {
  /** From 1. Equal scores share a rank. */
  rank: number
  playerId: string
  name: string
  score: number
}

/** A save, or without `value` the record of its removal. The later `updatedAt` wins. */
export interface SaveRecord {
  value?: unknown
  updatedAt: number
}

export interface SeatRequest {
  action: 'create' | 'join' | 'match' | 'resume'
  code?: string
  name?: string
  isPublic?: boolean
  /** From custom rules, which the service never sees. Whoever opens a room sets them for it. */
  minPlayers?: number
  tickMs?: number
}

/** A player's state in an owner room. `at` only grows, so the newest wins whichever way it came. */
export interface TimedState {
  at: number
  state: unknown
}

export type Request =
  | { type: 'start' | 'restart' | 'ping' }
  | { type: 'command'; round: number; name: string; payload?: unknown }
  /** `expect` holds the expected value, or is absent for a write without a condition. */
  | { type: 'share'; round: number; key: string; value?: unknown; expect?: { value?: unknown } }
  | { type: 'finish'; round: number; result: RoundResult }

export interface HostUpdate {
  type: 'update'
  round: number
  match: Match
  outcomes: CommandOutcome[]
  /** By player, for rules with a `playerView`. */
  views?: Record<string, unknown>
}

export type Notice =
  | { type: 'emit'; name: string; data?: unknown; to?: string }
  | { type: 'input'; input?: unknown }
  | ({ type: 'state' } & TimedState)
  | { type: 'signal'; to: string; data: unknown }
  | { type: 'resync' }
  | HostUpdate

export type ClientMessage = (Request & { id: number }) | Notice

export type ServerMessage =
  | { type: 'room'; room: Room }
  | { type: 'reply'; id: number; value?: unknown; error?: Failure }
  | { type: 'error'; error: Failure }
  | { type: 'message'; from: string; name: string; data?: unknown }
  | { type: 'view'; view: unknown }
  /** Where the round stands, for a page that runs the rules: its last checkpoint and the frames since. */
  | { type: 'sync'; isHost: boolean; start: RoundStart; match?: Match; frames: Frame[] }
  | { type: 'frame'; frame: Frame }
  | { type: 'hash'; frame: number; hash: number }
  | { type: 'states'; states: Record<string, TimedState> }
  | { type: 'shared'; values: Record<string, unknown>; isComplete?: boolean }
  | { type: 'signal'; from: string; data: unknown }

/** The Colyseus message type that carries the texts. */
export const CHANNEL = 0
/** The close code of a connection whose player connected again from another page. */
export const CLOSE_REPLACED = 4100
/** In lockstep the host sends a checkpoint after every so many frames. */
export const CHECKPOINT_FRAMES = 20
/** The leaderboard that the service keeps for built-in rules. Games can't submit to it. */
export const WINS_BOARD = 'wins'
/** Save keys, leaderboards, commands, messages and shared values are all named like this. */
export const NAME_PATTERN = '^[A-Za-z0-9][A-Za-z0-9_.:,-]{0,63}$'

/** Sizes are characters of JSON. */
export const LIMITS = {
  message: 4096,
  signal: 16_384,
  update: 262_144,
  depth: 48,
  emitsPerSecond: 20,
  commandsPerSecond: 20,
  sharedValues: 1024,
  playerName: 32,
  save: 262_144,
  saves: 1_048_576,
  saveKeys: 64,
  scoresPerMinute: 30,
  topEntries: 100,
} as const

export function sizeLimitOf(type: ClientMessage['type']): number {
  return type === 'update' || type === 'signal' ? LIMITS[type] : LIMITS.message
}
