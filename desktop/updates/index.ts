/*
 * Joins the update library that the platform offers to the shell's shutdown, network, window and
 * log. `load` has to run first: where the platform has no library, `updater` stays undefined and
 * the other methods do nothing. `startChecks` then adds the scheduler, which focus events and
 * manual checks go through.
 */
import { updateFailureLine } from '../logs/log-lines.ts'
import type { Shell } from '../shell.ts'
import { DesktopUpdateCheckScheduler } from './check-scheduler.ts'
import { DesktopUpdater } from './desktop-updater.ts'

/** The updater on this shell's window and services. */
export class ShellUpdates {
  updater: DesktopUpdater | undefined
  #shell: Shell
  /** Only in a packaged build. */
  #updateChecks: DesktopUpdateCheckScheduler | undefined

  constructor(shell: Shell) {
    this.#shell = shell
  }

  async load() {
    const { platform, shutdown, network, mainWindow, logs } = this.#shell
    const library = await platform.loadUpdateLibrary?.()
    if (!library) return
    this.updater = new DesktopUpdater({
      library,
      platform,
      onInstall: () => shutdown.prepareShutdown({ forUpdate: true }),
      onInstallFailed: () => {
        if (shutdown.quitting) void shutdown.resumeServices()
      },
      beforeDownload: () => network.refreshUpdaterProxy(),
    })
    let lastFailure: string | undefined
    this.updater.subscribe((state) => {
      mainWindow.send('brivalto:update-state', state)
      const failure = updateFailureLine(state)
      // Successive states can carry the same failure, which is logged once; a state without one
      // clears `lastFailure`, so a later repeat is logged again.
      if (failure && failure !== lastFailure) logs.main.line(failure)
      lastFailure = failure
    })
  }

  startChecks() {
    if (!this.updater || !this.#shell.platform.application.folders.resources) return
    this.#updateChecks = new DesktopUpdateCheckScheduler(this.updater)
    this.#updateChecks.start()
  }

  stopChecks() {
    this.#updateChecks?.stop()
  }

  onFocus() {
    this.#updateChecks?.onFocus()
  }

  /** A check that the person asked for. */
  check() {
    // Without a scheduler the updater checks directly.
    return this.#updateChecks?.manual() ?? this.updater?.check()
  }
}
