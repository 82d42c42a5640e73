/*
 * Builds the desktop process from its parts and starts them in order. The constructor creates the
 * parts and follows the application's events before the platform is ready; `start()` then brings
 * up preferences, network, pages, games and the service, and opens the window near the end. Most
 * parts receive the shell itself and reach each other through its fields, so a field set during
 * the start may still be undefined when they read it. Service states flow through `#onState` to
 * the log, the games and the main window, while quits are left to `Shutdown`.
 */
import { randomBytes } from 'node:crypto'
import { join } from 'node:path'
import { errorMessage } from '#shared/core/error-message.ts'
import type { RuntimeServiceState, ServiceRuntime } from '#shared/core/runtime-service.ts'
import type { LauncherCommand } from '#shared/mcp/external-mcp.ts'
import { createBridgeHost } from './bridge/index.ts'
import { gameSignInIssuer } from './game/game-sign-in.ts'
import { createGameServices, type GameService } from './game/index.ts'
import { installExternalMcpLauncher, markExternalMcpApp } from './launcher/external-mcp-install.ts'
import { runtimeStateLine } from './logs/log-lines.ts'
import type { ShellLogs } from './logs/shell-logs.ts'
import { Badges } from './notifications/badges.ts'
import { ShellNotifications } from './notifications/index.ts'
import { OAuthCallbackFlow } from './oauth-callback.ts'
import type { InterfacePages, Platform } from './platform/index.ts'
import { BackgroundRunning } from './preferences/background-running.ts'
import type { UsageData } from './preferences/crash-reporting.ts'
import { watchGpuCrashes } from './preferences/gpu-fallback.ts'
import { DaemonSupervisor } from './service/daemon-supervisor.ts'
import { launcherEntry, serviceFolders } from './service/packaged.ts'
import { ShellNetwork } from './service/shell-network.ts'
import { Shutdown } from './shutdown.ts'
import { ShellUpdates } from './updates/index.ts'
import { BackgroundTray } from './windows/background-tray.ts'
import { MainWindow, waitForRenderer } from './windows/main-window.ts'
import { applicationMenuTemplate, type MenuLabels } from './windows/menus.ts'

/**
 * In milliseconds, so one minute.
 */
const HEALTH_TIMEOUT = 60_000

/** The shell's process: its parts, what they share, and the order of the start. */
export class Shell {
  readonly platform: Platform
  readonly logs: ShellLogs
  readonly usageData: UsageData
  readonly shutdown: Shutdown
  readonly mainWindow: MainWindow
  readonly tray: BackgroundTray
  readonly badges: Badges
  readonly notifications: ShellNotifications
  readonly network: ShellNetwork
  readonly updates: ShellUpdates
  /**
   * Field initialisers run before the constructor body, so `mainWindow` may only be read inside
   * the callback, once a sign-in returns.
   */
  readonly signIn = new OAuthCallbackFlow(() => this.mainWindow.send('brivalto:auth-callback'))
  readonly bridge: ReturnType<typeof createBridgeHost>
  /** Texts of menus, dialogs and titles in the interface's language; empty until it sends them. */
  menuLabels: MenuLabels = {}
  /**
   * True once the window has opened. Until then `start()` reports failures itself, so lost windows
   * and service errors aren't also sent to a tab or the terminal.
   */
  startupComplete = false
  // The start sets the rest.
  pages!: InterfacePages
  /**
   * While this is undefined there is nothing to stop, so `Shutdown` lets a quit through at once.
   */
  daemon: DaemonSupervisor | undefined
  /**
   * Stays undefined on Linux and on platforms without trays, where it counts as turned off.
   */
  backgroundRunning: BackgroundRunning | undefined
  games: GameService[] = []
  /** The account service that published games sign in with. */
  gameSignIn: string | undefined
  clearRunningMark: (() => Promise<void>) | undefined
  /**
   * Releases the current hold; undefined while the computer may sleep.
   */
  #stopKeepingAwake: (() => void) | undefined

  /** Runs before the platform is ready, which turning the GPU off needs. */
  constructor(platform: Platform, logs: ShellLogs, usageData: UsageData) {
    // Stored first, because the parts created below are handed `this`.
    this.platform = platform
    this.logs = logs
    this.usageData = usageData
    logs.main.line(`Brivalto ${platform.application.version} starting on ${platform.os} ${process.arch}`)
    this.shutdown = new Shutdown(this)
    this.mainWindow = new MainWindow(this)
    this.tray = new BackgroundTray(this)
    this.badges = new Badges(this)
    this.notifications = new ShellNotifications(this)
    this.network = new ShellNetwork(platform)
    this.updates = new ShellUpdates(this)
    this.bridge = createBridgeHost(this)
    watchGpuCrashes(platform, logs.main)
    this.#followApplication()
  }

  /** Resolves to whether the application is open. A failure is shown and ends the process. */
  async start(): Promise<boolean> {
    const { application, system } = this.platform
    await application.ready()
    try {
      await this.#start()
      return true
    } catch (error) {
      if (this.shutdown.quitPending) return false // the quit stopped what the start waited for
      this.logs.main.line(`[error] ${error instanceof Error ? error.stack : String(error)}`)
      system.showError('Brivalto could not start', errorMessage(error))
      // The failure may come after the service has started, for instance when the window can't
      // open. So the services are stopped first, and trouble in doing so is only logged, because
      // the process has to end with code 1 either way.
      await this.shutdown
        .stopServices()
        .catch((failure) => console.error('Could not stop desktop services', failure))
      application.exit(1)
      return false
    }
  }

  /** The service's address and token now; throws while it isn't ready. */
  get runtime(): ServiceRuntime {
    if (!this.daemon) throw new Error('The daemon is not running')
    return this.daemon.runtime
  }

  /**
   * The labels replace the earlier ones as a whole; a text missing from the new set falls back to
   * its default. The tray builds its menu from the same labels, so it is refreshed too.
   */
  setMenuLabels(labels: MenuLabels) {
    this.menuLabels = labels
    this.platform.menus?.setApplicationMenu(applicationMenuTemplate(labels, this.platform.os))
    this.tray.refreshMenu()
  }

  setKeepAwake(enabled: boolean) {
    if (enabled) {
      // A repeated request keeps the first hold. Taking a second would overwrite the only function
      // that can release the first.
      this.#stopKeepingAwake ??= this.platform.system.keepAwake?.()
      return
    }
    this.#stopKeepingAwake?.()
    // Forgotten after the release, so that the next request takes a new hold.
    this.#stopKeepingAwake = undefined
  }

  /** Never fails: the page that asked has nothing to report a failure to. */
  openInBrowser = (url: string) => {
    this.platform.system
      .openExternal(url)
      .catch((error) => console.warn(`Could not open ${url} in the browser: ${errorMessage(error)}`))
  }

  /** Tells the MCP launcher to wait for the service instead of starting the application once more. */
  async markRunning() {
    const { data } = this.platform.application.folders
    // A mark that can't be set doesn't stop the start; the shutdown then has nothing to clear.
    // `resumeServices` calls this again because stopping has removed the mark.
    this.clearRunningMark = await markExternalMcpApp(data).catch(() => undefined)
  }

  async #start() {
    const { windows } = this.platform
    // Gives the application a menu before any page has sent its texts.
    this.setMenuLabels({})
    windows?.setAppearance('system')
    await this.#startBackgroundRunning()
    const environment = await this.network.start()
    this.gameSignIn = gameSignInIssuer(environment)
    // Passed as a function because the supervisor doesn't exist yet: it needs the origin of these
    // pages. Asking for the runtime before then throws.
    this.pages = await this.platform.serveInterface(() => this.runtime)
    windows?.prepare() // its browser must know where the pages are
    this.games = createGameServices(this)
    const externalMcpLauncher = await this.#installMcpLauncher()
    await this.markRunning()
    // Takes its allowed origins from the pages and its request handlers from the games, so both
    // must be set by now.
    this.daemon = this.#createSupervisor(environment, externalMcpLauncher)
    // The service starts while the pages build, and the window waits for both. If either rejects,
    // the start fails.
    await Promise.all([this.daemon.start(), this.pages.built])
    this.notifications.agent.start()
    await this.updates.load()
    if (this.pages.isDevelopment) await waitForRenderer(this.pages.pageUrl('index.html'))
    // A quit may have come during any wait above and be stopping the services already. Without
    // this the window would open on a service that is going away; `start()` catches the error and
    // returns false without a dialog.
    if (this.shutdown.quitPending) throw new Error('The app is quitting')
    await this.mainWindow.open()
    this.startupComplete = true
    this.updates.startChecks()
  }

  async #startBackgroundRunning() {
    const { os, trays, application } = this.platform
    if (!trays || (os !== 'darwin' && os !== 'win32')) return
    const path = join(application.folders.data, 'background-running.json')
    // On Windows the preference gets a way to create the tray that brings a hidden window back. On
    // macOS it gets none, since the dock does that.
    this.backgroundRunning = new BackgroundRunning(
      path,
      os === 'win32' ? () => this.tray.create(trays) : undefined,
    )
    // A damaged file only warns. The object stays in place, so later calls through the bridge can
    // report what is wrong.
    await this.backgroundRunning
      .initialize()
      .catch((error) => console.warn('Background running is unavailable', error))
  }

  /** Without it, only agents outside the application can't connect. */
  async #installMcpLauncher() {
    const { application, os } = this.platform
    const { folders, scriptEnvironment, startScript } = application
    return installExternalMcpLauncher({
      binDirectory: join(folders.userData, 'bin'),
      executable: process.execPath,
      scriptEnvironment,
      entry: launcherEntry(folders),
      dataDirectory: folders.data,
      appPath: startScript,
      platform: os,
    }).catch((error: unknown) => {
      console.warn('Could not install the Brivalto MCP launcher', error)
      return undefined
    })
  }

  #createSupervisor(
    environment: Record<string, string | undefined>,
    externalMcpLauncher: LauncherCommand | undefined,
  ) {
    const { application } = this.platform
    // The token is new for each supervisor: 32 random bytes become 43 base64url characters. In
    // `environment` the script's variables come last and win over equal names. The first game that
    // has a handler supplies it, and the function is passed without its game, so a handler must
    // not rely on `this`.
    return new DaemonSupervisor({
      ...serviceFolders(application, this.platform.os),
      safeMode: application.args.includes('--safe-mode'),
      externalMcpLauncher,
      token: randomBytes(32).toString('base64url'),
      allowedOrigins: [this.pages.origin],
      pluginFrameAncestors: [this.pages.frameAncestor],
      environment: { ...environment, ...application.scriptEnvironment },
      resolveSystemProxy: this.network.resolveSystemProxy,
      development: this.pages.isDevelopment,
      healthTimeoutMs: HEALTH_TIMEOUT,
      log: this.logs.daemon,
      echo: this.pages.isDevelopment,
      handlePlaytestRequest: this.games.find((game) => game.handlePlaytestRequest)?.handlePlaytestRequest,
      handleBrowserRequest: this.games.find((game) => game.handleBrowserRequest)?.handleBrowserRequest,
      onState: (state) => this.#onState(state),
    })
  }

  #onState(state: RuntimeServiceState) {
    this.logs.main.line(runtimeStateLine(state))
    // Any state but `ready` counts, including those before the service is first ready. A game must
    // therefore accept `serviceLost` several times in a row.
    if (state.status !== 'ready') for (const game of this.games) game.serviceLost?.()
    // The state holds the token, so no other window gets it.
    this.mainWindow.send('brivalto:runtime-state', state)
    // A plain tab isn't told, and the terminal is all that its user has.
    if (state.status === 'error' && this.startupComplete && !this.mainWindow.current) {
      // Only the first line of the error is printed, so a long stack doesn't bury the path to the
      // logs.
      console.error(
        `${state.error?.split('\n')[0]}\nThe whole log is in ${this.platform.application.folders.logs}`,
      )
    }
  }

  #followApplication() {
    const { application, os, trays } = this.platform
    // A refused quit isn't lost: `Shutdown` saves, stops the services and quits again, and this
    // then answers true.
    application.allowsQuit = () => this.shutdown.allowsQuit()
    application.on('activated', () => {
      if (this.shutdown.quitPending) this.shutdown.openAgain()
      else void this.mainWindow.show()
    })
    application.on('all-windows-closed', () => {
      // Without trays the application ends with its last window even on macOS, unless background
      // running is enabled.
      const staysInDock = os === 'darwin' && trays !== undefined
      if (!staysInDock && !this.backgroundRunning?.enabled) application.quit()
    })
    application.on('windows-lost', (reason) => {
      if (this.startupComplete && !this.shutdown.quitPending) void this.platform.showInTab?.(reason)
    })
    application.on('quit-forced', () => void this.shutdown.force())
    // Waits for `will-quit` because an earlier quit can still be cancelled, and the tray must then
    // still be there.
    application.on('will-quit', () => this.backgroundRunning?.dispose())
  }
}
