/*
 * Turns the events and rejections of an update library into one status and sends it to listeners.
 * A release moves from check to download to installation, but what the library finds arrives
 * through its events, not through the promises awaited here. The flags behind `#isBusy` keep late
 * events from relabelling a transfer or an installation. Changes of status go through
 * `#setStatus`, which also tells the library whether a quit may install.
 */
import type {
  DesktopUpdateState,
  DesktopUpdateStatus,
  UpdateCheckOutcome,
  UpdatePhase,
} from '#shared/desktop/update-state.ts'
import type { Platform, UpdateLibrary, UpdateRelease } from '../platform/index.ts'
import { updateFailure } from './update-failure.ts'

/** A release found longer ago is looked for again before it downloads. */
const RELEASE_FRESH_FOR = 30 * 60_000

interface DesktopUpdaterOptions {
  library: UpdateLibrary
  platform: Pick<Platform, 'os' | 'application'>
  /** Saves the person's work and stops the services. */
  onInstall(): Promise<void>
  /** The application stays at this version after all. */
  onInstallFailed(): void
  /**
   * Awaited before the transfer; a rejection is shown as a failed download.
   */
  beforeDownload(): Promise<void>
}

interface Failure {
  error: unknown
  operation: UpdatePhase
  version: string | undefined
}

/** One update state, through checking, downloading and installing. Failures become that state; no step rejects. */
export class DesktopUpdater {
  #options: DesktopUpdaterOptions
  #status: DesktopUpdateStatus = { type: 'idle' }
  #release: DesktopUpdateState['availableRelease']
  #foundAt = 0
  #listeners = new Set<(state: DesktopUpdateState) => void>()
  /**
   * The library's `error` event brings no step with it, so the failure is filed under the one
   * noted here.
   */
  #operation: UpdatePhase = 'check'
  #runningCheck: Promise<UpdateCheckOutcome> | undefined
  /** Defined during a scheduled check, which fails silently: what the library reported meanwhile. */
  #heldFailures: Failure[] | undefined
  #isAutomatic = false
  #isDownloadRequested = false
  /**
   * Separate from `#isDownloadRequested`, which is already set while `download()` looks for the
   * release again. If that counted as busy, the events of that look would be ignored.
   */
  #isTransferring = false
  #isInstalling = false
  /** How far macOS's own updater has the release. Once staged, it is installed on every later quit. */
  #handOver: 'none' | 'staging' | 'staged' = 'none'

  constructor(options: DesktopUpdaterOptions) {
    this.#options = options
    this.#syncInstallOnQuit()
    this.#followLibrary()
  }

  state(): DesktopUpdateState {
    const currentVersion = this.#options.platform.application.version
    return { currentVersion, status: this.#status, ...(this.#release && { availableRelease: this.#release }) }
  }

  subscribe(listener: (state: DesktopUpdateState) => void): () => void {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  setAutomatic(enabled: boolean) {
    this.#isAutomatic = enabled
    this.#syncInstallOnQuit()
    // Catches up on a release found while automatic updates were off.
    if (enabled && this.#status.type === 'available') void this.download()
  }

  async check(automatic = false): Promise<UpdateCheckOutcome> {
    // An application that isn't packaged reports that it is up to date without asking the library.
    if (!this.#isPackaged) {
      this.#setStatus({ type: 'up-to-date' })
      return 'checked'
    }
    if (this.#isBusy || this.#runningCheck || (automatic && !this.#allowsScheduledCheck)) return 'skipped'
    return await this.#runCheck(automatic)
  }

  async download(): Promise<void> {
    let version = this.#versionFor('available', 'download')
    if (this.#isDownloadRequested || this.#isBusy || !version) return
    // Set before the first wait, so that a release found by the new look can't start a second
    // download.
    this.#isDownloadRequested = true
    try {
      // A release found at 10:00 and requested at 10:31 is looked for again first. If that look
      // rejects, the status stays and the known version downloads.
      const isStale = this.#isPackaged && Date.now() - this.#foundAt >= RELEASE_FRESH_FOR
      if (this.#runningCheck || isStale) await (this.#runningCheck ?? this.#runCheck(true))
      // Read again because the look may have found a newer version, or none at all, which ends the
      // download here.
      version = this.#versionFor('available', 'download')
      if (!version) return
      this.#operation = 'download'
      this.#isTransferring = true
      await this.#options.beforeDownload()
      await this.#options.library.downloadUpdate()
    } catch (error) {
      this.#fail({ error, operation: 'download', version })
    } finally {
      this.#isTransferring = this.#isDownloadRequested = false
    }
  }

  async install(): Promise<void> {
    const { library, platform } = this.#options
    const version = this.#versionFor('ready', 'install')
    if (!version || this.#isInstalling) return
    // Stays set when all goes well, so nothing can start another check or download before the
    // process ends. Only `#fail` clears it.
    this.#isInstalling = true
    this.#operation = 'prepare'
    this.#setStatus({ type: 'installing', version })
    try {
      await this.#options.onInstall()
      // From here on the work is saved and the services are stopped, so an error from the library
      // belongs to the installation itself.
      this.#operation = 'install'
      if (platform.os !== 'win32') return library.quitAndInstall()
      // The installer can't replace the files of processes that still run.
      platform.application.once('will-quit', () => library.quitAndInstall())
      platform.application.quit()
    } catch (error) {
      this.#fail({ error, operation: 'prepare', version })
    }
  }

  get #isPackaged() {
    return this.#options.platform.application.folders.resources !== undefined
  }

  get #isBusy() {
    const { type } = this.#status
    return (
      this.#isTransferring ||
      this.#isInstalling ||
      this.#handOver !== 'none' ||
      type === 'downloading' ||
      type === 'installing'
    )
  }

  /** A failed download or installation stays in sight until the person acts. */
  get #allowsScheduledCheck() {
    return this.#status.type === 'error' ? this.#status.phase === 'check' : this.#status.type !== 'checking'
  }

  get #installsOnQuit() {
    return this.#isAutomatic && (this.#status.type === 'ready' || this.#status.type === 'installing')
  }

  /** The version that a step can work on: that of its starting status, or of its own failure. */
  #versionFor(type: 'available' | 'ready', retry: 'download' | 'install') {
    const status = this.#status
    return status.type === type || (status.type === 'error' && status.retry === retry)
      ? status.version
      : undefined
  }

  #runCheck(automatic: boolean) {
    return (this.#runningCheck = this.#look(automatic).finally(() => (this.#runningCheck = undefined)))
  }

  async #look(automatic: boolean): Promise<UpdateCheckOutcome> {
    // Collects what the library reports during a scheduled check, so that its own failure can be
    // told from others, such as that of a download.
    const held: Failure[] = []
    this.#heldFailures = automatic ? held : undefined
    this.#operation = 'check'
    let failure: Failure | undefined
    try {
      await this.#options.library.checkForUpdates()
    } catch (error) {
      failure = { error, operation: 'check', version: undefined }
      if (!automatic) this.#fail(failure)
    }
    this.#heldFailures = undefined
    // The library may both emit an error and reject with it. The same error object is dropped here
    // and stays silent, while a different one still becomes the status.
    for (const other of held) if (!failure || other.error !== failure.error) this.#fail(other)
    // A manual check can fail through the event alone, without a rejection; the status then gives
    // it away.
    return failure || (this.#status.type === 'error' && this.#status.phase === 'check') ? 'failed' : 'checked'
  }

  #followLibrary() {
    const { library, platform } = this.#options
    library.on('checking-for-update', () => {
      if (this.#isBusy) return
      this.#operation = 'check'
      // A scheduled check doesn't show that it is looking; only its result changes the status.
      if (!this.#heldFailures) this.#setStatus({ type: 'checking' })
    })
    library.on('update-not-available', () => {
      if (this.#isBusy) return
      this.#release = undefined
      this.#setStatus({ type: 'up-to-date' })
    })
    library.on('update-available', (release) => this.#found(release))
    library.on('download-progress', ({ percent }) => {
      // The version comes from the status while it names a release in transfer, otherwise from the
      // release last found. The percentage is rounded and clamped, so 99.6 becomes 100 and -3
      // becomes 0.
      const status = this.#status
      const version =
        status.type === 'available' || status.type === 'downloading' ? status.version : this.#release?.version
      if (!version) return
      this.#operation = 'download'
      this.#setStatus({
        type: 'downloading',
        version,
        percent: Math.min(100, Math.max(0, Math.round(percent))),
      })
    })
    library.on('update-downloaded', (release) => {
      this.#remember(release)
      this.#setStatus({ type: 'ready', version: release.version })
      // Must follow the change of status, which `#installsOnQuit` reads. From here `#isBusy`
      // holds, so further checks and downloads are skipped.
      if (platform.os === 'darwin' && this.#installsOnQuit && this.#handOver === 'none')
        this.#handOver = 'staging'
    })
    library.on('staged', () => (this.#handOver = 'staged'))
    library.on('staging-failed', (error) => {
      if (this.#handOver !== 'staging') return
      // Reset before the failure is shown, so that `#isBusy` no longer blocks another attempt.
      this.#handOver = 'none'
      this.#setStatus(updateFailure(error, 'download', this.#release?.version))
    })
    library.on('error', (error) => {
      const failure = { error, operation: this.#operation, version: this.#release?.version }
      if (this.#heldFailures) this.#heldFailures.push(failure)
      else this.#fail(failure)
    })
  }

  #found(release: UpdateRelease) {
    if (this.#isBusy) return // a look that overlaps a transfer must not relabel it
    this.#foundAt = Date.now()
    this.#remember(release)
    // This version is already downloaded, so it stays ready; the state is sent again because its
    // notes may have changed.
    if (this.#status.type === 'ready' && this.#status.version === release.version)
      return this.#setStatus(this.#status)
    this.#setStatus({ type: 'available', version: release.version })
    // Not awaited: `download()` itself waits for the check that is still running.
    if (this.#isAutomatic) void this.download()
  }

  #remember({ version, releaseNotes }: UpdateRelease) {
    const text = Array.isArray(releaseNotes)
      ? releaseNotes.find((entry) => entry.version === version)?.note
      : releaseNotes
    // A later event for the same version may come without notes and must not erase the known ones.
    // Another version starts with none.
    const earlier = this.#release?.version === version ? this.#release.notes : ''
    this.#release = { version, notes: text?.trim() || earlier }
  }

  #fail({ error, operation, version }: Failure) {
    // After the hand-over a download step only fills a cache, and a staging failure reports itself.
    if (operation === 'download' && this.#handOver !== 'none') return
    // Remembered before the flag is cleared, and cleared before listeners hear of the failure, so
    // a retry from a listener isn't refused. If the library emits an error and also throws, the
    // second pass finds the flag off and `onInstallFailed` runs once.
    const wasInstalling = this.#isInstalling
    this.#isInstalling = false
    this.#setStatus(updateFailure(error, operation, version))
    if (wasInstalling) this.#options.onInstallFailed()
  }

  #setStatus(status: DesktopUpdateStatus) {
    this.#status = status
    this.#syncInstallOnQuit()
    for (const listener of this.#listeners) listener(this.state())
  }

  /** A newer download discards the pending installer, so a quit during a transfer must not run it. */
  #syncInstallOnQuit() {
    this.#options.library.setInstallOnQuit(this.#installsOnQuit)
  }
}
