/*
 * Keeps one current main window and ties it to the shell around it. `open` creates the window,
 * wires its events and then loads the page; what belongs to that window sits in one `Opened`
 * record, which the event handlers hold on to, while `#opened` names the current one. `#opening`
 * is set until loading ends and marks the time when the page can't answer a save. Closing passes
 * through `#allowsClose`, which saves, hides or lets go, and `#closed` then clears the record. A
 * dead page goes through `#recover`.
 */
import { setTimeout as delay } from 'node:timers/promises'
import { errorMessage } from '#shared/core/error-message.ts'
import type { ServiceRuntime } from '#shared/core/runtime-service.ts'
import type { BridgeMessages, MessageChannel } from '#shared/desktop/channels.ts'
import { rendererConsoleLines } from '../logs/log-lines.ts'
import type { Windows } from '../platform/index.ts'
import type { ProcessExit, Window } from '../platform/window.ts'
import type { Shell } from '../shell.ts'
import { defaultWindowBounds } from './bounds.ts'
import { RendererCloseRequest } from './close-request.ts'
import { RendererCrashRecovery } from './crash-recovery.ts'
import { guardMainWindow } from './guards.ts'
import { installZoomShortcuts, windowContextMenuTemplate } from './menus.ts'

const CRASH_DETAIL = 'Reason: {{reason}} (exit code {{exitCode}}). Reload to try again, or close the window.'

/** What lives as long as one main window. */
interface Opened {
  window: Window
  rendererClose: RendererCloseRequest
  crashes: RendererCrashRecovery
  /** The origins that the Library may show in frames. */
  embeddedOrigins: Set<string>
}

/** The main window through its lives: it may close and open again while the shell runs. */
export class MainWindow {
  #shell: Shell
  #opened: Opened | undefined
  #opening: Promise<void> | undefined

  constructor(shell: Shell) {
    this.#shell = shell
  }

  get current(): Window | undefined {
    return this.#opened?.window
  }

  /** Dropped while there is no window. */
  send<Channel extends MessageChannel>(channel: Channel, ...data: BridgeMessages[Channel]) {
    this.current?.send(channel, ...data)
  }

  /** Resolves once the interface has loaded, or has gone to a plain tab because no window can be made. */
  open(): Promise<void> {
    // Calls that overlap share one attempt, and clearing it also after a failure lets the next
    // call try again. It doesn't look for an existing window; `show` does that before calling.
    return (this.#opening ??= this.#open().finally(() => (this.#opening = undefined)))
  }

  /** Brings the window forward, and opens it first if there is none. Does nothing during the start and the exit. */
  async show(): Promise<void> {
    const { startupComplete, shutdown, platform } = this.#shell
    if (!startupComplete || shutdown.quitting) return
    try {
      if (!this.current) await this.open()
      this.current?.bringForward()
    } catch (error) {
      console.error(error)
      platform.system.showError('Brivalto could not open a window', errorMessage(error))
    }
  }

  /** Asks the page to save its pending edits; rejects with its error. */
  async save(): Promise<void> {
    // Without a window, with a crashed page or during loading nobody could answer, so this
    // resolves at once instead of waiting for the save timeout.
    if (this.#opened && !this.#opened.window.page.isCrashed && !this.#opening)
      await this.#opened.rendererClose.request()
  }

  /** The page's answer to that. */
  saved(id: number, error: string | undefined) {
    this.#opened?.rendererClose.complete(id, error)
  }

  allowEmbed(origin: string) {
    this.#opened?.embeddedOrigins.add(origin)
  }

  async #open() {
    const { platform, pages, runtime } = this.#shell
    if (!platform.windows) return await platform.showInTab?.()
    const pageUrl = pages.pageUrl('index.html')
    let window: Window
    try {
      window = await this.#create(platform.windows, pageUrl, runtime)
    } catch (error) {
      // A plain tab is the fallback for a window that can't be made, except during a pending quit
      // or where the platform has no tabs; then the caller gets the error.
      if (!platform.showInTab || this.#shell.shutdown.quitPending) throw error
      return await platform.showInTab(errorMessage(error))
    }
    // Handlers and navigation rules are set before loading, so the first navigation and an early
    // crash already meet them.
    this.#wire(window, pageUrl, runtime)
    await window.page.load(pageUrl).catch((error) => {
      if (!window.page.isClosed) throw error // closing it while it loads is no failure
    })
  }

  async #create(windows: Windows, pageUrl: string, { url, token }: ServiceRuntime) {
    const { bridge, platform } = this.#shell
    const facts = {
      url,
      token,
      platform: platform.os,
      integratedTitleBar: windows.hasIntegratedTitleBar,
      channels: bridge.channels,
    }
    return await windows.create({
      ...defaultWindowBounds(await windows.workArea()),
      integratedTitleBar: true,
      bridge: { pageUrl, facts, call: (channel, args, isTrusted) => bridge.call(channel, args, isTrusted) },
    })
  }

  #wire(window: Window, pageUrl: string, runtime: ServiceRuntime) {
    const shell = this.#shell
    const { logs, platform, games, notifications, updates } = shell
    const { page } = window
    const opened: Opened = {
      window,
      rendererClose: new RendererCloseRequest(
        (id) => window.send('brivalto:prepare-close', id),
        (id, error) => window.send('brivalto:cancel-close', id, error),
      ),
      crashes: new RendererCrashRecovery(),
      embeddedOrigins: new Set(),
    }
    // Set before the page loads, so `send` and `current` work during loading.
    this.#opened = opened
    let { pluginUiUrl } = runtime
    guardMainWindow(page, {
      pageUrl,
      embeddedOrigins: opened.embeddedOrigins,
      // Follows a restart to its new port, and keeps the last one while no service is ready.
      pluginUiOrigin: () => (pluginUiUrl = shell.daemon?.state().runtime?.pluginUiUrl ?? pluginUiUrl),
      gameSignInIssuer: shell.gameSignIn,
      openInBrowser: shell.openInBrowser,
    })
    installZoomShortcuts(page, platform.os)
    shell.badges.showWaitingOverlay()

    page.on('console', (message) =>
      rendererConsoleLines(message, logs.redact).forEach((line) => logs.main.line(line)),
    )
    page.on('document-changed', () => games.forEach((game) => game.mainDocumentChanged?.()))
    page.on('process-gone', (exit) => this.#recover(opened, exit))
    page.on('context-menu', (click) => {
      const actions = {
        openLink: shell.openInBrowser,
        copy: (text: string) => platform.clipboard?.writeText(text),
      }
      const items = windowContextMenuTemplate(click, shell.menuLabels, actions)
      if (items.length > 0) platform.menus?.popUp(items, window)
    })
    window.on('shown', () => updates.onFocus())
    window.on('placed', () => games.forEach((game) => game.mainWindowPlaced?.()))
    window.on('maximized-changed', (maximized) => {
      if (platform.os === 'win32') window.send('brivalto:window-state', { maximized })
    })
    window.on('focused', () => {
      updates.onFocus()
      if (platform.os !== 'darwin') window.frame?.flash(false)
      notifications.agent.focusChanged()
    })
    window.once('closed', () => this.#closed(opened))
    window.allowsClose = () => this.#allowsClose(opened)
  }

  #allowsClose({ window, rendererClose }: Opened) {
    const { shutdown, backgroundRunning, notifications } = this.#shell
    // A page that is still loading has nothing to save, and nobody to answer.
    if (shutdown.quitting || window.page.isCrashed || this.#opening) return true
    // Running in the background turns a close into hiding, but not when a quit is pending, which
    // goes on to the save below.
    if (backgroundRunning?.enabled && !shutdown.quitPending) {
      window.frame?.hide()
      notifications.agent.focusChanged()
      return false
    }
    // The answer comes later than this method can return, so the close is refused now and the page
    // is destroyed once saved. A close that meets a save in progress shares its promise.
    rendererClose.request().then(
      () => {
        // While a quit is pending or running, the window is left to the shutdown.
        if (!shutdown.quitPending && !shutdown.quitting) window.page.destroy()
      },
      () => {}, // the page shows why it stays
    )
    return false
  }

  #closed(opened: Opened) {
    const shell = this.#shell
    opened.rendererClose.abandon()
    // A late event from an earlier window must not clear the state of a newer one.
    if (this.#opened === opened) {
      this.#opened = undefined
      shell.notifications.agent.setView(null)
      shell.setKeepAwake(false)
    }
    for (const game of shell.games) game.mainWindowClosed?.()
  }

  #recover(opened: Opened, exit: ProcessExit) {
    const { games, shutdown, logs } = this.#shell
    const { page } = opened.window
    for (const game of games) game.mainPageGone?.()
    // This counts a waiting save as done, so a close or quit that depends on it goes on instead of
    // running into the timeout.
    opened.rendererClose.abandon()
    if (shutdown.quitting || page.isClosed) return
    // Two crashes within a minute are reloaded and a third asks. At 0, 20 and 50 seconds the third
    // prompts; at 0, 20 and 90 both earlier ones have expired, so the page reloads.
    const action = opened.crashes.record(exit.reason)
    if (action === 'ignore') return

    logs.main.line(`Main window renderer stopped (${exit.reason}, exit code ${exit.exitCode}).`)
    if (action === 'reload') {
      logs.main.line('Reloading main window after renderer exit.')
      return page.reload()
    }
    logs.main.line('Main window renderer stopped repeatedly; asking before reloading.')
    this.#askToReload(opened, exit).catch(() => {}) // without the dialog the window can still be closed
  }

  async #askToReload({ window, crashes }: Opened, { reason, exitCode }: ProcessExit) {
    const { platform, shutdown, menuLabels: labels } = this.#shell
    const detail = labels.crashDetail ?? CRASH_DETAIL
    const answer = await platform.windows?.showMessage(
      {
        type: 'error',
        title: 'Brivalto',
        message: labels.crashed ?? 'The Brivalto window stopped unexpectedly.',
        detail: detail.replace('{{reason}}', reason).replace('{{exitCode}}', String(exitCode)),
        buttons: [labels.reload ?? 'Reload', labels.close ?? 'Close'],
        cancelId: 1,
      },
      window,
    )
    // The dialog may stay open for long, so a quit or close in the meantime is looked for again.
    if (shutdown.quitting || window.page.isClosed) return
    // Only button 0 reloads: dismissing the dialog gives `cancelId` 1 and closes the window, as
    // Close does.
    if (answer !== 0) return window.page.destroy()
    // Forgets the counted crashes, so the next one is reloaded without asking; otherwise it could
    // bring the dialog straight back.
    crashes.reset()
    window.page.reload()
  }
}

/** Waits for the development server, which may still be starting. */
export async function waitForRenderer(url: string, timeout = 15_000): Promise<void> {
  const deadline = Date.now() + timeout
  // The deadline is tested only between attempts. One attempt takes up to 500 ms plus the 100 ms
  // pause, so the error can come about 600 ms late.
  while (Date.now() < deadline) {
    // A refused connection, a timeout and an error status all count as not ready yet.
    const response = await fetch(url, { signal: AbortSignal.timeout(500) }).catch(() => undefined)
    if (response?.ok) return
    await delay(100)
  }
  throw new Error(`Renderer did not become ready within ${timeout}ms`)
}
