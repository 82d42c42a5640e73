/*
 * Plays a match on the service itself. Frames puts the players' actions in order, the engine
 * applies each frame to the match, and take stores the outcome, sends changed views, sets the next
 * timer and reports a result.
 */
import type { Rules } from '../../../game-sdk/src/define-game.ts'
import {
  applyFrame,
  startMatch,
  viewOf,
  type Match,
  type Progress,
  type RoundStart,
} from '../../../game-sdk/src/engine.ts'
import { Frames } from './frames.ts'
import type { Round, RoundMessage, Table } from './round.ts'

/** Built-in rules, which the service runs itself. */
export class JudgedRound implements Round {
  #table: Table
  #rules: Rules
  #frames: Frames
  #match: Match | undefined
  /** The state as last sent, so that a room where nothing moves stays silent. */
  #sent: string | undefined

  constructor(table: Table, rules: Rules) {
    this.#table = table
    this.#rules = rules
    this.#frames = new Frames(table, {
      tickMs: rules.mode === 'realtime' ? rules.tickMs : undefined,
      isPaused: () => table.connected().length === 0,
      onFrame: (frame) => this.#take(applyFrame(rules, this.#match!, frame)),
    })
  }

  start(start: RoundStart) {
    // Forgetting the last text makes sure that a new round is shown even if it begins exactly as
    // the old one ended.
    this.#sent = undefined
    this.#frames.start()
    this.#take(startMatch(this.#rules, start))
  }

  seat(playerId: string, change: 'join' | 'leave') {
    this.#frames.add({ type: change, playerId })
  }

  connect(playerId: string) {
    if (this.#match?.players.includes(playerId))
      this.#table.send(playerId, { type: 'view', view: viewOf(this.#rules, this.#match, playerId) })
  }

  disconnect(playerId: string) {
    // Replaces an input that is still waiting for the next tick; turn-based rules ignore it.
    this.#frames.setInput(playerId, undefined)
  }

  receive(playerId: string, message: RoundMessage) {
    this.#frames.receive(playerId, message)
  }

  close() {
    this.#frames.stop()
  }

  #take({ match, outcomes }: Progress) {
    this.#match = match
    const text = JSON.stringify([match.players, match.state])
    if (text !== this.#sent) for (const playerId of this.#table.connected()) this.connect(playerId)
    this.#sent = text
    this.#frames.wakeAt(match.timerAt)
    if (match.result) {
      // Stopping comes after wakeAt, so that the timer it may have set is cleared as well, and
      // waiting commands are refused.
      this.#frames.stop()
      this.#table.finish(match.result)
    }
    for (const { playerId, id, error } of outcomes) this.#table.send(playerId, { type: 'reply', id, error })
  }
}
