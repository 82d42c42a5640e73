import { EventEmitter } from 'node:events'
import type { Protocol } from 'devtools-protocol'
import type { BridgeMessages, MessageChannel } from '#shared/desktop/channels.ts'
import { evaluate, ignoreClosedTarget } from '../devtools.ts'
import type { Size, Window, WindowEvents, WindowOptions } from '../window.ts'
import type { Session } from './connection.ts'
import { PageBridge } from './page-bridge.ts'
import type { ChromiumPage } from './page.ts'

/** An isolated world: the page's scripts can't see what runs in it. */
const WORLD = 'brivalto-window'
const BINDING = 'brivaltoWindowEvent'
const WATCH_SCRIPT = `if (window === top) {
  let focused, timer
  const tell = () => {
    clearTimeout(timer)
    if (focused !== (focused = document.hasFocus())) ${BINDING}(focused ? 'focused' : 'blurred')
    // While a frame holds the focus, the top window gets no focus events.
    if (document.activeElement?.localName === 'iframe') timer = setTimeout(tell, 250)
  }
  for (const name of ['focus', 'blur', 'pageshow', 'visibilitychange']) addEventListener(name, () => setTimeout(tell))
  for (const name of ['resize', 'visibilitychange']) addEventListener(name, () => ${BINDING}('placed'))
}`
/**
 * Plugins' pages have no network of their own, but Chromium ignores the policy that closes WebRTC. They are the only
 * pages inside a frame of the interface's own origin, so this finds them, and every frame that they make.
 */
const NO_PEERS_SCRIPT = `{
  const origins = location.ancestorOrigins
  if (origins.length > 1 && origins[origins.length - 2] === origins[origins.length - 1])
    for (const name of ['RTCPeerConnection', 'webkitRTCPeerConnection']) delete globalThis[name]
}`
/**
 * The browser reports a close only as a "beforeunload" dialog, and raises one dialog for all frames. A game's would take
 * the place of ours and let the window close unsaved, so frames get a copy of the event, which raises none.
 */
const HOLD_CLOSE_SCRIPT = `addEventListener('beforeunload', (event) => {
  if (window === top) return event.preventDefault()
  if (!event.isTrusted) return
  event.stopImmediatePropagation()
  dispatchEvent(new Event('beforeunload'))
}, true)`

/**
 * Keys with which the browser would save the page, open windows of its own or close this one. By key code, as it matches
 * them itself, since a Cyrillic keyboard has no "s". The interface keeps Ctrl+N, which starts a new game there.
 * The browser's search is among them, because no page hears that Ctrl+W is pressed in its field.
 */
const KEEP_KEYS_SCRIPT = `addEventListener('keydown', (event) => {
  const command = ${process.platform === 'darwin' ? 'event.metaKey' : 'event.ctrlKey'}
  const letter = event.keyCode >= 65 && event.keyCode <= 90
  const chord = (command ? 'Command ' : '') + (event.altKey ? 'Alt ' : '') + (event.shiftKey ? 'Shift ' : '') +
    (letter ? String.fromCharCode(event.keyCode) : event.key)
  if (${
    process.platform === 'darwin'
      ? '/^Command ([DFGOPSTUWY]|Shift ([ABDGJMNOPTW]|Delete))$/'
      : '/^(Command ([DFGHJOPSTUW]|F4|Shift ([ABDEGKMNOPSTWY]|Delete))|Alt ([EF]|Home|Shift [IP])|Shift Escape|F1|F3|F7|F9)$/'
  }.test(chord) || (window !== top && chord === 'Command N')) event.preventDefault()
}, true)`

/** As in the interface, a file dropped on a game that takes none does nothing. Listens last, after the game. */
const REFUSE_FILES_SCRIPT = `if (window !== top) {
  const refuse = (event) => {
    if (event.defaultPrevented || !event.dataTransfer.types.includes('Files')) return
    event.preventDefault()
    event.dataTransfer.dropEffect = 'none'
  }
  addEventListener('dragover', () => addEventListener('dragover', refuse, { once: true }), true)
}`

/**
 * A game's "alert" stands above the whole window, and one in every frame of the game would lock it for good. So a game
 * without the focus opens none, and after three within 10 seconds of play it opens no more until it is loaded again.
 */
const LIMIT_DIALOGS_SCRIPT = `if (window !== top) {
  const opened = []
  let waited = 0
  let isSilent = false
  for (const [name, dismissed] of [['alert'], ['confirm', false], ['prompt', null]]) {
    const open = globalThis[name]
    globalThis[name] = (...texts) => {
      const now = performance.now() - waited
      isSilent ||= now - opened.at(-3) < 10_000
      if (isSilent || !document.hasFocus()) return dismissed
      opened.push(now)
      const answer = open(...texts)
      waited = performance.now() - now
      return answer
    }
  }
}`

/** A browser window without an address bar. Its frame is the system's, and it can't be hidden. */
export class AppWindow extends EventEmitter<WindowEvents> implements Window {
  readonly page: ChromiumPage
  readonly isVisible = true
  isFocused = false
  allowsClose = () => true
  #browser: Session
  #bridge: PageBridge | undefined
  #title: string | undefined
  /** Where the top frame is about to go; `undefined` means that an unload is a close. */
  #destination: string | undefined

  constructor(browser: Session, page: ChromiumPage) {
    super()
    this.#browser = browser
    this.page = page
    page.once('closed', () => this.emit('closed'))
    page.devtools.on('Page.domContentEventFired', () => this.#title && this.setTitle(this.#title))
  }

  /** Only a window with a bridge can hold back its close: no other has anything to save. */
  async setUp({ bridge, x, y, width, height, useContentSize, title }: WindowOptions) {
    const { devtools } = this.page
    devtools.on('Runtime.bindingCalled', ({ name, payload }) => name === BINDING && this.#changed(payload))
    this.#bridge = bridge && new PageBridge(this.page, bridge)
    await Promise.all([
      devtools.send('Runtime.addBinding', { name: BINDING, executionContextName: WORLD }),
      devtools.send('Page.addScriptToEvaluateOnNewDocument', { source: WATCH_SCRIPT, worldName: WORLD }),
      useContentSize
        ? this.#setContentSize({ width, height }, { left: x, top: y })
        : this.#setBounds({ left: x, top: y, width, height }),
      this.page.forEachSession((session) =>
        Promise.all([
          session.send('Page.addScriptToEvaluateOnNewDocument', {
            source: `${KEEP_KEYS_SCRIPT}\n${REFUSE_FILES_SCRIPT}`,
            worldName: WORLD,
          }),
          session.send('Page.addScriptToEvaluateOnNewDocument', { source: LIMIT_DIALOGS_SCRIPT }),
        ]),
      ),
      title && this.#showTitle(title),
      this.#bridge?.install(),
      bridge ? this.#holdClose() : this.#acceptUnload(),
      bridge && this.#closePeers(),
    ])
  }

  bringForward() {
    const raise = async () => {
      const { bounds } = await this.#browser.send('Browser.getWindowForTarget', {
        targetId: this.page.targetId,
      })
      if (bounds.windowState === 'minimized') await this.#setBounds({ windowState: 'normal' })
      await this.#browser.send('Target.activateTarget', { targetId: this.page.targetId })
    }
    raise().catch(ignoreClosedTarget)
  }

  contentSize() {
    return evaluate<Size>(this.page.devtools, '({ width: innerWidth, height: innerHeight })')
  }

  setTitle(title: string) {
    this.#title = title
    this.#showTitle(title).catch(ignoreClosedTarget)
  }

  send<Channel extends MessageChannel>(channel: Channel, ...data: BridgeMessages[Channel]) {
    this.#bridge?.send(channel, data)
  }

  #showTitle(title: string) {
    return evaluate(this.page.devtools, `document.title = ${JSON.stringify(title)}`)
  }

  async #setContentSize(size: Size, place: Protocol.Browser.Bounds) {
    const { windowId } = await this.#browser.send('Browser.getWindowForTarget', {
      targetId: this.page.targetId,
    })
    // The window may have taken the state of the one before it. As with its bounds, a refusal leaves it usable.
    await this.#setBounds({ windowState: 'normal' })
    await this.#setBounds(place)
    await this.#browser.send('Browser.setContentsSize', { windowId, ...size }).catch(() => {})
  }

  async #setBounds(bounds: Protocol.Browser.Bounds) {
    const { windowId } = await this.#browser.send('Browser.getWindowForTarget', {
      targetId: this.page.targetId,
    })
    // A window manager may refuse; the window is usable where it is.
    await this.#browser.send('Browser.setWindowBounds', { windowId, bounds }).catch(() => {})
  }

  #changed(event: string) {
    if (event === 'placed') return void this.emit('placed')
    this.isFocused = event === 'focused'
    if (this.isFocused) this.emit('focused')
  }

  async #holdClose() {
    const { devtools, targetId } = this.page
    const leaving = ({ frameId, url }: { frameId: string; url: string }) => {
      if (frameId === targetId) this.#destination = url
    }
    const staying = ({ frameId }: { frameId: string }) => {
      if (frameId === targetId) this.#destination = undefined
    }
    devtools.on(
      'Page.frameRequestedNavigation',
      (event) => event.disposition === 'currentTab' && leaving(event),
    )
    devtools.on('Page.frameStartedNavigating', leaving)
    // A change of route stops loading too, perhaps just after a reload has begun.
    let isRoute = false
    devtools.on('Page.navigatedWithinDocument', ({ frameId }) => (isRoute ||= frameId === targetId))
    devtools.on('Page.frameStoppedLoading', (event) => {
      if (!isRoute) staying(event)
      if (event.frameId === targetId) isRoute = false
    })
    devtools.on('Page.javascriptDialogOpening', ({ type, frameId }) => {
      if (type === 'beforeunload' && frameId === targetId) this.#answerUnload()
    })
    let isFirstDocument = true
    devtools.on('Page.domContentEventFired', () => {
      staying({ frameId: targetId })
      // A page that was never clicked isn't asked before it closes; this counts as a click.
      evaluate(devtools, '', { userGesture: true }).catch(ignoreClosedTarget)
      if (!isFirstDocument || this.page.url.startsWith('data:')) return
      isFirstDocument = false
      // Or "Back" would lead to the empty page that the window started with.
      devtools.send('Page.resetNavigationHistory').catch(ignoreClosedTarget)
    })
    await this.page.forEachSession((session) =>
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: HOLD_CLOSE_SCRIPT, worldName: WORLD }),
    )
  }

  #closePeers() {
    return this.page.forEachSession((session) =>
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: NO_PEERS_SCRIPT }),
    )
  }

  /** As under Electron, a game can't hold a window. The browser also crashes if a page closes under a frame's question. */
  #acceptUnload() {
    const { devtools } = this.page
    devtools.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type === 'beforeunload')
        devtools.send('Page.handleJavaScriptDialog', { accept: true }).catch(ignoreClosedTarget)
    })
  }

  #answerUnload() {
    const { page } = this
    const url = this.#destination
    this.#destination = undefined
    // Refusing here also stops addresses such as "about:blank", which make no request that the guard could see.
    const accept =
      url === undefined
        ? this.allowsClose()
        : page.allowsNavigation({ url, isMainFrame: true, from: page.url })
    page.devtools.send('Page.handleJavaScriptDialog', { accept }).catch(ignoreClosedTarget)
  }
}
