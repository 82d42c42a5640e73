/*
 * Keeps one timer for automatic update checks and re-arms it from the outcome of the last one,
 * whether a person or the timer asked. After `stop()` nothing re-arms it, so checking again takes
 * a new instance.
 */
import type { UpdateCheckOutcome } from '#shared/desktop/update-state.ts'

const MINUTE = 60_000
const PERIODIC_INTERVAL = 240 * MINUTE
const FOCUS_INTERVAL = 30 * MINUTE
const RETRY_DELAYS = [MINUTE, 5 * MINUTE]

interface Updater {
  check(automatic?: boolean): Promise<UpdateCheckOutcome>
}

/** Looks for a release at the start, every four hours, when the window comes to the front, and soon after a failure. */
export class DesktopUpdateCheckScheduler {
  #updater: Updater
  #timer: NodeJS.Timeout | undefined
  #lastCheck = 0
  #failures = 0
  #isChecking = false
  #isStopped = false

  constructor(updater: Updater) {
    this.#updater = updater
  }

  start() {
    this.#lastCheck = Date.now()
    this.#schedule(0)
  }

  onFocus() {
    if (Date.now() - this.#lastCheck >= FOCUS_INTERVAL) void this.#check()
  }

  async manual(): Promise<UpdateCheckOutcome> {
    this.#lastCheck = Date.now()
    const outcome = await this.#updater.check()
    this.#rearm(outcome)
    return outcome
  }

  stop() {
    this.#isStopped = true
    clearTimeout(this.#timer)
  }

  async #check() {
    if (this.#isChecking || this.#isStopped) return
    this.#isChecking = true
    this.#lastCheck = Date.now()
    const outcome = await this.#updater.check(true).catch(() => 'failed' as const)
    this.#isChecking = false
    this.#rearm(outcome)
  }

  #rearm(outcome: UpdateCheckOutcome) {
    if (this.#isStopped) return
    this.#failures = outcome === 'failed' ? this.#failures + 1 : 0
    // The first failure in a row reads index 0 and waits one minute, the second waits five. A
    // third finds no entry and falls back to 240 minutes, as does a success, which reads index -1.
    this.#schedule(RETRY_DELAYS[this.#failures - 1] ?? PERIODIC_INTERVAL)
  }

  #schedule(delay: number) {
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => void this.#check(), delay)
  }
}
