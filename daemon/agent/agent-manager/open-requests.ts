import { randomUUID } from 'node:crypto'

interface OpenRequest {
  item: { requestId: string }
  /** Ends the listening for the abort of whoever asked. */
  unlisten: () => void
}

/** What the agent asked and the person hasn't answered, by conversation. Each request is taken out once, by what ends it. */
export class OpenRequests<Request extends OpenRequest> {
  readonly #conversations = new Map<string, Map<string, Request>>()

  /** The id that was asked for, unless a request has it already. */
  freeId(key: string, id: string): string {
    return this.get(key, id) ? `${id}:${randomUUID()}` : id
  }

  add(key: string, request: Request) {
    const requests = this.#conversations.get(key) ?? new Map<string, Request>()
    this.#conversations.set(key, requests.set(request.item.requestId, request))
  }

  get(key: string, id: string): Request | undefined {
    return this.#conversations.get(key)?.get(id)
  }

  of(key: string): Request[] {
    return [...(this.#conversations.get(key)?.values() ?? [])]
  }

  all(): Request[] {
    return [...this.#conversations.keys()].flatMap((key) => this.of(key))
  }

  /** False when something else ended the request before. */
  take(key: string, request: Request): boolean {
    const requests = this.#conversations.get(key)
    const { requestId } = request.item
    if (requests?.get(requestId) !== request) return false
    requests.delete(requestId)
    if (requests.size === 0) this.#conversations.delete(key)
    request.unlisten()
    return true
  }

  /** Empties the table and gives what was in it. */
  takeAll(): Request[] {
    const requests = this.all()
    this.#conversations.clear()
    for (const { unlisten } of requests) unlisten()
    return requests
  }
}

/** Gives the function that stops listening. */
export function onAbort(signal: AbortSignal | undefined, listener: () => void): () => void {
  signal?.addEventListener('abort', listener, { once: true })
  return () => signal?.removeEventListener('abort', listener)
}
