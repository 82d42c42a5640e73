import { randomUUID } from 'node:crypto'

export type ClaimFailure = 'cancelled' | 'unclaimed' | 'timeout' | 'declined' | 'failed'

interface WindowClaimsOptions {
  /** How many windows show the project now. */
  windows(projectId: string): number
  /** Tells the project's windows that a request was given up. */
  cancel(projectId: string, requestId: string): void
  error(kind: ClaimFailure, message: string): Error
}

interface WaitingRequest<Detail, Value> {
  projectId: string
  detail: Detail
  started: boolean
  declined: string[]
  timer: NodeJS.Timeout
  settle(outcome: { value: Value } | { error: Error }): void
}

interface RequestStart {
  publish: (requestId: string, expires: number) => void
  /** How long a window may take to claim the request. */
  startMs: number
  unclaimed: string
  signal?: AbortSignal
}

/** Work that only an open window can do: published to all of a project's windows, done by exactly one. */
export class WindowClaims<Detail, Value> {
  #options: WindowClaimsOptions
  #waiting = new Map<string, WaitingRequest<Detail, Value>>()

  constructor(options: WindowClaimsOptions) {
    this.#options = options
  }

  request(
    projectId: string,
    detail: Detail,
    { publish, startMs, unclaimed, signal }: RequestStart,
  ): Promise<Value> {
    if (signal?.aborted) return Promise.reject(this.#options.error('cancelled', 'Cancelled'))
    const id = randomUUID()
    const cancel = () => this.#giveUp(id, 'cancelled', 'Cancelled')
    return new Promise((resolve, reject) => {
      this.#waiting.set(id, {
        projectId,
        detail,
        started: false,
        declined: [],
        timer: setTimeout(() => this.#giveUp(id, 'unclaimed', unclaimed), startMs),
        settle: (outcome) => {
          signal?.removeEventListener('abort', cancel)
          if ('error' in outcome) reject(outcome.error)
          else resolve(outcome.value)
        },
      })
      signal?.addEventListener('abort', cancel, { once: true })
      publish(id, Date.now() + startMs)
    })
  }

  detail(projectId: string, requestId: string): Detail | undefined {
    return this.#find(projectId, requestId)?.detail
  }

  /** The first window to claim does the work, within `ms`. */
  claim(projectId: string, requestId: string, ms: number, message: string): boolean {
    const request = this.#find(projectId, requestId)
    if (!request || request.started) return false
    request.started = true
    clearTimeout(request.timer)
    request.timer = setTimeout(() => this.#giveUp(requestId, 'timeout', message), ms)
    return true
  }

  /** Once every open window has declined, the request fails with their reasons. */
  decline(projectId: string, requestId: string, reason: string): boolean {
    const request = this.#find(projectId, requestId)
    if (!request) return false
    if (request.started) return true
    request.declined.push(reason)
    if (request.declined.length >= this.#options.windows(projectId)) {
      this.#giveUp(requestId, 'declined', [...new Set(request.declined)].join(' '))
    }
    return true
  }

  resolve(projectId: string, requestId: string, value: Value): boolean {
    return this.#finish(projectId, requestId, { value })
  }

  fail(projectId: string, requestId: string, message: string): boolean {
    return this.#finish(projectId, requestId, { error: this.#options.error('failed', message) })
  }

  claimed(projectId: string): Detail[] {
    return [...this.#waiting.values()]
      .filter((request) => request.started && request.projectId === projectId)
      .map((request) => request.detail)
  }

  #find(projectId: string, requestId: string) {
    const request = this.#waiting.get(requestId)
    return request?.projectId === projectId ? request : undefined
  }

  #finish(projectId: string, requestId: string, outcome: { value: Value } | { error: Error }) {
    if (!this.#find(projectId, requestId)?.started) return false
    this.#end(requestId)?.settle(outcome)
    return true
  }

  #giveUp(requestId: string, kind: ClaimFailure, message: string) {
    const request = this.#end(requestId)
    if (!request) return
    this.#options.cancel(request.projectId, requestId)
    request.settle({ error: this.#options.error(kind, message) })
  }

  #end(requestId: string) {
    const request = this.#waiting.get(requestId)
    clearTimeout(request?.timer)
    this.#waiting.delete(requestId)
    return request
  }
}
