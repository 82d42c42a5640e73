import { MediaLimitError } from './media-limits.ts'

const MAX_RUNNING = 2
const MAX_WAITING = 8

/** Bounds the memory and processor time of media work. Waiting can't be cancelled: an operation checks its signal first. */
export class MediaQueue {
  #running = 0
  #waiting: (() => void)[] = []

  async run<Result>(operation: () => Promise<Result>): Promise<Result> {
    if (this.#running < MAX_RUNNING) this.#running++
    else if (this.#waiting.length < MAX_WAITING) await new Promise<void>((start) => this.#waiting.push(start))
    else throw new MediaLimitError('Too many media operations are queued', 429)

    try {
      return await operation()
    } finally {
      // The slot passes straight on, so that a new call can't overtake those that wait.
      const startNext = this.#waiting.shift()
      if (startNext) startNext()
      else this.#running--
    }
  }
}
