import { BrivaltoError } from '../../game-sdk/src/errors.ts'

/** A token bucket: `burst` uses at once, and `count` more in every `period`. */
export class RateLimit {
  #perMillisecond: number
  #burst: number
  #left: number
  #countedAt = performance.now()

  constructor(count: number, period: number, burst = count) {
    this.#perMillisecond = count / period
    this.#burst = this.#left = burst
  }

  /** Throws "rate_limited" with this message when nothing is left. */
  take(message: string) {
    const now = performance.now()
    this.#left = Math.min(this.#burst, this.#left + (now - this.#countedAt) * this.#perMillisecond)
    this.#countedAt = now
    if (this.#left < 1) throw new BrivaltoError('rate_limited', message)
    this.#left--
  }
}
