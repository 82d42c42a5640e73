import { untilAborted } from '../../core/until-aborted.ts'

interface Pending<Result> {
  stop: AbortController
  waiting: number
  result: Promise<Result>
}

/** Shares in-flight work among callers with the same key. It is cancelled when the last of them stops waiting. */
export class SharedWork<Result> {
  readonly #pending = new Map<string, Pending<Result>>()

  async run(
    key: string,
    signal: AbortSignal,
    work: (signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    signal.throwIfAborted()
    const pending = this.#pending.get(key) ?? this.#start(key, work)
    pending.waiting++
    try {
      return await untilAborted(pending.result, signal)
    } finally {
      pending.waiting--
      if (pending.waiting === 0) {
        this.#forget(key, pending)
        pending.stop.abort()
      }
    }
  }

  #start(key: string, work: (signal: AbortSignal) => Promise<Result>): Pending<Result> {
    const stop = new AbortController()
    const result = work(stop.signal).finally(() => this.#forget(key, pending))
    result.catch(() => {}) // whoever still waits hears of the failure
    const pending = { stop, waiting: 0, result }
    this.#pending.set(key, pending)
    return pending
  }

  #forget(key: string, pending: Pending<Result>) {
    if (this.#pending.get(key) === pending) this.#pending.delete(key)
  }
}
