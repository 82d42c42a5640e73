export type Unsubscribe = () => void

/** A game's callbacks for one event. One that throws is reported and stops neither the others nor the SDK. */
export class Listeners<Arguments extends unknown[]> {
  #callbacks = new Set<(...values: Arguments) => void>()

  get size(): number {
    return this.#callbacks.size
  }

  add(callback: (...values: Arguments) => void): Unsubscribe {
    this.#callbacks.add(callback)
    return () => void this.#callbacks.delete(callback)
  }

  call(...values: Arguments): void {
    for (const callback of Array.from(this.#callbacks)) {
      try {
        callback(...values)
      } catch (error) {
        console.error(error)
      }
    }
  }
}
