import { EventEmitter } from 'node:events'
import type { Protocol } from 'devtools-protocol'
import type { WindowArea } from '#shared/desktop/bridge.ts'
import { evaluate, ignoreClosedTarget } from '../devtools.ts'
import type { Page, PageEvents, PopupRequest, ProcessExit } from '../window.ts'
import type { Connection, Session } from './connection.ts'

/** One page target, with the frames that run in other processes. */
export class ChromiumPage extends EventEmitter<PageEvents> implements Page {
  readonly devtools: Session
  /** Also the id of its top frame. */
  readonly targetId: string
  /** Resolves once its guards are in place. */
  readonly ready: Promise<unknown>
  isCrashed = false
  isClosed = false
  allowsNavigation: Page['allowsNavigation'] = () => true
  decidePopup: Page['decidePopup'] = () => undefined
  #connection: Connection
  #frames = new Map<string, { url: string; startedWith?: string }>()
  #popupRequest: PopupRequest | undefined
  /** The next request of the top frame is `load`'s own. */
  #isLoading = false

  constructor(connection: Connection, sessionId: string, { targetId, url }: Protocol.Target.TargetInfo) {
    super()
    this.#connection = connection
    this.targetId = targetId
    this.devtools = connection.session(sessionId)
    this.#frame(targetId).url = url
    this.devtools.onEnd(() => {
      this.isClosed = true
      this.emit('closed')
    })
    this.#followConsole()
    this.ready = Promise.all([this.#guard(this.devtools), this.devtools.send('Runtime.enable')]).catch(
      ignoreClosedTarget,
    )
  }

  get url() {
    return this.#frame(this.targetId).url
  }

  async load(url: string) {
    const loaded = Promise.withResolvers<string | undefined>()
    const closed = () => loaded.resolve('The page was closed.')
    const crashed = () => loaded.resolve('The page crashed while it loaded.')
    const stopListening = this.devtools.on('Page.frameNavigated', ({ frame }) => {
      // The document before this one may still finish loading.
      if (frame.id === this.targetId)
        stops.push(this.devtools.on('Page.loadEventFired', () => loaded.resolve(undefined)))
    })
    const stops = [stopListening]
    this.once('closed', closed).once('process-gone', crashed)
    this.#isLoading = true
    try {
      const { errorText, loaderId } = await this.devtools.send('Page.navigate', { url })
      // Without a loader only the fragment changed.
      const problem = errorText ? `${errorText} loading ${url}` : loaderId && (await loaded.promise)
      if (problem) throw new Error(problem)
    } finally {
      this.#isLoading = false
      for (const stop of stops) stop()
      this.off('closed', closed).off('process-gone', crashed)
    }
  }

  run(expression: string) {
    return evaluate(this.devtools, expression, { userGesture: true })
  }

  reload() {
    this.devtools.send('Page.reload').catch(ignoreClosedTarget)
  }

  async capture(area: WindowArea) {
    // The clip is in device-independent pixels of the document, so it follows the browser's zoom and the scroll.
    const { cssVisualViewport } = await this.devtools.send('Page.getLayoutMetrics')
    const { pageX, pageY, zoom = 1 } = cssVisualViewport
    const clip = {
      x: (pageX + area.x) * zoom,
      y: (pageY + area.y) * zoom,
      width: area.width * zoom,
      height: area.height * zoom,
      scale: 1,
    }
    const { data } = await this.devtools.send('Page.captureScreenshot', { format: 'png', clip })
    return Buffer.from(data, 'base64')
  }

  destroy() {
    this.#connection.root.send('Target.closeTarget', { targetId: this.targetId }).catch(ignoreClosedTarget)
  }

  /** Lets a new page run. */
  release() {
    this.devtools.send('Runtime.runIfWaitingForDebugger').catch(ignoreClosedTarget)
  }

  crashed(exit: ProcessExit) {
    this.isCrashed = true
    this.devtools.failCalls('The page crashed.')
    this.emit('process-gone', exit)
  }

  /** What the page asked for when it opened the popup that just appeared. */
  takePopupRequest(): PopupRequest | undefined {
    const request = this.#popupRequest
    this.#popupRequest = undefined
    return request
  }

  /** Watches the frames of one process, and attaches to those in others. */
  #guard(session: Session) {
    const children = new Set<string>()
    session.on('Page.frameNavigated', ({ frame }) => {
      this.#frame(frame.id).url = frame.url + (frame.urlFragment ?? '')
      if (frame.id !== this.targetId) return
      this.isCrashed = false
      this.emit('document-changed')
    })
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => (this.#frame(frameId).url = url))
    session.on(
      'Page.frameDetached',
      ({ frameId, reason }) => reason === 'remove' && this.#frames.delete(frameId),
    )
    session.on(
      'Page.windowOpen',
      ({ url, windowName }) => (this.#popupRequest = { url, frameName: windowName }),
    )
    session.on('Fetch.requestPaused', (request) => this.#decide(session, request))
    session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      children.add(sessionId)
      const child = this.#connection.session(sessionId)
      if (targetInfo.type === 'iframe') this.#guard(child).catch(ignoreClosedTarget)
      child.send('Runtime.runIfWaitingForDebugger').catch(ignoreClosedTarget)
    })
    session.on('Target.detachedFromTarget', ({ sessionId }) => {
      children.delete(sessionId)
      this.#connection.endSession(sessionId)
    })
    session.onEnd(() => children.forEach((child) => this.#connection.endSession(child)))
    return Promise.all([
      session.send('Page.enable'),
      session.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] }),
      session.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }),
    ])
  }

  #decide(
    session: Session,
    { requestId, request, frameId, redirectedRequestId }: Protocol.Fetch.RequestPausedEvent,
  ) {
    const frame = this.#frame(frameId)
    const url = request.url + (request.urlFragment ?? '')
    const isMainFrame = frameId === this.targetId
    const isOwnLoad = isMainFrame && this.#isLoading && !redirectedRequestId
    if (isOwnLoad) this.#isLoading = false
    if (!redirectedRequestId) frame.startedWith = url
    const startedWith = redirectedRequestId ? (frame.startedWith ?? frame.url) : undefined
    const answer =
      isOwnLoad || this.allowsNavigation({ url, isMainFrame, from: frame.url, startedWith })
        ? session.send('Fetch.continueRequest', { requestId })
        : session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }) // the one reason without an error page
    answer.catch(ignoreClosedTarget)
  }

  #frame(id: string) {
    const frame = this.#frames.get(id) ?? { url: '' }
    this.#frames.set(id, frame)
    return frame
  }

  #followConsole() {
    this.devtools.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) => {
      const message = args.map(({ value, description }) => description ?? String(value)).join(' ')
      const source = stackTrace?.callFrames[0]
      this.emit('console', {
        level: type,
        message,
        sourceId: source?.url,
        lineNumber: source && source.lineNumber + 1,
      })
    })
    this.devtools.on(
      'Runtime.exceptionThrown',
      ({ exceptionDetails: { text, exception, url, lineNumber } }) => {
        const message = `${text} ${exception?.description ?? ''}`.trim()
        this.emit('console', { level: 'error', message, sourceId: url, lineNumber: lineNumber + 1 })
      },
    )
  }
}
