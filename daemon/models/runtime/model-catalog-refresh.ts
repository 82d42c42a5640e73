import type { ModelRuntime } from '@earendil-works/pi-coding-agent'
import { untilAborted } from '../../core/until-aborted.ts'

const OPENROUTER_REFRESH_INTERVAL_MS = 4 * 60 * 60 * 1000
const CHECK_INTERVAL_MS = 60_000
const REFRESH_TIMEOUT_MS = 15_000
/** A provider's own error may reveal connection details, so every failure gets this sentence. */
export const MODEL_CATALOG_REFRESH_ERROR =
  'Model catalog refresh failed. Existing models are still available.'

type Runtime = Pick<ModelRuntime, 'getProvider' | 'getProviders' | 'hasConfiguredAuth' | 'refresh'>

interface Refresh {
  cancel: AbortController
  force: boolean
  done: Promise<void>
}

interface Options {
  /** Whether a provider is on and may be asked for its models. */
  isEnabled: (provider: string) => boolean
  /** `PI_OFFLINE` is set. */
  isOffline: boolean
  now?: () => number
}

/** Keeps the providers' model lists fresh in the background, so that no request for one waits for the network. */
export class ModelCatalogRefresh {
  #options: Options
  #running = new Map<string, Refresh>()
  #nextAllowed = new Map<string, number>()
  #isClosed = false

  constructor(options: Options) {
    this.#options = options
  }

  canRefresh(runtime: Runtime, provider: string): boolean {
    return (
      this.#mayAsk() &&
      this.#options.isEnabled(provider) &&
      runtime.getProvider(provider)?.refreshModels !== undefined &&
      runtime.hasConfiguredAuth(provider)
    )
  }

  /** Starts what is due and returns the providers whose lists are still loading. */
  schedule(runtime: Runtime, providers?: readonly string[]): string[] {
    if (!this.#mayAsk()) return []
    for (const provider of providers ?? runtime.getProviders().map(({ id }) => id))
      this.refreshInBackground(runtime, provider)
    return [...this.#running.keys()]
  }

  refreshing(provider: string): boolean {
    return this.#running.has(provider)
  }

  /** Leaves a failure to the next refresh: the models that are known stay. */
  refreshInBackground(runtime: Runtime, provider: string, force = false) {
    this.refresh(runtime, provider, force).catch(() => {})
  }

  async refresh(runtime: Runtime, provider: string, force = false): Promise<void> {
    if (!this.canRefresh(runtime, provider)) return
    const running = this.#running.get(provider)
    if (running && (running.force || !force)) return running.done
    if (running) {
      // A background refresh may answer from the cache, so a manual one waits for it and then runs its own.
      await running.done.catch(() => {})
      return this.refresh(runtime, provider, force)
    }
    if (!force && (this.#nextAllowed.get(provider) ?? 0) > this.#now()) return

    const cancel = new AbortController()
    const refresh: Refresh = { cancel, force, done: Promise.resolve() }
    this.#running.set(provider, refresh)
    refresh.done = this.#run(runtime, provider, refresh)
    return refresh.done
  }

  /** Lets the provider be asked again at once, after its connection has changed. */
  invalidate(provider: string) {
    this.#running.get(provider)?.cancel.abort()
    this.#running.delete(provider)
    this.#nextAllowed.delete(provider)
  }

  close() {
    this.#isClosed = true
    for (const provider of this.#running.keys()) this.invalidate(provider)
  }

  async #run(runtime: Runtime, provider: string, refresh: Refresh) {
    const isCurrent = () => this.#running.get(provider) === refresh
    let interval = CHECK_INTERVAL_MS
    try {
      const signal = AbortSignal.any([refresh.cancel.signal, AbortSignal.timeout(REFRESH_TIMEOUT_MS)])
      const options = { providers: [provider], allowNetwork: true, force: refresh.force, signal }
      const { aborted, errors } = await untilAborted(runtime.refresh(options), signal)
      if (aborted || errors.size > 0) throw new Error(MODEL_CATALOG_REFRESH_ERROR)
      // This catalog is per account, and the framework doesn't throttle its requests.
      if (provider === 'openrouter') interval = OPENROUTER_REFRESH_INTERVAL_MS
    } catch {
      throw new Error(MODEL_CATALOG_REFRESH_ERROR)
    } finally {
      if (isCurrent()) {
        this.#nextAllowed.set(provider, this.#now() + interval)
        this.#running.delete(provider)
      }
    }
  }

  #mayAsk() {
    return !this.#isClosed && !this.#options.isOffline
  }

  #now() {
    return (this.#options.now ?? Date.now)()
  }
}
