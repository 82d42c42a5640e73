/*
 * Wraps Electron's `WebContents` as a `Page`, whether it belongs to a window or a view. Events
 * from Electron are translated into the page's own, while navigation, popups and permissions are
 * decided by replaceable properties that are looked up at the time of each request. Permission
 * handlers belong to a session rather than a page, so a shared map leads from the contents to the
 * page that decides. DevTools commands go through the contents' debugger, which is attached on
 * demand.
 */
import { EventEmitter } from 'node:events'
import type { BrowserWindow, WebContents, WebFrameMain } from 'electron'
import type { WindowArea } from '#shared/desktop/bridge.ts'
import type { DevToolsSession } from '../devtools.ts'
import type { Frame, KeyPress, Page, PageEvents, PermissionRequest } from '../window.ts'

export const SANDBOXED = { contextIsolation: true, nodeIntegration: false, sandbox: true }

const ISOLATED_WORLD = 1000
const GAME_PERMISSIONS = ['fullscreen', 'pointerLock', 'keyboardLock', 'clipboard-sanitized-write']
const PRESSES = ['mouseDown', 'touchStart', 'rawKeyDown']
/**
 * Lets the session-wide permission handlers find the page that asks. The keys are weak, so an
 * entry doesn't keep closed contents alive.
 */
const pages = new WeakMap<WebContents, ElectronPage>()

/** The page of a window or of a view. */
export class ElectronPage extends EventEmitter<PageEvents> implements Page {
  readonly devtools: DevToolsSession
  allowsNavigation: Page['allowsNavigation'] = () => true
  decidePopup: Page['decidePopup'] = () => undefined
  allowsPermission = ({ permission }: PermissionRequest) => GAME_PERMISSIONS.includes(permission)
  readonly contents: WebContents
  #window: BrowserWindow | undefined

  /**
   * Passing `window` ties the page to it: `isClosed` then follows the window too, and `destroy`
   * destroys the window instead of closing the contents.
   */
  constructor(contents: WebContents, window?: BrowserWindow) {
    super()
    this.#window = window
    this.contents = contents
    this.devtools = debuggerSession(contents)
    this.#guardNavigation()
    pages.set(contents, this)
    guardPermissions(contents)
    contents.setWindowOpenHandler((request) => {
      this.decidePopup(request)
      return { action: 'deny' } // a window replaces this handler; a hidden page gets no popups
    })
    contents.on('console-message', ({ level, message, sourceId, lineNumber }) =>
      this.emit('console', { level, message, sourceId, lineNumber }),
    )
    // Electron shows no dialog for "beforeunload": a game's listener would silently cancel a reload or the quit.
    contents.on('will-prevent-unload', (event) => event.preventDefault())
    contents.on('render-process-gone', (_event, exit) => this.emit('process-gone', exit))
    contents.on('context-menu', (_event, click) => this.emit('context-menu', click))
    contents.on('before-input-event', (event, input) => {
      // Listeners must call the function before they return, since Electron looks at the event
      // right after them. Key releases aren't passed on.
      if (input.type === 'keyDown') this.emit('key-down', input, () => event.preventDefault())
    })
    // Loading a new main document emits both `document-changed` and `frame-navigated`; a child
    // frame's load or a change within the document emits just the latter.
    contents.on('did-navigate', () => this.emit('document-changed'))
    contents.on('did-frame-navigate', () => this.emit('frame-navigated'))
    contents.on('did-navigate-in-page', () => this.emit('frame-navigated'))
    contents.on('enter-html-full-screen', () => this.emit('fullscreen-changed', true))
    contents.on('leave-html-full-screen', () => this.emit('fullscreen-changed', false))
    contents.once('destroyed', () => this.emit('closed'))
  }

  get url() {
    // Methods of destroyed contents throw, so a closed page is answered for without asking them.
    return this.isClosed ? '' : this.contents.getURL()
  }

  get isClosed() {
    return this.#window?.isDestroyed() || this.contents.isDestroyed()
  }

  get isCrashed() {
    return !this.isClosed && this.contents.isCrashed()
  }

  load(url: string) {
    return this.contents.loadURL(url)
  }

  run(expression: string): Promise<unknown> {
    // The `true` makes the expression count as a user gesture, which the browser demands for
    // actions such as entering fullscreen.
    return this.contents.executeJavaScript(expression, true)
  }

  /**
   * Shares the document with the page's scripts but not their globals. The same world is used each
   * time, so globals set by one call are there for the next in the same document.
   */
  runIsolated(expression: string): Promise<unknown> {
    return this.contents.executeJavaScriptInIsolatedWorld(ISOLATED_WORLD, [{ code: expression }], true)
  }

  reload() {
    this.contents.reload()
  }

  /**
   * The area is in the page's CSS pixels, whereas Electron expects them after zooming. At a zoom
   * factor of 1.5, an `x` of 10 becomes 15 and a width of 101 becomes 152, rounded from 151.5.
   */
  async capture({ x, y, width, height }: WindowArea) {
    const zoomed = (length: number) => Math.round(length * this.contents.getZoomFactor())
    const image = await this.contents.capturePage({
      x: zoomed(x),
      y: zoomed(y),
      width: zoomed(width),
      height: zoomed(height),
    })
    return new Uint8Array(image.toPNG())
  }

  async captureJpeg(quality: number) {
    return new Uint8Array((await this.contents.capturePage()).toJPEG(quality))
  }

  childFrames(): Frame[] {
    return this.contents.mainFrame.frames.map((frame) => ({
      url: frame.url,
      run: (expression) => frame.executeJavaScript(expression, true),
      runIsolated: (expression) => frame.executeJavaScript(expression, true), // Electron has such worlds for the page only
    }))
  }

  /** Only its own: frames in other processes aren't attached to. */
  async forEachSession(prepare: (session: DevToolsSession) => Promise<unknown>) {
    await prepare(this.devtools)
  }

  /**
   * Works through the `key-down` event of the constructor, whose `preventDefault` keeps a matching
   * key from the page. Other keys pass untouched.
   */
  async reserveShortcut(matches: (key: KeyPress) => boolean, pressed: () => void) {
    this.on('key-down', (key, preventDefault) => {
      if (!matches(key)) return
      preventDefault()
      pressed()
    })
  }

  async watchPresses(pressed: () => void) {
    this.contents.on('input-event', (_event, { type, modifiers }) => {
      // A held key repeats its `rawKeyDown`, marked as auto-repeat; it counts as one press,
      // however long it is held.
      if (PRESSES.includes(type) && !modifiers?.includes('isautorepeat')) pressed()
    })
  }

  setMuted(muted: boolean) {
    if (!this.isClosed) this.contents.setAudioMuted(muted)
  }

  zoomBy(levels: number) {
    // Levels add up while the factor multiplies by 1.2 for each: from 100%, one level gives 120%
    // and two give 144%.
    this.contents.setZoomLevel(this.contents.getZoomLevel() + levels)
  }

  paste() {
    this.contents.paste()
  }

  /**
   * Doesn't let the page object: destroying a window skips its `close` event, and contents are
   * closed without running `beforeunload`. Calling it again does nothing.
   */
  destroy() {
    if (this.isClosed) return
    if (this.#window) this.#window.destroy()
    else this.contents.close({ waitForBeforeUnload: false })
  }

  /**
   * Puts both navigations and their redirects to `allowsNavigation`. When a frame showing A goes
   * to B and B redirects to C, the first question has `url` B and `from` A; the second has `url`
   * C, `from` still A, and `startedWith` B.
   */
  #guardNavigation() {
    const starts = new Map<number, string>()
    const startOf = (frame: WebFrameMain | null) =>
      frame ? (starts.get(frame.frameTreeNodeId) ?? frame.url) : ''
    this.contents.on('did-start-navigation', ({ frame, url, isSameDocument }) => {
      // Remembers where a navigation began, before any redirect. Changes within a document are
      // left out, as they load nothing that could redirect.
      if (frame && !isSameDocument) starts.set(frame.frameTreeNodeId, url)
    })
    this.contents.on('will-frame-navigate', (event) => {
      const { url, isMainFrame, frame } = event
      if (!this.allowsNavigation({ url, isMainFrame, from: frame?.url ?? '' })) event.preventDefault()
    })
    this.contents.on('will-redirect', (event) => {
      const { url, isMainFrame, frame } = event
      if (!this.allowsNavigation({ url, isMainFrame, from: frame?.url ?? '', startedWith: startOf(frame) }))
        event.preventDefault()
    })
  }
}

/** Without handlers Electron grants everything, camera and microphone included. */
function guardPermissions({ session }: WebContents) {
  const allows = (
    contents: WebContents | null,
    permission: string,
    details: { requestingUrl?: string; isMainFrame: boolean },
  ) => {
    const { requestingUrl: url = '', isMainFrame } = details
    // Refuses when the request comes without contents or from contents that no `ElectronPage`
    // wraps.
    return (contents && pages.get(contents)?.allowsPermission({ permission, url, isMainFrame })) ?? false
  }
  // Pages of one session overwrite each other's handlers. That changes nothing, because the
  // handlers are alike and find the page through its contents.
  session.setPermissionCheckHandler((contents, permission, _origin, details) =>
    allows(contents, permission, details),
  )
  session.setPermissionRequestHandler((contents, permission, answer, details) =>
    answer(allows(contents, permission, details)),
  )
}

/** Attaches at first use: most pages never need it. */
function debuggerSession(contents: WebContents): DevToolsSession {
  const attached = () => {
    // Checked at each use: attaching twice throws, and a debugger that was detached meanwhile is
    // attached again.
    if (!contents.debugger.isAttached()) contents.debugger.attach()
    return contents.debugger
  }
  return {
    send: async (method, ...[parameters]) => attached().sendCommand(method, parameters),
    on(name, listener) {
      const source = attached()
      const filter = (_event: unknown, method: string, parameters: unknown, sessionId: string) => {
        // Messages from attached child targets carry a session id and are dropped, so listeners
        // hear of this page alone.
        if (method === name && !sessionId) (listener as (parameters: unknown) => void)(parameters)
      }
      source.on('message', filter)
      return () => source.off('message', filter)
    },
  }
}
