import { errorMessage } from '#shared/core/error-message.ts'
import type { RuntimeServiceState, ServiceRuntime } from '#shared/core/runtime-service.ts'
import { startDaemon, type DaemonHandle, type StartDaemonOptions } from './start-daemon.ts'

const RESTART_WINDOW = 60_000
const MAX_AUTOMATIC_RESTARTS = 2

export interface DaemonSupervisorOptions extends Omit<
  StartDaemonOptions,
  'environment' | 'onUnexpectedExit'
> {
  safeMode?: boolean
  environment?: Record<string, string | undefined>
  restartWindowMs?: number
  maxAutomaticRestarts?: number
  onState?: (state: RuntimeServiceState) => void
}

/** Keeps one local service running: at most one start at a time, restarts after a crash within a small budget. */
export class DaemonSupervisor {
  #options: DaemonSupervisorOptions
  #state: RuntimeServiceState = { status: 'starting', generation: 0, recovered: false }
  #service: DaemonHandle | undefined
  #launching: Promise<RuntimeServiceState> | undefined
  #isStopped = false
  #isSafeMode: boolean
  #automaticRestarts: number[] = []

  constructor(options: DaemonSupervisorOptions) {
    this.#options = options
    this.#isSafeMode = options.safeMode ?? false
  }

  start(): Promise<RuntimeServiceState> {
    return this.#launch(false)
  }

  /** A restart that the person asked for gives the automatic ones their full budget again. */
  restart({ safeMode = false }: { safeMode?: boolean } = {}): Promise<RuntimeServiceState> {
    this.#automaticRestarts = []
    this.#isSafeMode = safeMode
    return this.#launch(true)
  }

  /** Takes back a `stop`. */
  resume(): Promise<RuntimeServiceState> {
    this.#isStopped = false
    return this.#launch(true)
  }

  /** Stops the service; nothing but `resume` starts it again. */
  async stop(): Promise<void> {
    this.#isStopped = true
    await this.#launching?.catch(() => {})
    const service = this.#service
    this.#service = undefined
    await service?.stop()
    const { runtime: _, ...state } = this.#state
    this.#publish({ ...state, status: 'stopped' })
  }

  state(): RuntimeServiceState {
    return structuredClone(this.#state)
  }

  get runtime(): ServiceRuntime {
    if (!this.#service || this.#state.status !== 'ready')
      throw new Error('The background service is unavailable.')
    return this.#service.runtime
  }

  /** The label of an engine editor with unsaved work, if one is open. */
  async prepareEditorShutdown(): Promise<string | undefined> {
    await this.#launching
    return await this.#service?.prepareEditorShutdown()
  }

  #launch(recovered: boolean): Promise<RuntimeServiceState> {
    if (this.#launching) return this.#launching
    if (this.#isStopped) return Promise.reject(new Error('The background service has stopped.'))
    const launch = this.#run(recovered).finally(() => (this.#launching = undefined))
    return (this.#launching = launch)
  }

  async #run(recovered: boolean): Promise<RuntimeServiceState> {
    const previous = this.#service
    this.#service = undefined
    const generation = this.#state.generation + 1
    const mode = this.#isSafeMode ? { safeMode: true as const } : {}
    const { error: lastError } = this.#state
    this.#publish({
      status: recovered ? 'recovering' : 'starting',
      generation,
      recovered,
      ...(lastError !== undefined && { error: lastError }),
      ...mode,
    })
    try {
      await previous?.stop()
      const service = await startDaemon({
        ...this.#options,
        environment: this.#environment(),
        onUnexpectedExit: (error, silentMs) => void this.#recover(generation, error, silentMs),
      })
      if (this.#isStopped) {
        await service.stop()
        throw new Error('The background service has stopped.')
      }
      this.#service = service
      this.#publish({ status: 'ready', generation, recovered, runtime: service.runtime, ...mode })
      return this.state()
    } catch (error) {
      const status = this.#isStopped ? 'stopped' : 'error'
      this.#publish({ status, generation, recovered, error: errorMessage(error), ...mode })
      throw error
    }
  }

  /** An inherited variable never decides the mode. */
  #environment() {
    const { BRIVALTO_SAFE_MODE: _, ...environment } = this.#options.environment ?? process.env
    return this.#isSafeMode ? { ...environment, BRIVALTO_SAFE_MODE: '1' } : environment
  }

  async #recover(generation: number, error: Error, silentMs: number) {
    const isOutdated = () => this.#isStopped || generation !== this.#state.generation
    if (isOutdated()) return
    await this.#launching?.catch(() => {})
    if (isOutdated()) return

    this.#service = undefined
    const { restartWindowMs = RESTART_WINDOW, maxAutomaticRestarts = MAX_AUTOMATIC_RESTARTS } = this.#options
    const now = Date.now()
    // Noticing that a service hangs takes longer than the window. Without that time one that always hangs would be
    // restarted for ever.
    this.#automaticRestarts = this.#automaticRestarts
      .map((time) => time + silentMs)
      .filter((time) => now - time < restartWindowMs)
    const { runtime: _, ...state } = this.#state
    this.#publish({ ...state, status: 'error', error: error.message })
    if (this.#automaticRestarts.length >= maxAutomaticRestarts) return
    this.#automaticRestarts.push(now)
    await this.#launch(true).catch(() => {}) // the failure is reported through the state
  }

  #publish(state: RuntimeServiceState) {
    this.#state = state
    this.#options.onState?.(this.state())
  }
}
