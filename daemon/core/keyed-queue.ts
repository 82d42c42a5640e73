/** Runs operations of one key one after the other, in call order; different keys run at once. */
export class KeyedQueue {
  #tails = new Map<string, Promise<unknown>>()
  #lengths = new Map<string, number>()

  run<T>(key: string, operation: () => Promise<T> | T): Promise<T> {
    this.#lengths.set(key, this.#length(key) + 1)
    const earlier = this.#tails.get(key) ?? Promise.resolve()
    const result = earlier.then(operation)
    const tail = result.then(ignore, ignore).then(() => {
      this.#lengths.set(key, this.#length(key) - 1)
      if (this.#tails.get(key) !== tail) return
      this.#tails.delete(key)
      this.#lengths.delete(key)
    })
    this.#tails.set(key, tail)
    return result
  }

  /** Whether anything of this key runs or waits. */
  isBusy(key: string): boolean {
    return this.#tails.has(key)
  }

  /** Whether an operation of this key waits for the one that runs. */
  isAwaited(key: string): boolean {
    return this.#length(key) > 1
  }

  #length(key: string) {
    return this.#lengths.get(key) ?? 0
  }

  /** Resolves once everything that is queued now, for the keys asked for, has ended. */
  async idle(includes: (key: string) => boolean = () => true): Promise<void> {
    await Promise.all([...this.#tails].filter(([key]) => includes(key)).map(([, tail]) => tail))
  }
}

function ignore() {}
