const MINUTE = 60_000

interface Options {
  /** The most calls that one plugin may have running. */
  concurrent: number
  /** The most calls that one plugin may start within any 60 seconds. */
  perMinute: number
  now?: () => number
}

type Admission =
  | { ok: true; release: (options?: { uncount?: boolean }) => void }
  | { ok: false; reached: 'concurrent' | 'perMinute' }

/** Per-plugin concurrency and rate limits for calls that cost money or load the service. */
export class PluginLimits {
  readonly #options: Options
  readonly #now: () => number
  readonly #plugins = new Map<string, { running: number; starts: number[] }>()

  constructor(options: Options) {
    this.#options = options
    this.#now = options.now ?? Date.now
  }

  take(pluginId: string): Admission {
    const now = this.#now()
    const isRecent = (start: number) => now - start < MINUTE
    for (const [id, { running, starts }] of this.#plugins)
      if (id !== pluginId && running === 0 && !starts.some(isRecent)) this.#plugins.delete(id)

    const plugin = this.#plugins.get(pluginId) ?? { running: 0, starts: [] }
    this.#plugins.set(pluginId, plugin)
    plugin.starts = plugin.starts.filter(isRecent)
    if (plugin.running >= this.#options.concurrent) return { ok: false, reached: 'concurrent' }
    if (plugin.starts.length >= this.#options.perMinute) return { ok: false, reached: 'perMinute' }

    plugin.running++
    plugin.starts.push(now)
    let isReleased = false
    const release = ({ uncount = false } = {}) => {
      if (isReleased) return
      isReleased = true
      plugin.running--
      const place = plugin.starts.indexOf(now)
      if (uncount && place !== -1) plugin.starts.splice(place, 1)
    }
    return { ok: true, release }
  }
}
