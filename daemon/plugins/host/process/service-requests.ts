/*
 * Sends plugins' requests to the service and matches the replies to them. Each family of requests
 * numbers its own and keeps a waiter per id; a reply's type picks the family, and its id the
 * waiter. A request ends by its reply, by an aborted signal, which also tells the service to
 * cancel, or by `failAll` when the host stops or loses its channel. Once `leaving` is set, new
 * requests are refused, except for engine requests, which depend on the connection alone.
 */
import { asRecord } from '#shared/core/record.ts'
import {
  HOST_MAX_OPEN_REQUESTS,
  type BrowserRequest,
  type EngineStartOptions,
  type ModelsRequest,
  type OperationRequest,
  type RequestFamily,
  type ServiceReply,
} from '#shared/plugins/host/extension-host-protocol.ts'
import type { Channel } from './channel.ts'

export const STOPPING = 'Extension host stopping'
const DISCONNECTED = 'Extension host disconnected'
/**
 * Applies to browser and session requests. Models, game and engine requests have no time limit
 * here.
 */
const REQUEST_TIMEOUT = 30_000

type Signals = (AbortSignal | undefined)[]

interface Waiter {
  resolve(value: unknown): void
  reject(reason: unknown): void
}

interface GivingUp {
  signal: AbortSignal
  reason: () => unknown
  /** Receives an answer that still arrives. */
  onLateAnswer?: (value: unknown) => void
}

/** The open requests of one family, by id. */
class Family {
  readonly waiting = new Map<number, Waiter>()
  lastId = 0
  #channel: Channel
  #name: RequestFamily | 'engine'

  constructor(channel: Channel, name: RequestFamily | 'engine') {
    this.#channel = channel
    this.#name = name
  }

  async ask(fields: object, givingUp?: GivingUp): Promise<unknown> {
    const id = ++this.lastId
    // `id` comes last, so that no field can override it. Serializing comes before the waiter is
    // stored: if the fields can't be made JSON, the promise rejects and no entry stays behind.
    this.#channel.sendJson(JSON.stringify({ type: this.#name, ...fields, id }))
    const answer = Promise.withResolvers<unknown>()
    this.waiting.set(id, answer)
    if (!givingUp) return answer.promise

    const { signal, reason, onLateAnswer } = givingUp
    const giveUp = () => {
      // Whoever removes the waiter first decides the outcome. If the answer or `failAll` got there
      // before, there is nothing left to cancel.
      if (!this.waiting.delete(id)) return
      // The entry returns under the same id, so that `answer` delivers a late reply here although
      // the caller has already been rejected.
      if (onLateAnswer) this.waiting.set(id, { resolve: onLateAnswer, reject() {} })
      this.withdraw(id)
      answer.reject(reason())
    }
    signal.addEventListener('abort', giveUp, { once: true })
    // A lifetime signal can outlast many requests, and without this it would gather a listener for
    // each.
    return answer.promise.finally(() => signal.removeEventListener('abort', giveUp))
  }

  withdraw(id: number) {
    this.#channel.sendJson(JSON.stringify({ type: `${this.#name}-cancel`, id }))
  }

  answer({ id, value, error }: ServiceReply) {
    const waiter = this.waiting.get(id)
    // Removed before it is settled, so a waiter gets one reply at most. A reply with an unknown id
    // finds none and is ignored.
    this.waiting.delete(id)
    if (error === undefined) waiter?.resolve(value)
    else waiter?.reject(new Error(error))
  }

  failAll(message: string) {
    for (const waiter of this.waiting.values()) waiter.reject(new Error(message))
    this.waiting.clear()
  }
}

/** What plugins' code asks of the service, which checks and answers it. */
export class ServiceRequests {
  leaving = false
  #channel: Channel
  #families: Record<ServiceReply['type'], Family>

  constructor(channel: Channel) {
    this.#channel = channel
    this.#families = {
      'engine-reply': new Family(channel, 'engine'),
      'browser-reply': new Family(channel, 'browser'),
      'sessions-reply': new Family(channel, 'sessions'),
      'models-reply': new Family(channel, 'models'),
      'game-reply': new Family(channel, 'game'),
    }
  }

  answer(reply: ServiceReply) {
    this.#families[reply.type].answer(reply)
  }

  async browser(plugin: string, request: BrowserRequest, signals: Signals): Promise<void> {
    const family = this.#families['browser-reply']
    const kind = request.operation === 'panel' ? 'Panel' : 'Browser'
    const reason = () => new Error(`${kind} request cancelled`)
    const signal = anyOf([...signals, AbortSignal.timeout(REQUEST_TIMEOUT)])
    // Checked up front because an already aborted signal fires no further `abort` event, so the
    // request would be sent and never given up.
    if (signal.aborted || this.leaving) throw reason()
    if (family.waiting.size >= HOST_MAX_OPEN_REQUESTS)
      throw new Error(`Too many ${kind.toLowerCase()} requests`)
    await family.ask({ plugin, request }, { signal, reason })
  }

  async sessions(plugin: string, request: unknown, signals: Signals): Promise<unknown> {
    const family = this.#families['sessions-reply']
    const signal = anyOf([...signals, AbortSignal.timeout(REQUEST_TIMEOUT)])
    if (signal.aborted || this.leaving) throw new Error('Session request cancelled')
    if (family.waiting.size >= HOST_MAX_OPEN_REQUESTS) throw new Error('Too many session requests')
    // Passes on the signal's own reason, so a caller can tell a timeout from a deactivated plugin.
    // Browser requests report both as cancelled.
    return await family.ask({ plugin, request }, { signal, reason: () => signal.reason })
  }

  async models(plugin: string, request: ModelsRequest, signals: Signals): Promise<unknown> {
    const givingUp = this.#untilAborted(signals, 'Model request cancelled')
    return this.#families['models-reply'].ask({ plugin, request }, givingUp)
  }

  async game(plugin: string, request: OperationRequest, signal?: AbortSignal): Promise<unknown> {
    const givingUp = this.#untilAborted([signal], 'Game request cancelled')
    if (request.operation === 'open') {
      // The service may have opened the session already, and nobody else would close it.
      givingUp.onLateAnswer = (value) => {
        const { sessionId: session } = asRecord(value)
        // This close carries no signal, as the one that opened the session has already been
        // aborted. Its failure is swallowed because no caller is left to hear of it.
        if (typeof session === 'string') this.game(plugin, { operation: 'close', session }).catch(() => {})
      }
    }
    return this.#families['game-reply'].ask({ plugin, request }, givingUp)
  }

  async startEngine(plugin: string, options: EngineStartOptions) {
    const session = await this.#askEngine({ type: 'engine-start', plugin, options })
    return {
      stop: async () => {
        await this.#askEngine({ type: 'engine-stop', plugin, session })
      },
    }
  }

  /** Models requests are left to end with their plugin's lifetime. */
  failOpenRequests() {
    // Engine requests aren't failed here, so a plugin's cleanup can still stop its native sessions
    // while the host is leaving.
    const { 'game-reply': game, 'sessions-reply': sessions, 'browser-reply': browser } = this.#families
    for (const id of browser.waiting.keys()) browser.withdraw(id)
    for (const family of [game, sessions, browser]) family.failAll(STOPPING)
  }

  disconnected() {
    this.#families['engine-reply'].failAll(DISCONNECTED)
  }

  /** Resolves to the request's id, which names the session that a start opened. */
  async #askEngine(fields: object) {
    if (!this.#channel.connected) throw new Error(DISCONNECTED)
    const family = this.#families['engine-reply']
    const answered = family.ask(fields)
    // Read before the `await`, while this request is certainly the latest. If starts 4 and 5
    // overlap, reading it afterwards would give 5 for both, and stopping the first would stop the
    // second.
    const id = family.lastId
    await answered
    return id
  }

  #untilAborted(signals: Signals, fallback: string): GivingUp {
    const signal = anyOf(signals)
    const reason = () => signal.reason ?? new Error(fallback)
    if (signal.aborted) throw reason()
    if (this.leaving) throw new Error(STOPPING)
    return { signal, reason }
  }
}

function anyOf(signals: Signals) {
  // `AbortSignal.any` doesn't accept undefined, which callers pass for signals they don't have.
  // With none left, the result is a signal that never aborts.
  return AbortSignal.any(signals.filter((signal) => signal !== undefined))
}
