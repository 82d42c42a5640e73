import { EventEmitter } from 'node:events'
import type { Protocol } from 'devtools-protocol'
import type { BridgeMessages, MessageChannel } from '#shared/desktop/channels.ts'
import { evaluate, ignoreClosedTarget } from '../devtools.ts'
import type { Size, Window, WindowEvents, WindowOptions } from '../window.ts'
import type { Session } from './connection.ts'
import { PageBridge } from './page-bridge.ts'
import { DIALOG_QUESTION, type ChromiumPage } from './page.ts'
import {
  closePeers,
  holdClose,
  keepKeys,
  limitDialogs,
  refuseDrops,
  refuseMenu,
  watchWindow,
  type Keys,
} from './window-scripts/index.ts'

/** An isolated world: the page's scripts can't see what runs in it. */
const WORLD = 'brivalto-window'
const BINDING = 'brivaltoWindowEvent'

/**
 * Keys with which the browser would save the page, open windows of its own or close this one. Its search is among them,
 * because no page hears that Ctrl+W is pressed in its field.
 */
const KEPT_KEYS: Keys =
  process.platform === 'darwin'
    ? {
        Command: 'D F G O P S T U W Y',
        'Shift Command': 'A B D G J M N O P T W Delete',
      }
    : {
        Control: 'D F G H J O P S T U W F4',
        'Control Shift': 'A B D E G K M N O P S T W Y Delete',
        Alt: 'E F Home',
        'Alt Shift': 'I P',
        Shift: 'Escape',
        '': 'F1 F3 F7 F9',
      }
/** Starts a new game in the interface. Elsewhere it would open a browser window. */
const INTERFACE_KEYS: Keys = { [process.platform === 'darwin' ? 'Command' : 'Control']: 'N' }

/** A browser window without an address bar. Its frame is the system's, and it can't be hidden. */
export class AppWindow extends EventEmitter<WindowEvents> implements Window {
  readonly page: ChromiumPage
  readonly isVisible = true
  isFocused = false
  allowsClose = () => true
  #browser: Session
  #bridge: PageBridge | undefined
  #title: string | undefined
  #isWriting = false
  /** Where the top frame is about to go; `undefined` means that an unload is a close. */
  #destination: string | undefined

  constructor(browser: Session, page: ChromiumPage) {
    super()
    this.#browser = browser
    this.page = page
    page.allowsDialog = () => this.isFocused && !this.#isWriting
    page.once('closed', () => this.emit('closed'))
    page.devtools.on('Page.domContentEventFired', () => this.#title && this.setTitle(this.#title))
  }

  /** Only a window with a bridge can hold back its close: no other has anything to save. */
  async setUp({ bridge, x, y, width, height, useContentSize, title }: WindowOptions) {
    const { devtools } = this.page
    devtools.on('Runtime.bindingCalled', ({ name, payload }) => name === BINDING && this.#changed(payload))
    this.#bridge = bridge && new PageBridge(this.page, bridge)
    if (bridge) this.#answerClose()
    else this.#acceptUnload()
    await Promise.all([
      devtools.send('Runtime.addBinding', { name: BINDING, executionContextName: WORLD }),
      runFirst(devtools, `(${String(watchWindow)})(${BINDING})`, WORLD),
      useContentSize
        ? this.#setContentSize({ width, height }, { left: x, top: y })
        : this.#setBounds({ left: x, top: y, width, height }),
      this.page.forEachSession((session) =>
        Promise.all([
          runFirst(session, call(keepKeys, KEPT_KEYS, INTERFACE_KEYS), WORLD),
          runFirst(session, call(refuseDrops), WORLD),
          runFirst(session, call(refuseMenu), WORLD),
          runFirst(session, call(limitDialogs, DIALOG_QUESTION)),
          bridge && runFirst(session, call(holdClose), WORLD),
          bridge && runFirst(session, call(closePeers)),
        ]),
      ),
      title && this.#showTitle(title),
      this.#bridge?.install(),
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
    if (event === 'writing' || event === 'paused') return void (this.#isWriting = event === 'writing')
    this.isFocused = event === 'focused'
    if (this.isFocused) this.emit('focused')
  }

  #answerClose() {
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

/** Runs a script in each new document, before the document's own. */
function runFirst(session: Session, source: string, worldName?: string) {
  return session.send('Page.addScriptToEvaluateOnNewDocument', { source, worldName })
}

function call<Arguments extends unknown[]>(script: (...args: Arguments) => void, ...args: Arguments) {
  return `(${String(script)})(...${JSON.stringify(args)})`
}
