import { errorMessage } from '#shared/core/error-message.ts'

const SAVE_TIMEOUT = 30_000
const TOO_LONG = 'Saving took too long. The workspace is still open; try closing again once saving finishes.'

/** Asks the page to save before its window closes. A close and a quit that come together share one save. */
export class RendererCloseRequest {
  #send: (id: number) => void
  #cancel: (id: number, error: string) => void
  #lastId = 0
  #pending: { id: number; timer: NodeJS.Timeout; outcome: PromiseWithResolvers<void> } | undefined

  constructor(send: (id: number) => void, cancel: (id: number, error: string) => void) {
    this.#send = send
    this.#cancel = cancel
  }

  /** Resolves when the page has saved, and rejects with its error. */
  request(): Promise<void> {
    if (this.#pending) return this.#pending.outcome.promise
    const id = ++this.#lastId
    const outcome = Promise.withResolvers<void>()
    this.#pending = { id, outcome, timer: setTimeout(() => this.complete(id, TOO_LONG), SAVE_TIMEOUT) }
    try {
      this.#send(id)
    } catch (error) {
      this.complete(id, errorMessage(error))
    }
    return outcome.promise
  }

  /** A late or stale reply changes nothing. */
  complete(id: number, error?: string) {
    if (this.#pending?.id !== id) return
    const { timer, outcome } = this.#pending
    clearTimeout(timer)
    this.#pending = undefined
    if (!error) return outcome.resolve()
    this.#cancel(id, error)
    outcome.reject(new Error(error))
  }

  /** The page is gone, so there is nothing left to save or to wait for. */
  abandon() {
    if (this.#pending) this.complete(this.#pending.id)
  }
}
