/*
 * Keeps a saved on/off switch in step with a tray. A change creates the tray first, then saves,
 * and sets `enabled` last, so a failed save destroys the new tray and leaves the previous state
 * standing. `enabled` starts as false even when the file says true, until `initialize` has applied
 * the saved value.
 */
import { KeyedQueue } from '../../daemon/core/keyed-queue.ts'
import { readSwitch, writePreference, type Switch } from './preference-file.ts'

const UNSUPPORTED = 'Unsupported background-running preference; the saved file was left unchanged'

interface OwnedTray {
  destroy(): void
}

/** Whether closing the window only hides it. Where a tray is the way back, it exists whenever `enabled` is true. */
export class BackgroundRunning {
  enabled = false
  #path: string
  #createTray: (() => Promise<OwnedTray>) | undefined
  #stored: Switch
  #problem: Error | undefined
  #tray: OwnedTray | undefined
  #isClosed = false
  #changes = new KeyedQueue()

  constructor(path: string, createTray?: () => Promise<OwnedTray>) {
    const { stored, problem } = readSwitch(path, UNSUPPORTED)
    this.#path = path
    this.#createTray = createTray
    // A file with a problem also counts as off here; `#problem` then makes `read` and `set` throw,
    // so that file is never overwritten.
    this.#stored = stored ?? { version: 1, enabled: false }
    this.#problem = problem
  }

  initialize(): Promise<boolean> {
    return this.set(this.#stored.enabled)
  }

  read(): boolean {
    if (this.#problem) throw this.#problem
    return this.enabled
  }

  set(enabled: boolean): Promise<boolean> {
    return this.#changes.run('enabled', async () => {
      this.#assertUsable()
      const newTray = enabled && !this.#tray ? await this.#createTray?.() : undefined
      try {
        // Asked again because `dispose` may have run while the tray was being created; the catch
        // then destroys that tray, which `dispose` couldn't see.
        this.#assertUsable()
        this.#store(enabled)
      } catch (error) {
        newTray?.destroy()
        throw error
      }
      this.#tray ??= newTray
      this.enabled = enabled
      if (!enabled) this.#destroyTray()
      return enabled
    })
  }

  dispose() {
    this.#isClosed = true
    this.enabled = false
    this.#destroyTray()
  }

  #assertUsable() {
    if (this.#problem) throw this.#problem
    if (this.#isClosed) throw new Error('The app is quitting')
  }

  #store(enabled: boolean) {
    if (enabled === this.#stored.enabled) return
    // The spread keeps further fields that the file holds.
    const record = { ...this.#stored, enabled }
    writePreference(this.#path, record)
    this.#stored = record
  }

  #destroyTray() {
    this.#tray?.destroy()
    this.#tray = undefined
  }
}
