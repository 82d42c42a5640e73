/*
 * Relays what the pages report and keeps just enough to bring a newcomer up to date. Player states
 * are collected and go out together on each tick, while shared values are decided one by one in
 * the order of arrival and broadcast at once. The ticker runs from construction until close, also
 * between rounds.
 */
import { isDeepStrictEqual } from 'node:util'
import { BrivaltoError } from '../../../game-sdk/src/errors.ts'
import { LIMITS, type TimedState } from '../../../game-sdk/src/protocol.ts'
import { startTicker, type Round, type RoundMessage, type Table } from './round.ts'

/** No rules: each page runs its own player. The service passes states on and decides who came first. */
export class OwnerRound implements Round {
  #table: Table
  #states = new Map<string, TimedState>()
  /**
   * The states since the last tick. Only the newest one per player is sent.
   */
  #changed = new Map<string, TimedState>()
  #shared = new Map<string, unknown>()
  #stopTicker: () => void

  constructor(table: Table, tickMs: number) {
    this.#table = table
    this.#stopTicker = startTicker(tickMs, () => {
      if (this.#changed.size > 0)
        table.broadcast({ type: 'states', states: Object.fromEntries(this.#changed) })
      this.#changed.clear()
    })
  }

  start() {
    this.#shared.clear()
    this.#table.broadcast({ type: 'shared', values: {}, isComplete: true })
  }

  seat(playerId: string) {
    // Called for joining and leaving alike, so a seat never begins with an earlier player's state.
    this.#states.delete(playerId)
    this.#changed.delete(playerId)
  }

  connect(playerId: string) {
    this.#table.send(playerId, { type: 'shared', values: Object.fromEntries(this.#shared), isComplete: true })
    this.#table.send(playerId, { type: 'states', states: Object.fromEntries(this.#states) })
  }

  /**
   * The last state stays while the seat is held, and newcomers still receive it.
   */
  disconnect() {}

  receive(playerId: string, message: RoundMessage) {
    if (message.type === 'state') {
      const state = { at: message.at, state: message.state }
      this.#states.set(playerId, state)
      this.#changed.set(playerId, state)
    } else if (message.type === 'signal') {
      this.#table.send(message.to, { type: 'signal', from: playerId, data: message.data })
    } else if (message.type === 'share' || message.type === 'finish') {
      // What was meant for a round that has ended simply comes too late.
      const isDone = message.round === this.#table.playing() && this.#decide(message)
      this.#table.send(playerId, { type: 'reply', id: message.id, value: isDone })
    } else {
      throw new BrivaltoError('not_allowed', 'An owner room has no rules. Use setPlayerState and setShared.')
    }
  }

  close() {
    this.#stopTicker()
  }

  #decide(message: Extract<RoundMessage, { type: 'share' | 'finish' }>) {
    if (message.type === 'finish') {
      this.#table.finish(message.result)
      return true
    }
    // A missing value counts as null, and null removes the key.
    const { key, value = null, expect } = message
    // With expect, the value is set only if the current one matches. If two players claim an unset
    // key expecting null, the first gets true and the second false.
    if (expect && !isDeepStrictEqual(this.#shared.get(key) ?? null, expect.value ?? null)) return false
    // At the limit, existing keys can still be changed or removed; only a new key is refused.
    if (value !== null && !this.#shared.has(key) && this.#shared.size >= LIMITS.sharedValues)
      throw new BrivaltoError('storage_full', `A round has at most ${LIMITS.sharedValues} shared values.`)
    if (value === null) this.#shared.delete(key)
    else this.#shared.set(key, value)
    this.#table.broadcast({ type: 'shared', values: { [key]: value } })
    return true
  }
}
