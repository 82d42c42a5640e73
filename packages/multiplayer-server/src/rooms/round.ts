import type { RoundResult } from '../../../game-sdk/src/define-game.ts'
import type { RoundStart } from '../../../game-sdk/src/engine.ts'
import type { ClientMessage, ServerMessage } from '../../../game-sdk/src/protocol.ts'

/** What a round may do in its room. */
export interface Table {
  /** The connected players, the longest in the room first. */
  connected(): string[]
  /** The number of the round that is being played, or `undefined` between rounds. */
  playing(): number | undefined
  send(playerId: string, message: ServerMessage): void
  broadcast(message: ServerMessage): void
  finish(result: RoundResult): void
  /** Tells the players that `hostId` has changed. */
  announce(): void
}

export type RoundMessage = Extract<
  ClientMessage,
  { type: 'command' | 'input' | 'update' | 'resync' | 'state' | 'share' | 'finish' | 'signal' }
>

/** How a room's rounds are played: judged by the service, run by the pages, or without rules. One per room. */
export interface Round {
  readonly hostId?: string
  /** Begins a round, in place of any that runs. */
  start(start: RoundStart): void
  /** A player took a seat, or gave one up. */
  seat(playerId: string, change: 'join' | 'leave'): void
  /** Tells a player who has just connected where things stand. */
  connect(playerId: string): void
  disconnect(playerId: string): void
  /** Throws a `BrivaltoError` to refuse the message. */
  receive(playerId: string, message: RoundMessage): void
  close(): void
}

/** Calls back every `interval` without drifting. After a stall it goes on from now instead of catching up. */
export function startTicker(interval: number, tick: () => void): () => void {
  let due = performance.now() + interval
  let timer = setTimeout(function run() {
    const now = performance.now()
    due = due + interval > now ? due + interval : now + interval
    timer = setTimeout(run, due - now)
    tick()
  }, interval)
  return () => clearTimeout(timer)
}
