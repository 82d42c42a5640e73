/*
 * Puts a filter in front of a runtime driver: a request passes only if the sessions it names were
 * opened through this instance. The set of ids grows when an open succeeds and shrinks when a
 * close does. Running calls are tracked as well, because cleanup must wait for them before it
 * knows which sessions exist.
 */
import type { GameUseDriver, GameUseRequest, GameUseResult } from '#shared/game/playtest.ts'

/** Lets one conversation, outside agent or plugin use and close only the sessions that it opened. */
export class OwnedPlaytestDriver implements GameUseDriver {
  #runtime: GameUseDriver
  #sessions = new Set<string>()
  #calls = new Set<Promise<unknown>>()

  constructor(runtime: GameUseDriver) {
    this.#runtime = runtime
  }

  get available() {
    return this.#runtime.available
  }

  get capabilities() {
    return this.#runtime.capabilities
  }

  wraps(runtime: GameUseDriver | undefined): boolean {
    return this.#runtime === runtime
  }

  async request(request: GameUseRequest, signal?: AbortSignal): Promise<GameUseResult> {
    if (request.operation === 'closeAll') {
      await this.cleanup()
      return { operation: 'closeAll' }
    }
    // An open names no session and so passes; one foreign id among several players refuses the
    // whole request.
    if (namedSessions(request).some((id) => !this.#sessions.has(id))) {
      throw new Error('Game session does not belong to this conversation')
    }
    const call = this.#forward(request, signal)
    this.#calls.add(call)
    try {
      return await call
    } finally {
      this.#calls.delete(call)
    }
  }

  /** Closes its sessions, also one that is being opened now. Never fails. */
  async cleanup(): Promise<void> {
    // An open still in flight adds its id before it settles, so reading the set without this wait
    // would miss that session.
    await Promise.allSettled(this.#calls)
    await Promise.allSettled(
      [...this.#sessions].map((sessionId) => this.#forward({ operation: 'close', sessionId })),
    )
  }

  close() {
    void this.cleanup()
  }

  async #forward(request: GameUseRequest, signal?: AbortSignal) {
    const result = await this.#runtime.request(request, signal)
    if (result.operation === 'open') this.#sessions.add(result.snapshot.sessionId)
    // Reached only when the runtime call succeeded; after a failed close the id stays, and a later
    // cleanup tries it again.
    if (request.operation === 'close') this.#sessions.delete(request.sessionId)
    return result
  }
}

function namedSessions(request: GameUseRequest): string[] {
  if (request.operation === 'actTogether') return request.players.map(({ sessionId }) => sessionId)
  return 'sessionId' in request ? [request.sessionId] : []
}
