/** Runs steps one after the other, in call order. A failed step doesn't stop the next. */
export class SerialQueue {
  #tail: Promise<unknown> = Promise.resolve()

  run<Result>(step: () => Promise<Result> | Result): Promise<Result> {
    const result = this.#tail.then(step)
    this.#tail = result.catch(() => {})
    return result
  }

  /** Resolves once everything that is queued now has settled. */
  async idle(): Promise<void> {
    await this.#tail
  }
}
