import type { NativeDriver } from '../session/driver.ts'

const WARM_LIMIT = 3
export const WARM_IDLE_MS = 2 * 60_000

/** Serves one sealed turn. */
export interface SealedAgent {
  driver: NativeDriver
  /** Runs once, however often it is called, and never rejects. */
  dispose(): Promise<void>
}

export interface WarmAgent {
  runtime: string
  /** `undefined` when it couldn't be made. */
  made: Promise<SealedAgent | undefined>
  /** Whether it has started. If not, it is disposed already. */
  ready: Promise<boolean>
  timer: NodeJS.Timeout
  isDropped: boolean
}

/** Sealed agents that are started ahead, so that the next answer with the same settings skips the tool's start-up. */
export class WarmAgents {
  readonly #agents = new Map<string, WarmAgent>()
  #isClosed = false

  start(key: string, runtime: string, make: () => Promise<SealedAgent>) {
    if (this.#isClosed || this.#agents.has(key)) return
    if (this.#agents.size >= WARM_LIMIT) void this.#drop(this.#agents.keys().next().value!)
    const made = make().catch(() => undefined)
    const warm: WarmAgent = {
      runtime,
      made,
      ready: made.then((agent) => agent !== undefined && !warm.isDropped && startAhead(agent)),
      timer: setTimeout(() => void this.#drop(key), WARM_IDLE_MS).unref(),
      isDropped: false,
    }
    this.#agents.set(key, warm)
  }

  take(key: string): WarmAgent | undefined {
    const warm = this.#agents.get(key)
    this.#agents.delete(key)
    clearTimeout(warm?.timer)
    return warm
  }

  dropAll(runtime: string) {
    for (const [key, warm] of this.#agents) if (warm.runtime === runtime) void this.#drop(key)
  }

  async close(): Promise<void> {
    this.#isClosed = true
    await Promise.all([...this.#agents.keys()].map((key) => this.#drop(key)))
  }

  async #drop(key: string) {
    const warm = this.take(key)
    if (!warm) return
    warm.isDropped = true
    await (await warm.made)?.dispose()
  }
}

async function startAhead(agent: SealedAgent) {
  try {
    await agent.driver.warm?.()
    return true
  } catch {
    await agent.dispose() // the turn that takes it starts a new agent, which reports the failure
    return false
  }
}
