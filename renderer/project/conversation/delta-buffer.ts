import type { RuntimeEvent } from '#shared/core/events.ts'

export const DELTA_FLUSH_MS = 50

/** Batches streamed text, so that a fast agent doesn't re-render the chat for every few letters. */
export class DeltaBuffer {
  #deliver: (event: RuntimeEvent) => void
  #events: RuntimeEvent[] = []
  #frame = 0
  #lastFlush = -Infinity

  constructor(deliver: (event: RuntimeEvent) => void) {
    this.#deliver = deliver
  }

  add(event: RuntimeEvent) {
    this.#events.push(event)
    if (!this.#frame) this.#request()
  }

  /** Hands everything over, in order. */
  flush() {
    const events = this.#events
    this.clear()
    if (events.length === 0) return
    this.#lastFlush = performance.now()
    for (const event of events) this.#deliver(event)
  }

  clear() {
    cancelAnimationFrame(this.#frame)
    this.#frame = 0
    this.#events = []
  }

  #request() {
    this.#frame = requestAnimationFrame((time) => {
      if (time - this.#lastFlush < DELTA_FLUSH_MS) this.#request()
      else this.flush()
    })
  }
}
