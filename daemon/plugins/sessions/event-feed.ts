import { randomUUID } from 'node:crypto'
import type { RuntimeEventBus } from '#shared/core/events.ts'
import { definedOnly } from '#shared/core/record.ts'

/** A project's events for a plugin, by long polling. It learns that something happened, never the event's data. */
export class EventFeed {
  readonly #bus: RuntimeEventBus
  /** Event ids start over with the service, so a cursor is valid only for the epoch that made it. */
  readonly #epoch = randomUUID()

  constructor(bus: RuntimeEventBus) {
    this.#bus = bus
  }

  get cursor(): string {
    return `${this.#epoch}:${this.#bus.cursor}`
  }

  async read(
    projectId: string,
    { after, waitMs = 0 }: { after?: string; waitMs?: number },
    signal: AbortSignal,
  ) {
    if (after === undefined) return { cursor: this.cursor, reset: false, events: [] }
    const position = this.#positionOf(after)
    const reset = () => ({ cursor: this.cursor, reset: true, events: [] })
    if (position === undefined || !this.#bus.canReplay(projectId, position)) return reset()

    if (waitMs > 0 && this.#bus.since(projectId, position).length === 0)
      await this.#nextEvent(projectId, waitMs, signal)
    signal.throwIfAborted()
    if (!this.#bus.canReplay(projectId, position)) return reset()
    const events = this.#bus
      .since(projectId, position)
      .map(({ type, conversationId, turnId, timestamp }) =>
        definedOnly({ type, conversationId, turnId, timestamp }),
      )
    return { cursor: this.cursor, reset: false, events }
  }

  #positionOf(cursor: string) {
    const [, epoch, digits] = /^(.*):(\d+)$/.exec(cursor) ?? []
    return epoch === this.#epoch && Number(digits) <= this.#bus.cursor ? Number(digits) : undefined
  }

  /** Also resolves after `waitMs`, and when the signal aborts. */
  async #nextEvent(projectId: string, waitMs: number, signal: AbortSignal) {
    const { promise, resolve } = Promise.withResolvers<unknown>()
    const timer = setTimeout(resolve, waitMs)
    const unsubscribe = this.#bus.subscribe(projectId, resolve)
    signal.addEventListener('abort', resolve)
    await promise
    clearTimeout(timer)
    unsubscribe()
    signal.removeEventListener('abort', resolve)
  }
}
