import { errorMessage } from '#shared/core/error-message.ts'
import { shortened } from '#shared/core/text-start.ts'
import { ExtensionHostError } from '#shared/plugins/host/extension-host-error.ts'
import {
  HOST_MESSAGE_MAX_CHARS,
  type HostAnswer,
  type ServiceMessage,
  type ServiceRequest,
} from '#shared/plugins/host/extension-host-protocol.ts'

const REPLIES = { activate: 'activated', invoke: 'result', deactivate: 'result', stats: 'stats' } as const

export type AnswerTo<Request extends ServiceRequest> = Extract<
  HostAnswer,
  { type: (typeof REPLIES)[Request['type']] }
>
export type ProgressListener = (message: string, url?: string) => void

export interface RequestOptions {
  plugin?: string
  timeoutMs: number
  signal?: AbortSignal
  onProgress?: ProgressListener
}

interface Pending extends RequestOptions {
  type: ServiceRequest['type']
  answer: PromiseWithResolvers<HostAnswer>
  /** The time limit, then the cancel grace. */
  timer: NodeJS.Timeout
  onAbort: () => void
  /** Why the service gave up. It stays the request's failure, whatever the host does next. */
  failure?: ExtensionHostError
}

interface Host {
  cancelGraceMs: number
  send(message: ServiceMessage): void
  /** A cancelled request got no answer within the grace. */
  hung(plugin: string | undefined): void
  /** A request other than "stats" began or ended. */
  activity(): void
}

export function callCancelled() {
  return new ExtensionHostError('cancelled', 'Plugin call cancelled')
}

/** The service's requests that a host hasn't answered. One that is given up still ends only by an answer or the host's end. */
export class PendingRequests {
  #host: Host
  #pending = new Map<number, Pending>()
  #lastId = 0

  constructor(host: Host) {
    this.#host = host
  }

  get size(): number {
    return this.#pending.size
  }

  /** Whether anything but "stats" is under way, apart from the requests for one plugin. */
  hasActivity(except?: string): boolean {
    return this.#pending.values().some(({ type, plugin }) => type !== 'stats' && plugin !== except)
  }

  nextId(): number {
    return ++this.#lastId
  }

  plugins(): string[] {
    return [...this.#pending.values()].flatMap(({ plugin }) => plugin ?? [])
  }

  async ask<Request extends ServiceRequest>(
    request: Request,
    options: RequestOptions,
  ): Promise<AnswerTo<Request>> {
    const { timeoutMs, signal } = options
    if (signal?.aborted) throw callCancelled()
    const id = this.nextId()
    const timeOut = () =>
      this.#giveUp(id, new ExtensionHostError('timeout', `Plugin call timed out after ${timeoutMs} ms`))
    const pending: Pending = {
      ...options,
      type: request.type,
      answer: Promise.withResolvers(),
      timer: setTimeout(timeOut, timeoutMs),
      onAbort: () => this.#giveUp(id, callCancelled()),
    }
    this.#pending.set(id, pending)
    signal?.addEventListener('abort', pending.onAbort, { once: true })
    if (request.type !== 'stats') this.#host.activity()
    try {
      this.#host.send({ ...request, id })
    } catch (error) {
      const message = `The request could not be sent to the extension host: ${errorMessage(error)}`
      this.#settle(id, new ExtensionHostError('failed', message))
    }
    return pending.answer.promise as Promise<AnswerTo<Request>>
  }

  answer(answer: HostAnswer) {
    const pending = this.#pending.get(answer.id)
    if (pending) this.#settle(answer.id, failureOf(answer, pending.type) ?? answer)
  }

  progress(id: number, message: string, url?: string) {
    try {
      this.#pending.get(id)?.onProgress?.(shortened(message, HOST_MESSAGE_MAX_CHARS), url)
    } catch {
      // A listener's failure is not the call's.
    }
  }

  giveUpCalls(plugin: string, failure: ExtensionHostError) {
    for (const [id] of this.#calls(plugin)) this.#giveUp(id, failure)
  }

  /** Resolves when the plugin's calls that are in flight now have ended. */
  async callsSettled(plugin: string): Promise<void> {
    await Promise.allSettled(this.#calls(plugin).map(([, { answer }]) => answer.promise))
  }

  failAll(failure: ExtensionHostError) {
    for (const id of this.#pending.keys()) this.#settle(id, failure)
  }

  #calls(plugin: string) {
    return [...this.#pending].filter(([, pending]) => pending.type === 'invoke' && pending.plugin === plugin)
  }

  #giveUp(id: number, failure: ExtensionHostError) {
    const pending = this.#pending.get(id)
    if (!pending || pending.failure) return
    pending.failure = failure
    clearTimeout(pending.timer)
    pending.timer = setTimeout(() => this.#host.hung(pending.plugin), this.#host.cancelGraceMs)
    try {
      this.#host.send({ type: 'cancel', id })
    } catch {
      // Without a channel, the grace runs out.
    }
  }

  #settle(id: number, outcome: HostAnswer | ExtensionHostError) {
    const pending = this.#pending.get(id)!
    this.#pending.delete(id)
    clearTimeout(pending.timer)
    pending.signal?.removeEventListener('abort', pending.onAbort)
    const final = pending.failure ?? outcome
    if (final instanceof ExtensionHostError) pending.answer.reject(final)
    else pending.answer.resolve(final)
    if (pending.type !== 'stats') this.#host.activity()
  }
}

function failureOf(answer: HostAnswer, asked: ServiceRequest['type']) {
  if (answer.type === 'error') {
    const message = shortened(answer.message, HOST_MESSAGE_MAX_CHARS)
    return new ExtensionHostError(answer.cancelled ? 'cancelled' : 'failed', message)
  }
  if (answer.type === REPLIES[asked]) return undefined
  return new ExtensionHostError('failed', `Extension host answered ${asked} with ${answer.type}`)
}
