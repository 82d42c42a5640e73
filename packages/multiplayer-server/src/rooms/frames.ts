import type { Frame, RoundEvent } from '../../../game-sdk/src/engine.ts'
import { BrivaltoError } from '../../../game-sdk/src/errors.ts'
import { startTicker, type RoundMessage, type Table } from './round.ts'

interface FrameOptions {
  /** `undefined` for turn-based rules, where every event is a frame of its own. */
  tickMs: number | undefined
  /** While it is true no frame is cut, so the round's time stands still. */
  isPaused(): boolean
  onFrame(frame: Frame): void
}

const MAX_WAITING_EVENTS = 256
/** The longest delay that `setTimeout` takes. */
const MAX_DELAY = 2 ** 31 - 1

/** Puts what the players do in one order, and cuts it into the frames that rules are played by. */
export class Frames {
  #table: Table
  #options: FrameOptions
  #count = 0
  #startedAt = 0
  #events: RoundEvent[] = []
  #stopTicker: (() => void) | undefined
  #alarm: NodeJS.Timeout | undefined

  constructor(table: Table, options: FrameOptions) {
    this.#table = table
    this.#options = options
  }

  get count() {
    return this.#count
  }

  start() {
    this.stop()
    this.#count = 0
    this.#startedAt = performance.now()
    const { tickMs } = this.#options
    if (tickMs) this.#stopTicker = startTicker(tickMs, () => this.#options.isPaused() || this.#cut())
  }

  /** Commands that no frame has taken are refused, so that their senders don't wait for ever. */
  stop() {
    this.#stopTicker?.()
    clearTimeout(this.#alarm)
    this.refuse(this.#events.splice(0))
  }

  refuse(events: RoundEvent[]) {
    const error = { code: 'not_playing', message: 'The round is over.' } as const
    for (const event of events)
      if (event.type === 'command') this.#table.send(event.playerId, { type: 'reply', id: event.id, error })
  }

  receive(playerId: string, message: RoundMessage) {
    if (message.type === 'input') return this.setInput(playerId, message.input)
    if (message.type !== 'command') throw new BrivaltoError('not_allowed', 'That is only for owner rooms.')
    if (message.round !== this.#table.playing())
      throw new BrivaltoError('not_playing', 'No round is being played.')
    if (this.#options.isPaused() || this.#events.length >= MAX_WAITING_EVENTS)
      throw new BrivaltoError('rate_limited', 'The room is behind. Try again in a moment.')
    const { id, name, payload } = message
    this.add({ type: 'command', playerId, id, name, payload })
  }

  /** Only a player's last input before a tick counts. */
  setInput(playerId: string, input: unknown) {
    if (!this.#options.tickMs) return
    this.#events = this.#events.filter((event) => event.type !== 'input' || event.playerId !== playerId)
    this.add({ type: 'input', playerId, input })
  }

  add(event: RoundEvent) {
    if (this.#table.playing() === undefined) return
    this.#events.push(event)
    if (!this.#options.tickMs) this.#cut()
  }

  /** Turn-based rules: cuts an empty frame when their timer is due. */
  wakeAt(time: number | undefined) {
    clearTimeout(this.#alarm)
    if (time === undefined || this.#options.tickMs) return
    const delay = Math.min(MAX_DELAY, Math.max(0, time - this.#elapsed()) + 1)
    this.#alarm = setTimeout(() => (this.#elapsed() < time ? this.wakeAt(time) : this.#cut()), delay)
  }

  #cut() {
    const n = ++this.#count
    const { tickMs } = this.#options
    this.#options.onFrame({ n, now: tickMs ? n * tickMs : this.#elapsed(), events: this.#events.splice(0) })
  }

  #elapsed() {
    return Math.floor(performance.now() - this.#startedAt)
  }
}
