const RENDERER_RELOAD_LIMIT = 2
const RENDERER_CRASH_WINDOW_MS = 60_000

/** Decides whether a page that died is reloaded, or the person is asked because reloading doesn't help. */
export class RendererCrashRecovery {
  #now: () => number
  #crashes: number[] = []

  constructor(now = Date.now) {
    this.#now = now
  }

  record(reason: string): 'ignore' | 'reload' | 'prompt' {
    if (reason === 'clean-exit') return 'ignore'
    const now = this.#now()
    this.#crashes = [...this.#crashes.filter((time) => now - time <= RENDERER_CRASH_WINDOW_MS), now]
    return this.#crashes.length <= RENDERER_RELOAD_LIMIT ? 'reload' : 'prompt'
  }

  reset() {
    this.#crashes = []
  }
}
