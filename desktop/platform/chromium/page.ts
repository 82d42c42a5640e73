/*
 * Drives one browser page over DevTools: it loads addresses, runs scripts, takes pictures, and
 * lets its owner decide about navigations and dialogs. Session events keep a map of frame records,
 * which `url`, `childFrames` and the navigation checks read. `#guard` sets up this watching for
 * the page's session and, through `#adoptFrame`, again for a frame in another process, which also
 * gets the preparations registered with `forEachSession`. Document requests pause in `#decide`,
 * where the one that `load` announced passes unasked.
 */
import { EventEmitter } from 'node:events'
import type { Protocol } from 'devtools-protocol'
import type { WindowArea } from '#shared/desktop/bridge.ts'
import { loadSharp } from '../../../daemon/core/image-library.ts'
import { evaluate, ignoreClosedTarget } from '../devtools.ts'
import type { Frame, KeyPress, Page, PageEvents, PopupRequest, ProcessExit } from '../window.ts'
import type { Browser } from './browser.ts'
import type { Connection, Session } from './connection.ts'
import { followConsole } from './page-console.ts'
import { reserveShortcut, watchPresses } from './page-input.ts'

/** A page requests it to ask, while its script waits, whether the person can be shown a dialog now. */
export const DIALOG_QUESTION = 'https://brivalto.invalid/dialog'
const ISOLATED_WORLD = 'brivalto-reader'

interface FrameRecord {
  url: string
  startedWith?: string
  parentId?: string
  /** Only for a frame that runs in a process of its own. */
  session?: Session
  /** The context of its scripts, while it runs in the page's process. */
  contextId?: number
}

/** One page target, with the frames that run in other processes. */
export class ChromiumPage extends EventEmitter<PageEvents> implements Page {
  readonly browser: Browser
  readonly devtools: Session
  /** Also the id of its top frame. */
  readonly targetId: string
  /** Resolves once its guards are in place. */
  readonly ready: Promise<unknown>
  /**
   * Set by `crashed` and cleared once the top frame shows another document. Until then `run` and
   * `runIsolated` refuse at once.
   */
  isCrashed = false
  isClosed = false
  /**
   * Until the owner replaces these defaults, navigations pass and dialogs are refused.
   */
  allowsNavigation: Page['allowsNavigation'] = () => true
  decidePopup: Page['decidePopup'] = () => undefined
  allowsDialog = () => false
  #connection: Connection
  #frames = new Map<string, FrameRecord>()
  #preparations: ((session: Session) => Promise<unknown>)[] = []
  #popupRequest: PopupRequest | undefined
  /** The next request of the top frame is `load`'s own. */
  #isLoading = false

  constructor(browser: Browser, sessionId: string, { targetId, url }: Protocol.Target.TargetInfo) {
    super()
    const { connection } = browser
    this.browser = browser
    this.#connection = connection
    this.targetId = targetId
    this.devtools = connection.session(sessionId)
    // Fills the top frame's record, so that `url` is right before the first navigation event.
    this.#frame(targetId).url = url
    this.devtools.onEnd(() => {
      this.isClosed = true
      this.emit('closed')
    })
    this.devtools.on('Runtime.executionContextCreated', ({ context }) => {
      const { frameId, isDefault } = context.auxData as { frameId: string; isDefault: boolean }
      // A context reported here means that the frame runs in the page's process, so a session it
      // had elsewhere is forgotten.
      if (isDefault) Object.assign(this.#frame(frameId), { contextId: context.id, session: undefined })
    })
    this.ready = Promise.all([this.#guard(this.devtools), this.devtools.send('Runtime.enable')]).catch(
      ignoreClosedTarget,
    )
  }

  get url() {
    return this.#frame(this.targetId).url
  }

  /**
   * Resolves when the document that this navigation began has loaded or stopped loading; rejects
   * on a navigation error, or when the page closes or crashes first. Say the empty page has loader
   * A and `Page.navigate` answers with B: the end of A only puts A into `ended`, and the wait
   * lasts until B has navigated and ended too.
   */
  async load(url: string) {
    const loaded = Promise.withResolvers<string | undefined>()
    // By loader, since the document before this one may still tell of itself, as a new window's empty page does.
    const begun = new Set<string>()
    const ended = new Set<string>()
    let wanted: string | undefined
    const resolveIfEnded = () => wanted && ended.has(wanted) && loaded.resolve(undefined)
    // Neither event names its loader, so all that have begun by now count as ended.
    const end = () => {
      for (const loader of begun) ended.add(loader)
      resolveIfEnded()
    }
    const closed = () => loaded.resolve('The page was closed.')
    const crashed = () => loaded.resolve('The page crashed while it loaded.')
    const stops = [
      this.devtools.on(
        'Page.frameNavigated',
        ({ frame }) => frame.id === this.targetId && begun.add(frame.loaderId),
      ),
      this.devtools.on('Page.loadEventFired', end),
      // A page that tries to leave while it loads, and is refused, never fires its load event.
      this.devtools.on('Page.frameStoppedLoading', ({ frameId }) => frameId === this.targetId && end()),
    ]
    this.once('closed', closed).once('process-gone', crashed)
    // `#decide` exempts the next document request of the top frame and then clears this itself.
    // The `finally` clears it where no request came.
    this.#isLoading = true
    try {
      const { errorText, loaderId } = await this.devtools.send('Page.navigate', { url })
      // Without a loader only the fragment changed.
      wanted = loaderId
      // The document may have ended before this answer arrived, and then no later event would
      // settle the wait.
      resolveIfEnded()
      // An error or a mere change of fragment skips the wait, since no load event may follow.
      const problem = errorText ? `${errorText} loading ${url}` : loaderId && (await loaded.promise)
      if (problem) throw new Error(problem)
    } finally {
      this.#isLoading = false
      for (const stop of stops) stop()
      this.off('closed', closed).off('process-gone', crashed)
    }
  }

  /**
   * Runs among the page's own scripts and sees their globals, while `runIsolated` shares only the
   * document with them.
   */
  async run(expression: string) {
    if (this.isCrashed) throw new Error('The page crashed.')
    return await evaluate(this.devtools, expression, { userGesture: true })
  }

  async runIsolated(expression: string) {
    if (this.isCrashed) throw new Error('The page crashed.')
    return await evaluateIsolated(this.devtools, this.targetId, expression)
  }

  /**
   * Direct children only, and a snapshot: session and context id are those of this moment, so
   * after a frame has navigated, `run` needs a fresh call.
   */
  childFrames(): Frame[] {
    const children = [...this.#frames].filter(([, { parentId }]) => parentId === this.targetId)
    return children.map(([id, { url, session, contextId }]) => ({
      url,
      runIsolated: (expression) => evaluateIsolated(session ?? this.devtools, id, expression),
      run: async (expression) => {
        if (session) return await evaluate(session, expression, { userGesture: true })
        if (contextId === undefined) throw new Error('The frame runs no scripts.')
        return await evaluate(this.devtools, expression, { userGesture: true, contextId })
      },
    }))
  }

  hasFrame(id: string) {
    return this.#frames.has(id)
  }

  /**
   * Prepares the page's session now, and later ones as `#adoptFrame` meets them. Call it before
   * frames in other processes exist, since those already attached aren't visited.
   */
  async forEachSession(prepare: (session: Session) => Promise<unknown>) {
    this.#preparations.push(prepare)
    await prepare(this.devtools)
  }

  reserveShortcut(matches: (key: KeyPress) => boolean, pressed: () => void) {
    return this.forEachSession((session) => reserveShortcut(session, matches, pressed))
  }

  watchPresses(pressed: () => void) {
    return this.forEachSession((session) => watchPresses(session, pressed))
  }

  reload() {
    this.devtools.send('Page.reload').catch(ignoreClosedTarget)
  }

  async capture(area: WindowArea) {
    // Cut out here: for a screenshot with a `clip`, Chromium fills the visible window with that clip for a moment.
    const [{ data }, scale, sharp] = await Promise.all([
      this.devtools.send('Page.captureScreenshot', { format: 'png', optimizeForSpeed: true }),
      evaluate<number>(this.devtools, 'devicePixelRatio'),
      loadSharp(),
    ])
    const picture = sharp(Buffer.from(data, 'base64'))
    const shown = await picture.metadata()
    // The area is in CSS pixels, the picture in device pixels: at a scale of 1.5, an x of 10
    // becomes 15.
    const [left, top] = [Math.round(area.x * scale), Math.round(area.y * scale)]
    // Rounding position and size apart can overshoot the edge, which `extract` refuses. At a scale
    // of 1.5 in a picture 300 wide, x 1 and width 199 give left 2 and width 299, so the width is
    // cut to 298.
    const width = Math.min(Math.round(area.width * scale), shown.width - left)
    const height = Math.min(Math.round(area.height * scale), shown.height - top)
    return new Uint8Array(await picture.extract({ left, top, width, height }).png().toBuffer())
  }

  async captureJpeg(quality: number) {
    const { data } = await this.devtools.send('Page.captureScreenshot', { format: 'jpeg', quality })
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
    // The dead process answers nothing more, so waiting calls are failed here, before listeners
    // hear of the crash.
    this.devtools.failCalls('The page crashed.')
    this.emit('process-gone', exit)
  }

  /** What the page asked for when it opened the popup that just appeared. */
  takePopupRequest(): PopupRequest | undefined {
    // Cleared on taking, so a second popup can't be credited with the same request. A newer one
    // replaces a request that nobody took.
    const request = this.#popupRequest
    this.#popupRequest = undefined
    return request
  }

  /** Watches the frames of one process, and attaches to those in others. */
  #guard(session: Session) {
    // Sessions attached through this one. They end with it, and the end passes down through theirs
    // in turn.
    const children = new Set<string>()
    session.on('Page.frameNavigated', ({ frame }) => {
      // The protocol reports the fragment apart from the URL.
      this.#navigated(frame.id, frame.url + (frame.urlFragment ?? ''))
      if (frame.id !== this.targetId) return
      // A document that is left reports none of its frames as removed.
      for (const [id, { parentId }] of this.#frames) if (parentId) this.#frames.delete(id)
      this.isCrashed = false
      this.emit('document-changed')
    })
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => this.#navigated(frameId, url))
    session.on(
      'Page.frameAttached',
      ({ frameId, parentFrameId }) => (this.#frame(frameId).parentId = parentFrameId),
    )
    followConsole(session, (message) => this.emit('console', message))
    // With the reason `swap` the frame only moves to another process, so its record must stay.
    session.on(
      'Page.frameDetached',
      ({ frameId, reason }) => reason === 'remove' && this.#frames.delete(frameId),
    )
    session.on(
      'Page.windowOpen',
      ({ url, windowName }) => (this.#popupRequest = { url, frameName: windowName }),
    )
    session.on('Fetch.requestPaused', (request) => this.#decide(session, request))
    // A child starts paused. The commands of `#adoptFrame` are sent before the resume, so guards
    // and preparations are in place when the frame's first script runs. Targets of other types are
    // just resumed.
    session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      children.add(sessionId)
      const child = this.#connection.session(sessionId)
      if (targetInfo.type === 'iframe') this.#adoptFrame(targetInfo.targetId, child).catch(ignoreClosedTarget)
      child.send('Runtime.runIfWaitingForDebugger').catch(ignoreClosedTarget)
    })
    session.on('Target.detachedFromTarget', ({ sessionId }) => {
      children.delete(sessionId)
      this.#connection.endSession(sessionId)
    })
    session.onEnd(() => children.forEach((child) => this.#connection.endSession(child)))
    // Auto-attach reaches only the direct children of a session, which is why an adopted frame
    // sets it again for the frames inside it.
    return Promise.all([
      session.send('Page.enable'),
      session.send('Fetch.enable', {
        patterns: [{ resourceType: 'Document' }, { resourceType: 'XHR', urlPattern: DIALOG_QUESTION }],
      }),
      session.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }),
    ])
  }

  /**
   * Works in turns with `#guard`, so frames nested several processes deep are watched alike. A
   * crash fails the calls of this frame's session alone.
   */
  #adoptFrame(id: string, session: Session) {
    this.#frame(id).session = session
    session.on('Inspector.targetCrashed', () => session.failCalls('The frame crashed.'))
    return Promise.all([this.#guard(session), ...this.#preparations.map((prepare) => prepare(session))])
  }

  #navigated(id: string, url: string) {
    this.#frame(id).url = url
    this.emit('frame-navigated')
  }

  #decide(
    session: Session,
    { requestId, request, resourceType, frameId, redirectedRequestId }: Protocol.Fetch.RequestPausedEvent,
  ) {
    // The patterns in `#guard` pause only documents and the dialog question, so anything else is
    // the question.
    if (resourceType !== 'Document') return this.#answerDialogQuestion(session, requestId)
    const frame = this.#frame(frameId)
    const url = request.url + (request.urlFragment ?? '')
    const isMainFrame = frameId === this.targetId
    // Only the first request of a `load` is exempt. Where it redirects, the new address is put to
    // `allowsNavigation`.
    const isOwnLoad = isMainFrame && this.#isLoading && !redirectedRequestId
    if (isOwnLoad) this.#isLoading = false
    // Remembers where a chain of redirects began. For a link to A that redirects to B, the owner
    // is asked about A without `startedWith`, then about B with `startedWith` A.
    if (!redirectedRequestId) frame.startedWith = url
    const startedWith = redirectedRequestId ? (frame.startedWith ?? frame.url) : undefined
    const answer =
      isOwnLoad || this.allowsNavigation({ url, isMainFrame, from: frame.url, startedWith })
        ? session.send('Fetch.continueRequest', { requestId })
        : session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }) // the one reason without an error page
    answer.catch(ignoreClosedTarget)
  }

  #answerDialogQuestion(session: Session, requestId: string) {
    // The question goes to another origin, so without this header the asking script couldn't read
    // the status.
    const responseHeaders = [{ name: 'access-control-allow-origin', value: '*' }]
    const responseCode = this.allowsDialog() ? 200 : 204 // an error would appear in the game's console
    session
      .send('Fetch.fulfillRequest', { requestId, responseCode, responseHeaders })
      .catch(ignoreClosedTarget)
  }

  /**
   * Creates a missing record instead of failing, so whichever event mentions a frame first may do
   * so.
   */
  #frame(id: string) {
    const frame = this.#frames.get(id) ?? { url: '' }
    this.#frames.set(id, frame)
    return frame
  }
}

async function evaluateIsolated(session: Session, frameId: string, expression: string) {
  const run = async () => {
    // Gives the frame's world of this name, if there is one.
    const world = await session.send('Page.createIsolatedWorld', { frameId, worldName: ISOLATED_WORLD })
    return await evaluate(session, expression, {
      contextId: world.executionContextId,
      userGesture: true,
    })
  }
  // The expression hasn't run in this case, so repeating it can't do its work twice. If the second
  // try fails as well, the caller gets that error.
  return await run().catch((error: Error) => {
    // The frame went to another document before the expression could run.
    if (error.message.includes('Cannot find context')) return run()
    throw error
  })
}
