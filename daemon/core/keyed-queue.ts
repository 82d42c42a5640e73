/** Runs operations of one key one after the other, in call order; different keys run at once. */
export class KeyedQueue {
  #tails = new Map<string, Promise<unknown>>()

  run<T>(key: string, operation: () => Promise<T> | T): Promise<T> {
    const earlier = this.#tails.get(key) ?? Promise.resolve()
    const result = earlier.then(operation)
    const tail = result.then(ignore, ignore).then(() => {
      if (this.#tails.get(key) === tail) this.#tails.delete(key)
    })
    this.#tails.set(key, tail)
    return result
  }

  /** Whether anything of this key runs or waits. */
  isBusy(key: string): boolean {
    return this.#tails.has(key)
  }

  /** Resolves once everything that is queued now, for the keys asked for, has ended. */
  async idle(includes: (key: string) => boolean = () => true): Promise<void> {
    await Promise.all([...this.#tails].filter(([key]) => includes(key)).map(([, tail]) => tail))
  }
}

function ignore() {}
