import { randomUUID } from 'node:crypto'

interface OpenRequest {
  item: { requestId: string }
  /** Removes the listener from the asker's abort signal. */
  unlisten: () => void
}

/** The agent's unanswered requests, by conversation. Whatever ends a request removes it, exactly once. */
export class OpenRequests<Request extends OpenRequest> {
  readonly #conversations = new Map<string, Map<string, Request>>()

  /** Returns `id`, or a new one when an open request already uses it. */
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

  /** Empties the table and returns what was in it. */
  takeAll(): Request[] {
    const requests = this.all()
    this.#conversations.clear()
    for (const { unlisten } of requests) unlisten()
    return requests
  }
}

/** Returns the function that stops listening. */
export function onAbort(signal: AbortSignal | undefined, listener: () => void): () => void {
  signal?.addEventListener('abort', listener, { once: true })
  return () => signal?.removeEventListener('abort', listener)
}
