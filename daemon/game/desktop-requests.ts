/*
 * Turns a message channel between two processes into calls that return promises. A request stores
 * its resolvers under a new id in `#pending` and sends a message; then an answer, a failed send,
 * an abort, a time-out, a disconnect or a close takes the entry out and settles it. As taking also
 * removes, the first ending wins and later ones find nothing. An instance listens from its
 * construction until `close`, after which it refuses requests.
 */
import { randomUUID } from 'node:crypto'
import { isRecord } from '#shared/core/record.ts'
import { abortError } from '#shared/game/playtest.ts'

export const REQUEST_TIMEOUT_MS = 30_000

/** The child channel to the shell. `process` fits. */
export interface ShellChannel {
  readonly connected: boolean
  send?(message: object, callback: (error: Error | null) => void): unknown
  on(event: 'message' | 'disconnect', listener: (message: unknown) => void): unknown
  off(event: 'message' | 'disconnect', listener: (message: unknown) => void): unknown
}

interface RequestFamily {
  /** What the names of its messages start with. */
  prefix: string
  /** How its failures name the tool and the shell's side. */
  tool: string
  service: string
  /** Whether closing tells the shell to give up what it is working on. */
  cancelsOnClose: boolean
}

/** Sends one family of requests to the shell, and matches the answers by id. */
export class DesktopRequests<Request, Result> {
  #family: RequestFamily
  #channel: ShellChannel
  #timeoutMs: number
  /**
   * Requests that haven't ended yet. Entries leave through `#take` alone, which is what keeps one
   * from being settled twice.
   */
  #pending = new Map<string, PromiseWithResolvers<Result>>()
  #isClosed = false

  constructor(family: RequestFamily, channel: ShellChannel, timeoutMs = REQUEST_TIMEOUT_MS) {
    this.#family = family
    this.#channel = channel
    this.#timeoutMs = timeoutMs
    channel.on('message', this.#receive)
    channel.on('disconnect', this.#disconnected)
  }

  /**
   * `process.send` exists only in a process that was started with an IPC channel, hence the check
   * for undefined.
   */
  get available(): boolean {
    return !this.#isClosed && this.#channel.connected && this.#channel.send !== undefined
  }

  async request(request: Request, signal?: AbortSignal): Promise<Result> {
    const { prefix, tool } = this.#family
    if (!this.available) throw new Error(`${tool} is not available in this environment`)
    // Checked up front, since a signal that has already aborted won't call the listener added
    // below.
    if (signal?.aborted) throw abortError(`${tool} request aborted`)

    const id = randomUUID()
    const answer = Promise.withResolvers<Result>()
    const abort = () => this.#cancel(id, abortError(`${tool} request aborted`))
    const timeOut = () => this.#cancel(id, new Error(`${tool} request timed out after ${this.#timeoutMs}ms`))
    const timer = setTimeout(timeOut, this.#timeoutMs)
    signal?.addEventListener('abort', abort)
    // Stored before sending, so that a send that fails at once finds the entry to reject.
    this.#pending.set(id, answer)
    this.#send({ channel: `${prefix}-request`, id, request }, (error) => this.#take(id)?.reject(error))
    try {
      // Without this await the finally block would run at once and clear the timer while the
      // answer is still due.
      return await answer.promise
    } finally {
      clearTimeout(timer)
      signal?.removeEventListener('abort', abort)
    }
  }

  close() {
    this.#isClosed = true
    this.#channel.off('message', this.#receive)
    this.#channel.off('disconnect', this.#disconnected)
    const error = new Error(`${this.#family.tool} driver closed`)
    // A Map allows deleting the current key during iteration, so taking entries here doesn't skip
    // others.
    for (const id of this.#pending.keys()) {
      if (this.#family.cancelsOnClose) this.#cancel(id, error)
      else this.#take(id)?.reject(error)
    }
  }

  /**
   * An arrow function in a field keeps `this` when the channel calls it, and gives `on` and `off`
   * the same function object.
   */
  #receive = (message: unknown) => {
    // Clients of several families can share one channel, so messages of the others are passed
    // over.
    if (!isRecord(message) || message.channel !== `${this.#family.prefix}-response`) return
    const { id, result, error } = message
    // A message with neither a result nor an error text is ignored and the request stays pending.
    // A `null` result does pass, and ends below as an empty response.
    if (typeof id !== 'string' || (result === undefined && typeof error !== 'string')) return
    const answer = this.#take(id)
    // An empty error text counts as none, so `{ result: {}, error: '' }` resolves.
    if (error && typeof error === 'string') answer?.reject(new Error(error))
    else if (result) answer?.resolve(result as Result)
    else answer?.reject(new Error(`${this.#family.service} returned an empty response`))
  }

  #disconnected = () => {
    for (const id of this.#pending.keys())
      this.#take(id)?.reject(new Error(`${this.#family.service} disconnected`))
  }

  /**
   * Tells the shell to stop only if the request was still pending; one that has ended sends
   * nothing.
   */
  #cancel(id: string, reason: Error) {
    const answer = this.#take(id)
    if (!answer) return
    answer.reject(reason)
    this.#send({ channel: `${this.#family.prefix}-cancel`, id }, () => {}) // a shell that is gone has nothing to cancel
  }

  #take(id: string) {
    const answer = this.#pending.get(id)
    this.#pending.delete(id)
    return answer
  }

  /**
   * A send can fail by throwing or through its callback, and both ways end in `failed`.
   */
  #send(message: object, failed: (error: unknown) => void) {
    try {
      this.#channel.send?.(message, (error) => error && failed(error))
    } catch (error) {
      failed(error)
    }
  }
}
