/*
 * Provides the application's windows and dialogs through Electron's BrowserWindow, and serves the
 * bridge to a window's page. Each native window is wrapped in an ElectronWindow, and nativeWindow
 * takes it out again wherever Electron needs one, such as the parent of a dialog. A window with a
 * bridge endpoint answers over its page's own ipc and checks on every message who is asking.
 * Popups that a page may open become ElectronWindows as well, but get no endpoint.
 */
import { EventEmitter } from 'node:events'
import { join } from 'node:path'
import {
  app,
  BrowserWindow,
  dialog,
  nativeImage,
  nativeTheme,
  screen,
  type BrowserWindowConstructorOptions,
  type WebFrameMain,
} from 'electron'
import { errorMessage } from '#shared/core/error-message.ts'
import type { BridgeMessages, MessageChannel } from '#shared/desktop/channels.ts'
import { ROOT } from '../checkout-folders.ts'
import type { Windows } from '../index.ts'
import {
  withoutFragment,
  type AllowedPopup,
  type Bitmap,
  type BridgeEndpoint,
  type Window,
  type WindowEvents,
  type WindowFrame,
  type WindowOptions,
} from '../window.ts'
import { ElectronPage, SANDBOXED } from './page.ts'
import { ElectronView } from './view.ts'

/**
 * A platform without an entry keeps its ordinary title bar: hasIntegratedTitleBar is then false,
 * and constructorOptions spreads nothing.
 */
const INTEGRATED_TITLE_BARS: Partial<Record<NodeJS.Platform, BrowserWindowConstructorOptions>> = {
  darwin: {
    titleBarStyle: 'hiddenInset',
    // The circles start 2 px inside their box: this centres them in the page's 42 px title bar, 15 px from both edges.
    trafficLightPosition: { x: 13, y: 13 },
    backgroundColor: '#00000000',
    transparent: true,
    vibrancy: 'sidebar',
    visualEffectState: 'active',
  },
  win32: { titleBarStyle: 'hidden' },
}

export const electronWindows: Windows = {
  hasIntegratedTitleBar: process.platform in INTEGRATED_TITLE_BARS,
  prepare() {},
  async workArea(near) {
    const display = near
      ? screen.getDisplayMatching(nativeWindow(near).getBounds())
      : screen.getDisplayNearestPoint(screen.getCursorScreenPoint())
    return display.workArea
  },
  createView() {
    const view = new ElectronView(nativeWindow)
    guardPopups(view.page)
    return view
  },
  async create(options) {
    // `show: false` stands after the spread so that no option can undo it. The window appears at
    // its page's first paint, so it stays hidden until the caller has loaded something.
    const native = new BrowserWindow({ ...constructorOptions(options), show: false })
    native.once('ready-to-show', () => native.show())
    return new ElectronWindow(native, options.bridge)
  },
  setAppearance: (appearance) => void (nativeTheme.themeSource = appearance),
  async showMessage(message, parent) {
    const options = { ...message, defaultId: 0 }
    return (
      await (parent ? dialog.showMessageBox(nativeWindow(parent), options) : dialog.showMessageBox(options))
    ).response
  },
  async chooseFolder({ title, buttonLabel, canCreate }, parent) {
    // "createDirectory" only has an effect on macOS, where it lets the person make a new folder
    // inside the dialog.
    const properties = canCreate
      ? (['openDirectory', 'createDirectory'] as const)
      : (['openDirectory'] as const)
    // A cancelled dialog gives an empty list, so the first element is then undefined.
    return (
      await dialog.showOpenDialog(nativeWindow(parent), { title, buttonLabel, properties: [...properties] })
    ).filePaths[0]
  },
  async chooseSaveFile(suggestedName, parent) {
    const defaultPath = join(app.getPath('downloads'), suggestedName)
    const { canceled, filePath } = await dialog.showSaveDialog(nativeWindow(parent), { defaultPath })
    return canceled ? undefined : filePath
  },
}

/**
 * The cast holds because the windows handed out here are ElectronWindows. A window from another
 * platform would pass the type check and yield undefined.
 */
export function nativeWindow(window: Window): BrowserWindow {
  return (window as ElectronWindow).native
}

/**
 * What is left after taking out `pixels` (width, height and scale factor) is just what
 * createFromBitmap expects as options.
 */
export function toNativeImage({ pixels, ...size }: Bitmap) {
  return nativeImage.createFromBitmap(pixels, size)
}

function constructorOptions({
  bridge,
  integratedTitleBar,
  ...bounds
}: WindowOptions): BrowserWindowConstructorOptions {
  // The order decides. The title bar's entry comes after backgroundColor, so on macOS its
  // '#00000000' replaces the colour, which the transparent window needs. The entry for Windows
  // names no colour, so there the given or default one stays. Spreading `false` or `undefined`
  // adds nothing.
  return {
    ...bounds,
    icon: join(ROOT, 'resources', 'icon', process.platform === 'win32' ? 'icon.ico' : 'icon.png'),
    backgroundColor: bounds.backgroundColor ?? (nativeTheme.shouldUseDarkColors ? '#171717' : '#ffffff'),
    ...(integratedTitleBar && INTEGRATED_TITLE_BARS[process.platform]),
    webPreferences: {
      ...SANDBOXED,
      ...(bridge && { preload: join(ROOT, 'dist', 'electron', 'preload.cjs') }),
    },
  }
}

class ElectronWindow extends EventEmitter<WindowEvents> implements Window {
  readonly native: BrowserWindow
  readonly page: ElectronPage
  readonly frame: WindowFrame
  allowsClose = () => true
  #bridge: BridgeEndpoint | undefined

  constructor(native: BrowserWindow, bridge?: BridgeEndpoint) {
    super()
    this.native = native
    this.page = new ElectronPage(native.webContents, native)
    this.#bridge = bridge
    this.frame = {
      hide: () => native.hide(),
      minimize: () => native.minimize(),
      isMaximized: () => native.isMaximized(),
      setMaximized: (maximized) => (maximized ? native.maximize() : native.unmaximize()),
      requestClose: () => native.close(),
      flash: (flashing) => native.flashFrame(flashing),
      setOverlay: (image, description) =>
        native.setOverlayIcon(image ? toNativeImage(image) : null, description),
    }
    this.#forwardEvents()
    guardPopups(this.page, native)
    // A window without an endpoint, such as a popup, ends here: it gets no message handlers and
    // keeps the page's own permission rule.
    if (!bridge) return
    this.#serve(bridge)
    // The interface itself may notify and use the clipboard; the games in its frames stay limited.
    const allowsGame = this.page.allowsPermission
    this.page.allowsPermission = (request) => request.isMainFrame || allowsGame(request)
  }

  get isVisible() {
    return !this.page.isClosed && this.native.isVisible()
  }

  get isFocused() {
    return !this.page.isClosed && this.native.isFocused()
  }

  bringForward() {
    if (this.native.isMinimized()) this.native.restore()
    this.native.show()
    this.native.focus()
  }

  /**
   * In the page's own pixels, which grow with the zoom: at a factor of 1.25, a content area of
   * 1000 by 700 gives 800 by 560.
   */
  async contentSize() {
    const { width, height } = this.native.getContentBounds()
    const zoom = this.native.webContents.getZoomFactor()
    return { width: Math.round(width / zoom), height: Math.round(height / zoom) }
  }

  /**
   * Without preventDefault, Electron would replace the title by the document's at its next change.
   * The old listeners are removed so that repeated calls don't add up, which also drops any other
   * listener for this event on the window.
   */
  setTitle(title: string) {
    this.native
      .removeAllListeners('page-title-updated')
      .on('page-title-updated', (event) => event.preventDefault())
    this.native.setTitle(title)
  }

  send<Channel extends MessageChannel>(channel: Channel, ...data: BridgeMessages[Channel]) {
    // The message is dropped silently when the page has closed, when it shows another address, or
    // when the window has no bridge. A changed fragment doesn't matter.
    if (!this.page.isClosed && withoutFragment(this.page.url) === this.#bridge?.pageUrl)
      this.native.webContents.send(channel, ...data)
  }

  #forwardEvents() {
    // One signal for whatever changes the window's size or whether it is on screen, the facts that
    // ElectronView's moveTo reports. On "show" it comes before "shown", because its listener is
    // added first.
    const placed = () => this.emit('placed')
    this.native
      .on('show', placed)
      .on('hide', placed)
      .on('minimize', placed)
      .on('restore', placed)
      .on('resize', placed)
    this.native.on('show', () => this.emit('shown')).on('focus', () => this.emit('focused'))
    this.native.on('maximize', () => this.emit('maximized-changed', true))
    this.native.on('unmaximize', () => this.emit('maximized-changed', false))
    this.native.once('closed', () => this.emit('closed'))
    // Covers the title bar's button as well as requestClose, since both raise "close". A native
    // destroy() skips this event and so can't be refused.
    this.native.on('close', (event) => {
      if (!this.allowsClose()) event.preventDefault()
    })
  }

  #serve(bridge: BridgeEndpoint) {
    const { webContents } = this.native
    // Worked out anew for each message, because the page may have navigated since the last one. A
    // frame inside the page fails the comparison with mainFrame, and so does `null`, which
    // Electron gives when the sending frame is already gone.
    const isTrusted = (frame: WebFrameMain | null) =>
      !this.page.isClosed && frame === webContents.mainFrame && withoutFragment(frame.url) === bridge.pageUrl
    // The preload script waits in sendSync, which holds up the page until returnValue is set. So
    // it is set at once in either case, with null as the refusal.
    webContents.ipc.on('brivalto:desktop-runtime', (event) => {
      event.returnValue = isTrusted(event.senderFrame) ? bridge.facts : null
    })
    // Calls from other frames reach the endpoint too; it learns from the third argument whether to
    // trust them. The preload script unpacks the answer, returning `value` or throwing `error` as
    // a new Error.
    for (const channel of bridge.facts.channels) {
      // As a value: Electron would put words of its own before a thrown error's message.
      webContents.ipc.handle(channel, (event, ...args: unknown[]) =>
        bridge.call(channel, args, isTrusted(event.senderFrame)).then(
          (value) => ({ value }),
          (error: unknown) => ({ error: errorMessage(error) }),
        ),
      )
    }
  }
}

/**
 * `allowed` carries the decision from the open handler to "did-create-window", where the finished
 * window is wrapped and handed to `created`. The wrapper's constructor calls guardPopups again, so
 * a popup's own popups are decided the same way, with that popup as their parent.
 */
function guardPopups(page: ElectronPage, parent?: BrowserWindow) {
  let allowed: AllowedPopup | undefined
  page.contents.setWindowOpenHandler((request) => {
    allowed = page.decidePopup(request)
    if (!allowed) return { action: 'deny' }
    return {
      action: 'allow',
      overrideBrowserWindowOptions: { ...constructorOptions(allowed.options), parent },
    }
  })
  page.contents.on('did-create-window', (popup) => allowed?.created(new ElectronWindow(popup)))
}
