/** Sends at most one value per interval: the first at once, and of those that follow only the last. */
export class LatestSender<Value> {
  #interval: number
  #send: (value: Value) => void
  #waiting: { value: Value } | undefined
  #timer: ReturnType<typeof setTimeout> | undefined

  constructor(interval: number, send: (value: Value) => void) {
    this.#interval = interval
    this.#send = send
  }

  set(value: Value): void {
    if (this.#timer !== undefined) return void (this.#waiting = { value })
    this.#timer = setTimeout(() => {
      const waiting = this.#waiting
      this.cancel()
      if (waiting) this.set(waiting.value)
    }, this.#interval)
    this.#send(value)
  }

  cancel(): void {
    clearTimeout(this.#timer)
    this.#timer = this.#waiting = undefined
  }
}
