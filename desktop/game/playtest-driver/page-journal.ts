import type { FailedRequest, PlaytestLog } from '#shared/game/playtest.ts'
import { ignoreClosedTarget, type DevToolsSession } from '../../platform/devtools.ts'
import type { Page, PageEvents } from '../../platform/window.ts'

const MAX_LOGS = 100
const MAX_FAILED_REQUESTS = 100
const MAX_MESSAGE_LENGTH = 4000
const ABORTED = 'net::ERR_ABORTED'
/** What becomes of the requests that a page drops by leaving. */
const LEFT_PAGE_ERRORS = ['net::ERR_FAILED', ABORTED]
const CONSOLE_LEVELS = ['debug', 'info', 'warning', 'error']
/** The browser keeps every logged object alive for the debugger, until it is told to let go. */
const RELEASE_EVERY = 500

/** The newest console messages and failed requests of a page, oldest first. */
export class PageJournal {
  readonly logs: PlaytestLog[] = []
  readonly failedRequests: FailedRequest[] = []
  /** How often the top frame has set out for another document. */
  #departures = 0
  #loadFailureListeners = new Set<(error: string) => void>()

  async follow(page: Page) {
    const { devtools } = page
    let messages = 0
    page.on('console', (message) => {
      this.log(message)
      if (++messages % RELEASE_EVERY === 0)
        devtools.send('Runtime.discardConsoleEntries').catch(ignoreClosedTarget)
    })
    page.on('process-gone', ({ reason }) =>
      this.log({ level: 'error', message: `The game's process ended (${reason}).` }),
    )
    const [{ frameTree }] = await Promise.all([
      devtools.send('Page.getFrameTree'),
      devtools.send('Page.enable'),
    ])
    const topFrame = frameTree.frame.id
    devtools.on('Page.frameStartedNavigating', ({ frameId, navigationType }) => {
      if (frameId === topFrame && !/samedocument/i.test(navigationType)) this.#departures++
    })
    await page.forEachSession((session) =>
      Promise.all([
        session.send('Runtime.enable'),
        session.send('Log.enable'),
        this.#followRequests(session, topFrame),
      ]),
    )
  }

  log({ level, message, sourceId, lineNumber }: PageEvents['console'][0]) {
    const entry = {
      level: CONSOLE_LEVELS.includes(level) ? level : level === 'assert' ? 'error' : 'info',
      message: cut(message),
      ...(sourceId && { source: cut(sourceId) }),
      ...(lineNumber && { line: lineNumber }),
      timestamp: new Date().toISOString(),
    }
    if (this.logs.push(entry) > MAX_LOGS) this.logs.shift()
  }

  /** The top frame's document could not be loaded. */
  onLoadFailed(listener: (error: string) => void): () => void {
    this.#loadFailureListeners.add(listener)
    return () => this.#loadFailureListeners.delete(listener)
  }

  #followRequests(session: DevToolsSession, topFrame: string) {
    const running = new Map<string, { url: string; departures: number; isTopDocument: boolean }>()
    session.on('Network.requestWillBeSent', ({ requestId, request: { url }, type, frameId }) => {
      const isTopDocument = type === 'Document' && frameId === topFrame
      running.set(requestId, { url: cut(url), departures: this.#departures, isTopDocument })
    })
    session.on('Network.responseReceived', ({ requestId, response: { url, status } }) => {
      if (status < 400) return
      running.delete(requestId) // the browser goes on to abort it, which says less than the status
      // The browser asks for this one by itself.
      if (!url.endsWith('/favicon.ico')) this.#failed(cut(url), `HTTP ${status}`)
    })
    session.on('Network.loadingFinished', ({ requestId }) => running.delete(requestId))
    session.on('Network.loadingFailed', ({ requestId, errorText }) => {
      const request = running.get(requestId)
      running.delete(requestId)
      if (!request || (request.departures < this.#departures && LEFT_PAGE_ERRORS.includes(errorText))) return
      this.#failed(request.url, errorText)
      if (request.isTopDocument && errorText !== ABORTED)
        for (const listener of this.#loadFailureListeners) listener(errorText)
    })
    // Without buffers: nobody reads the bodies, and a game's assets are large.
    return session.send('Network.enable', {
      maxTotalBufferSize: 1,
      maxResourceBufferSize: 1,
      maxPostDataSize: 1,
    })
  }

  #failed(url: string, error: string) {
    const entry = { url, error, timestamp: new Date().toISOString() }
    if (this.failedRequests.push(entry) > MAX_FAILED_REQUESTS) this.failedRequests.shift()
  }
}

function cut(text: string) {
  return text.length > MAX_MESSAGE_LENGTH ? `${text.slice(0, MAX_MESSAGE_LENGTH)}...` : text
}
