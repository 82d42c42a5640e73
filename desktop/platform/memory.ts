/*
 * Plays the desktop platform for tests, without real windows or system calls. createMemoryPlatform
 * returns two sides of one state: the code under test uses `platform`, while the test reads from
 * `world` what was asked for and sets there what comes back, such as `answer`, `choice` or
 * `updates.failure`. Closing a window starts at its page, whose "closed" event reaches first the
 * window and then the application. Most state lies in public fields, so a test can look at it or
 * change it directly.
 */
import { EventEmitter } from 'node:events'
import type { DesktopBridge, WindowArea } from '#shared/desktop/bridge.ts'
import type { BridgeMessages, MessageChannel } from '#shared/desktop/channels.ts'
import { createBridge } from '#shared/desktop/create-bridge.ts'
import type { DevToolsSession } from './devtools.ts'
import type {
  Application,
  ApplicationEvents,
  MenuItem,
  MessageDialog,
  NotificationHandlers,
  Platform,
  Tray,
  UpdateLibrary,
  UpdateLibraryEvents,
} from './index.ts'
import type {
  Bitmap,
  Frame,
  KeyPress,
  Page,
  PageEvents,
  ProcessExit,
  View,
  Window,
  WindowEvents,
  WindowFrame,
  WindowOptions,
} from './window.ts'

/**
 * The top-level name "test" is reserved, so this address can't belong to a real site.
 */
const ORIGIN = 'http://interface.test'

/** A platform with every ability and no screen. A test acts as the person and the system through `world`. */
export function createMemoryPlatform(
  os: NodeJS.Platform,
  folders: Application['folders'],
  environment: Application['environment'] = {},
) {
  const application = new MemoryApplication(folders, environment)
  const world = {
    application,
    windows: [] as MemoryWindow[],
    views: [] as MemoryView[],
    /** What the system was asked to do, in order: "reveal /a/b". */
    done: [] as string[],
    dialogs: [] as MessageDialog[],
    /** The button that the person presses in a dialog. */
    answer: 0,
    /** What they pick in a file or folder dialog. */
    choice: undefined as string | undefined,
    notifications: [] as ({ title: string; body: string; isClosed: boolean } & NotificationHandlers)[],
    badge: 0,
    tray: undefined as MemoryTray | undefined,
    menu: [] as MenuItem[],
    clipboard: new Map<string, Buffer>(),
    processes: new EventEmitter<{ gone: [ProcessExit & { type: string }] }>(),
    updates: new MemoryUpdateLibrary(),
  }
  // Makes an operation that notes itself and then succeeds: `trash` called with "/tmp/x" adds
  // "trash /tmp/x" to `done`.
  const record = (action: string) => async (target: string) => void world.done.push(`${action} ${target}`)
  const platform: Platform = {
    os,
    application,
    system: {
      openExternal: record('link'),
      openPath: record('open'),
      reveal: record('reveal'),
      trash: record('trash'),
      // One scheme has an application and all others have none, so a test can reach both outcomes.
      handlesScheme: async (scheme) => scheme === 'zed',
      keepAwake() {
        world.done.push('stay awake')
        // Every call is noted, also a repeated one, so a test can see whether the lock was
        // released exactly once.
        return () => world.done.push('may sleep')
      },
      showError: (title, message) => world.done.push(`${title}: ${message}`),
    },
    network: { setProxy: async () => {} },
    serveInterface: async () => ({
      pageUrl: (fileName) => `${ORIGIN}/${fileName}`,
      origin: ORIGIN,
      frameAncestor: ORIGIN,
      isDevelopment: false,
      built: Promise.resolve(),
    }),
    windows: {
      hasIntegratedTitleBar: os !== 'linux',
      prepare() {},
      workArea: async () => ({ x: 0, y: 0, width: 1280, height: 800 }),
      async create(options) {
        const window = new MemoryWindow(options)
        world.windows.push(window)
        // With two windows open, closing the first emits nothing, and closing the second emits
        // "all-windows-closed". The window's own "closed" comes before that, because its
        // constructor began to listen earlier.
        window.page.once('closed', () => {
          if (world.windows.every(({ page }) => page.isClosed)) application.emit('all-windows-closed')
        })
        return window
      },
      // push returns the new length, so one less is the index of the view just added: the third
      // push returns 3 and gives views[2].
      createView: () => world.views[world.views.push(new MemoryView()) - 1]!,
      setAppearance() {},
      async showMessage(message) {
        // The dialog is answered as soon as it is shown, so a test has to set `answer` beforehand.
        world.dialogs.push(message)
        return world.answer
      },
      chooseFolder: async () => world.choice,
      chooseSaveFile: async () => world.choice,
    },
    notifications: {
      show(content, handlers) {
        // The handlers lie in the record itself, so a test acts as the person with
        // `notifications[0].clicked()`. Closing only sets the flag and leaves the record in the
        // list.
        const notification = { ...content, ...handlers, isClosed: false }
        world.notifications.push(notification)
        return { close: () => (notification.isClosed = true) }
      },
    },
    badges: { setCount: (count) => (world.badge = count), bounceDock: () => world.done.push('bounce') },
    trays: {
      // A fully transparent picture of 16 by 16 pixels at four bytes each, 1024 bytes in all.
      loadIcon: async () => ({ width: 16, height: 16, scaleFactor: 1, pixels: Buffer.alloc(16 * 16 * 4) }),
      create: () => (world.tray = new MemoryTray()),
    },
    menus: { setApplicationMenu: (items) => (world.menu = items), popUp: (items) => (world.menu = items) },
    clipboard: {
      async readFirst(formats) {
        // The caller's order decides, not the clipboard's: asked for "image/png" and then
        // "text/plain", with both present, it gives the picture.
        const format = formats.find((name) => world.clipboard.has(name))
        return format ? { format, bytes: world.clipboard.get(format)! } : undefined
      },
      writeText: (text) => world.clipboard.set('text/plain', Buffer.from(text)),
    },
    gpu: {
      disable: () => world.done.push('GPU off'),
      // A test lets a process die by emitting "gone" on `world.processes`.
      onProcessGone: (listener) => world.processes.on('gone', listener),
    },
    loadUpdateLibrary: async () => world.updates,
    startCrashReporter: async () => ({ setEnabled() {} }),
  }
  return { platform, world }
}

class MemoryApplication extends EventEmitter<ApplicationEvents> implements Application {
  readonly version = '1.0.0'
  readonly versions = {}
  readonly args = []
  readonly scriptEnvironment = {}
  readonly folders: Application['folders']
  readonly environment: Application['environment']
  allowsQuit = () => true
  relaunches = false
  exitCode: number | undefined

  constructor(folders: Application['folders'], environment: Application['environment']) {
    super()
    this.folders = folders
    this.environment = environment
  }

  takeInstanceLock = async () => true
  ready = async () => {}
  relaunch = () => (this.relaunches = true)
  exit = (code: number) => (this.exitCode = code)

  quit() {
    // A refused quit leaves no trace, neither an event nor an exit code. Otherwise "will-quit"
    // comes first, so its listeners run before exitCode becomes 0.
    if (!this.allowsQuit()) return
    this.emit('will-quit')
    this.exit(0)
  }
}

export class MemoryPage extends EventEmitter<PageEvents> implements Page {
  /**
   * Sending rejects, so callers have to cope without DevTools. `on` takes a listener that is never
   * called, and returns a function that does nothing.
   */
  readonly devtools: DevToolsSession = {
    send: () => Promise.reject(new Error('A page in memory has no DevTools.')),
    on: () => () => {},
  }
  url = ''
  isCrashed = false
  isClosed = false
  zoomLevel = 0
  isMuted = false
  frames: Frame[] = []
  allowsNavigation: Page['allowsNavigation'] = () => true
  decidePopup: Page['decidePopup'] = () => undefined
  /** Stands for the page's scripts. */
  run: Page['run'] = async () => undefined
  /**
   * Looks up `run` at each call, so a test that replaces it also decides what isolated scripts
   * return. By default that is undefined, with which leaveLocks resolves to false.
   */
  runIsolated: Page['run'] = (expression) => this.run(expression)
  /** The picture is the area as JSON. */
  capture = async (area: WindowArea) => new TextEncoder().encode(JSON.stringify(area))
  captureJpeg = async (quality: number) => new TextEncoder().encode(`JPEG ${quality}`)
  childFrames = () => this.frames
  forEachSession = async () => {}
  setMuted = (muted: boolean) => (this.isMuted = muted)
  zoomBy = (levels: number) => (this.zoomLevel += levels)

  /**
   * Reacts to the "key-down" events that a test emits. The key isn't held back from other
   * listeners.
   */
  async reserveShortcut(matches: (key: KeyPress) => boolean, pressed: () => void) {
    this.on('key-down', (key) => matches(key) && pressed())
  }

  async watchPresses(pressed: () => void) {
    this.on('key-down', pressed)
  }

  /**
   * Doesn't ask allowsNavigation; a test that wants the hook's answer calls it itself.
   */
  async load(url: string) {
    this.url = url
    this.reload()
  }

  reload() {
    this.isCrashed = false
    this.emit('document-changed')
  }

  /**
   * The flag is set before the event, because listeners count the pages that are still open. The
   * early return keeps "closed" to one emission per page.
   */
  destroy() {
    if (this.isClosed) return
    this.isClosed = true
    this.emit('closed')
  }
}

export class MemoryWindow extends EventEmitter<WindowEvents> implements Window {
  readonly page = new MemoryPage()
  readonly options: WindowOptions
  /** What the page's scripts would see. */
  readonly bridge: DesktopBridge | undefined
  isVisible = true
  isFocused = false
  isMaximized = false
  isFlashing = false
  overlay: string | undefined
  title: string | undefined
  allowsClose = () => true
  readonly frame: WindowFrame = {
    hide: () => (this.isVisible = this.isFocused = false),
    minimize: () => (this.isFocused = false),
    isMaximized: () => this.isMaximized,
    // The inner assignment stores the value before the event carries it. The event also comes when
    // nothing has changed.
    setMaximized: (maximized) => this.emit('maximized-changed', (this.isMaximized = maximized)),
    // Asks allowsClose as the native window does. A test that calls page.destroy() itself goes
    // past the question.
    requestClose: () => this.allowsClose() && this.page.destroy(),
    flash: (flashing) => (this.isFlashing = flashing),
    // The description is kept only together with an image; without one the overlay becomes
    // undefined.
    setOverlay: (image, description) => (this.overlay = image && description),
  }
  #messages = new EventEmitter()

  constructor(options: WindowOptions) {
    super()
    const endpoint = options.bridge
    this.options = options
    this.page.once('closed', () => this.emit('closed'))
    // Uses the same createBridge as the preload script, but calls the endpoint directly. The
    // `true` marks each call as trusted, so refusals can't be tried out this way, and errors
    // arrive as the endpoint threw them.
    this.bridge =
      endpoint &&
      createBridge(endpoint.facts, {
        invoke: (channel, args) => endpoint.call(channel, args, true),
        listen: (channel, listener) => {
          this.#messages.on(channel, listener)
          return () => this.#messages.off(channel, listener)
        },
      })
  }

  contentSize = async () => ({ width: this.options.width, height: this.options.height })

  setTitle = (title: string) => (this.title = title)

  bringForward() {
    this.isVisible = this.isFocused = true
    this.emit('shown')
    this.emit('focused')
  }

  /**
   * Unlike ElectronWindow, this doesn't look at the page's address. Without a bridge nobody
   * listens and the message is lost.
   */
  send<Channel extends MessageChannel>(channel: Channel, ...data: BridgeMessages[Channel]) {
    this.#messages.emit(channel, ...data)
  }
}

export class MemoryView implements View {
  readonly page = new MemoryPage()
  window: MemoryWindow | undefined
  bounds: WindowArea | undefined
  isVisible = false
  setBounds = (bounds: WindowArea) => (this.bounds = bounds)
  setVisible = (visible: boolean) => (this.isVisible = visible)
  focus() {}

  moveTo(window: Window | undefined) {
    this.window = window as MemoryWindow | undefined
    if (!this.window) return undefined
    const { options, page, isVisible } = this.window
    // The size is the one the window was created with. Each zoom level is a factor of 1.2, as in
    // Electron: level 0 gives 1, level 2 gives 1.44.
    return {
      size: { width: options.width, height: options.height },
      zoomFactor: 1.2 ** page.zoomLevel,
      isOnScreen: isVisible,
    }
  }
}

class MemoryTray implements Tray {
  image: Bitmap | undefined
  toolTip = ''
  menu: MenuItem[] = []
  isDestroyed = false
  setImage = (image: Bitmap | undefined) => (this.image = image)
  setToolTip = (text: string) => (this.toolTip = text)
  setMenu = (items: MenuItem[]) => (this.menu = items)
  /**
   * Only sets the flag. The tray stays in `world.tray`, where a test can check it.
   */
  destroy = () => (this.isDestroyed = true)
}

/** Behaves as the real library does: a failure is both an event and a rejection. */
class MemoryUpdateLibrary extends EventEmitter<UpdateLibraryEvents> implements UpdateLibrary {
  /** The feed's newer release. */
  version: string | undefined
  /**
   * Once set, every later step fails with it until the test clears it.
   */
  failure: Error | undefined
  installsOnQuit = false
  steps: string[] = []
  setInstallOnQuit = (install: boolean) => (this.installsOnQuit = install)

  async checkForUpdates() {
    this.emit('checking-for-update')
    await this.#step('check')
    if (this.version) this.emit('update-available', { version: this.version, releaseNotes: ' New things ' })
    else this.emit('update-not-available')
  }

  async downloadUpdate() {
    await this.#step(`download ${this.version}`)
    // Not a whole number, so code that shows the percentage has to deal with the fraction.
    this.emit('download-progress', { percent: 49.6 })
    this.emit('update-downloaded', { version: this.version! })
  }

  quitAndInstall() {
    this.#step('install').catch(() => {}) // the installer tells only by the event
  }

  /**
   * Notes the step first, so failed ones are listed too. The pause lets a caller attach its
   * handlers before the outcome, and a `failure` set right after the call still counts. The throw
   * keeps the calling method from emitting its success events. Without an "error" listener, emit
   * throws the failure itself, which ends the same way.
   */
  async #step(name: string) {
    this.steps.push(name)
    await Promise.resolve()
    if (!this.failure) return
    this.emit('error', this.failure)
    throw this.failure
  }
}
