/*
 * Carries out an agent's browser requests in the project's visible tabs. A request claims its
 * project, brings up the panel, picks the tab and waits for it to be shown and loaded; then it
 * performs actions, reads the page and may take a picture. One abort signal joins cancellation,
 * closing and the time limit, and while the page is worked on a dialog ends the work too. Between
 * steps, `check` confirms that the person still has the same tab in view, so input doesn't go to
 * another one.
 */
import { isBrowserUrl } from '#shared/core/browser-url.ts'
import type { PageDialog } from '#shared/desktop/browser-screen.ts'
import type { BrowserAction, BrowserUseRequest, BrowserUseResult } from '#shared/game/browser-use.ts'
import type { Point, Target } from '#shared/game/playtest-actions.ts'
import { loadSharp } from '../../../daemon/core/image-library.ts'
import { untilAborted } from '../../../daemon/core/until-aborted.ts'
import type { Page } from '../../platform/window.ts'
import { abortableDelay, pressButton, pressKey, runScript } from '../page-input/index.ts'
import { focusTarget, isInView, readPage, targetPoint } from '../page-input/scripts.ts'
import type { BrowserViews } from './browser-views.ts'

/** Below the 30 seconds that the service waits for an answer. */
const REQUEST_TIMEOUT = 25_000
const TOO_LONG =
  "The browser didn't finish this within 25 seconds. If the page hangs, navigate to it again; otherwise send fewer actions."
const POLL_INTERVAL = 50
const MAX_POLLS = 100
const MAX_DIALOG_TEXT = 500
const PAUSE_AFTER_ACTION = 50
const MAX_ACTIONS = 20
const JPEG_QUALITY = 80

/**
 * A class of its own because `act` and `#run` must tell a change of tab, after which work can
 * sometimes go on, from other failures.
 */
class TabSwitched extends Error {
  /** Set when a link in the page opened the tab that is shown now. */
  readonly openedTab: string | undefined

  constructor(openedTab?: string) {
    super('The user closed or switched the browser tab; inspect tabs before continuing')
    this.openedTab = openedTab
  }
}

/** The page that a request works on. */
interface Work {
  page: Page
  /**
   * Ends with the request, and also when the page opens a dialog, since `untilDialog` joins the
   * two.
   */
  signal: AbortSignal
  /** Throws when the request was cancelled, the person switched tabs or the page failed. */
  check: () => void
}

/** Carries out `browser_use` in the tabs that the person sees; one request at a time in each project. */
export class DesktopBrowserDriver {
  #views: BrowserViews
  #reveal: (projectId: string) => void
  /**
   * The request under way in each project, by project id. An entry is what keeps a second request
   * out, so it must be removed however the first one ends.
   */
  #running = new Map<string, AbortController>()

  constructor(views: BrowserViews, reveal: (projectId: string) => void) {
    this.#views = views
    this.#reveal = reveal
  }

  async request(input: BrowserUseRequest, cancel: AbortSignal): Promise<BrowserUseResult> {
    // Nothing is awaited between this test and the `set` below, so two requests can't both get
    // past it.
    if (this.#running.has(input.projectId))
      throw new Error("Another agent is using this project's browser; wait for it to finish")
    const closing = new AbortController()
    const timeout = AbortSignal.timeout(REQUEST_TIMEOUT)
    this.#running.set(input.projectId, closing)
    try {
      return await this.#run(input, AbortSignal.any([cancel, closing.signal, timeout]))
    } catch (error) {
      // Whatever error the time limit led to, the agent gets the advice in `TOO_LONG`, unless the
      // caller had cancelled as well.
      throw timeout.aborted && !cancel.aborted ? new Error(TOO_LONG) : error
    } finally {
      this.#running.delete(input.projectId)
    }
  }

  close() {
    // Aborting is enough: each request removes its own entry in `finally`.
    for (const request of this.#running.values()) request.abort()
  }

  async #run(
    { projectId, operation, url = '', actions, ...input }: BrowserUseRequest,
    signal: AbortSignal,
  ): Promise<BrowserUseResult> {
    const views = this.#views
    // Checked before the panel is revealed or a tab is opened, so a bad address changes nothing on
    // the screen.
    if ((operation === 'open' || operation === 'navigate') && !isBrowserUrl(url))
      throw new Error('Provide an HTTP or HTTPS URL without credentials')
    this.#reveal(projectId)
    if (!(await poll(() => views.attached(projectId), signal)))
      throw new Error('Open this project in the desktop app to use its browser')
    if (operation === 'tabs') return { state: views.state(projectId) }

    // Opening makes the new tab the active one, and its id serves from here on. Other operations
    // must name their tab, except `tabs`, which has already returned.
    const tabId = operation === 'open' ? views.open(projectId, url).active : input.tabId
    if (!tabId) throw new Error("tabId is required; use tabs to see the project's tabs")
    if (operation === 'close') {
      views.close(projectId, tabId)
      return { state: views.state(projectId) }
    }
    views.select(projectId, tabId)
    if (operation === 'navigate') views.navigate(projectId, tabId, url)

    const page = await untilAborted(views.page(projectId, tabId), signal)
    const result = untilDialog(page, signal, async (pageSignal) => {
      const work = await this.#begin(projectId, tabId, { page, signal: pageSignal })
      await this.#waitForLoad(projectId, tabId, work)
      if (operation === 'act') {
        await act(work, actions)
        await this.#waitForLoad(projectId, tabId, work) // a click may have followed a link
      }
      const facts = await runScript(page, readPage, [], pageSignal)
      work.check()
      const screenshot = operation === 'capture' ? await capture(work, facts.viewport.width) : undefined
      return { state: views.state(projectId), page: facts, screenshot }
    })
    return await result.catch((error) => {
      // When the last action followed a link into a new tab, the actions did succeed, so the
      // answer is a reading of that tab. The second run is a `read` and can't come back here
      // again, and it shares the signal and so the remaining time.
      if (operation !== 'act' || !(error instanceof TabSwitched) || !error.openedTab) throw error
      return this.#run({ projectId, operation: 'read', tabId: error.openedTab }, signal)
    })
  }

  async #begin(projectId: string, tabId: string, { page, signal }: Omit<Work, 'check'>): Promise<Work> {
    const views = this.#views
    // Remembered now, so that any later change of selection is noticed, even if the person returns
    // to the same tab.
    const revision = views.selectionRevision(projectId)
    const isSelected = () => views.selectionRevision(projectId) === revision
    const isVisible = () => views.pageVisible(projectId, tabId)
    const failure = () => this.#tab(projectId, tabId)?.error
    // A changed selection or a failed tab also ends the wait, as waiting longer wouldn't help.
    // Neither throws here; the `check` in `#waitForLoad` reports them with the right error.
    if (!(await poll(() => isVisible() || !isSelected() || failure() !== undefined, signal)))
      throw new Error('The browser page must be visible; open its panel and try again')

    const check = () => {
      signal.throwIfAborted()
      // First, since a tab that failed is hidden too.
      if (isSelected() && failure()) throw new Error(failure())
      if (page.isClosed || !isSelected() || !isVisible())
        throw new TabSwitched(views.openedBy(projectId, tabId))
      const dialog = views.dialog(projectId, tabId)
      if (dialog) throw dialogWaits(dialog)
    }
    return { page, signal, check }
  }

  /** Goes on after a while: a page may keep loading for ever. */
  async #waitForLoad(projectId: string, tabId: string, { signal, check }: Work) {
    // A tab that is gone counts as loaded, so the wait ends at once and `check` gives the reason.
    await poll(() => !this.#tab(projectId, tabId)?.loading, signal)
    check()
  }

  #tab(projectId: string, tabId: string) {
    return this.#views.state(projectId).tabs.find(({ id }) => id === tabId)
  }
}

/** Ends the work when the page opens a dialog: it then answers nothing until the person has. */
async function untilDialog<Result>(
  page: Page,
  signal: AbortSignal,
  work: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  // A controller of its own, so that a dialog stops this work without aborting the request's
  // signal.
  const opened = new AbortController()
  const stopListening = page.devtools.on('Page.javascriptDialogOpening', (dialog) =>
    opened.abort(dialogWaits(dialog)),
  )
  try {
    return await work(AbortSignal.any([signal, opened.signal]))
  } catch (error) {
    // The dialog is the cause, whatever error the aborted step threw. Without a dialog the reason
    // is undefined and the original error goes on.
    throw opened.signal.reason ?? error
  } finally {
    stopListening()
  }
}

function dialogWaits({ type, message }: Pick<PageDialog, 'type' | 'message'>) {
  const text = message.slice(0, MAX_DIALOG_TEXT)
  return new Error(
    `The page opened a dialog and does nothing until the person answers it: ${type}() "${text}". Ask them to answer it in the Browser panel, then read the page again.`,
  )
}

/** Whether the condition came true within about five seconds. */
async function poll(isMet: () => boolean, signal: AbortSignal) {
  signal.throwIfAborted()
  // 100 polls of 50 ms make about five seconds. The condition is tested before each pause, so one
  // that already holds costs no delay, and once more after the last.
  for (let polls = 0; polls < MAX_POLLS && !isMet(); polls++) await abortableDelay(POLL_INTERVAL, signal)
  return isMet()
}

async function act(work: Work, actions: BrowserAction[] = []) {
  if (actions.length === 0 || actions.length > MAX_ACTIONS)
    throw new Error(`Provide 1 to ${MAX_ACTIONS} browser actions`)
  // Waits at the end don't count as undone work. For click, wait, wait this is 0: a tab opened by
  // the click is noticed at index 1, and `TabSwitched` goes on to `#run`, which reads the new tab.
  // For click, type it is 1, so the agent is told to send the rest again.
  const last = actions.findLastIndex(({ type }) => type !== 'wait')
  for (const [index, action] of actions.entries()) {
    try {
      work.check()
      await perform(work, action)
    } catch (error) {
      if (error instanceof TabSwitched && error.openedTab && index <= last) throw actionsLeft(error.openedTab)
      throw error
    }
    // Gives the page a moment to react, so that the next check can notice a new tab or a dialog.
    await abortableDelay(PAUSE_AFTER_ACTION, work.signal)
  }
}

function actionsLeft(openedTab: string) {
  return new Error(
    `A link opened a new tab, which the browser shows now, and the actions after it weren't done. Send them again for the tab they are meant for; the new one has tabId "${openedTab}".`,
  )
}

async function perform({ page, signal, check }: Work, action: BrowserAction) {
  const { devtools } = page
  switch (action.type) {
    case 'click': {
      const point = await findPoint(page, action.target, signal)
      await untilAborted(devtools.send('Input.dispatchMouseEvent', { type: 'mouseMoved', ...point }), signal)
      // Finding the point and moving the mouse take time, in which the tab may have changed; the
      // press must not land in another one.
      check()
      return await pressButton(devtools, point, signal)
    }
    case 'type':
      // The text goes to whatever has the focus, so the target must take it first.
      if (!(await runScript(page, focusTarget, [action.target], signal)))
        throw new Error('The target was not found or is not editable')
      check()
      return await untilAborted(devtools.send('Input.insertText', { text: action.text }), signal)
    case 'press':
      return await pressKey(page, action.key, action.duration ?? 0, signal)
    case 'scroll':
      // Called for its refusal when the point is out of view. The coordinates sent are the
      // action's own.
      await findPoint(page, action, signal)
      // The order matters: the action may replace the default `deltaX`, but its own `type`,
      // `scroll`, must give way to the event's.
      return await untilAborted(
        devtools.send('Input.dispatchMouseEvent', { deltaX: 0, ...action, type: 'mouseWheel' }),
        signal,
      )
    case 'wait':
      return await abortableDelay(action.milliseconds, signal)
  }
}

/**
 * Coordinates are returned unchanged once they prove to be in view; any other target is looked up
 * in the page.
 */
async function findPoint(page: Page, target: Target, signal: AbortSignal): Promise<Point> {
  if ('x' in target) {
    if (await runScript(page, isInView, [target], signal)) return target
    throw new Error(
      'The point is outside the visible part of the page; choose one inside it, or name the element',
    )
  }
  const point = await runScript(page, targetPoint, [target], signal)
  if (!point) throw new Error('The target was not found; read the page again or use screenshot coordinates')
  if (point === 'unreachable')
    throw new Error("The target is outside the visible part of the page, and a person can't scroll to it")
  return point
}

/** In CSS pixels also on a dense display, so that its coordinates can be clicked. */
async function capture({ page, signal, check }: Work, viewportWidth: number) {
  const [picture, sharp] = await untilAborted(Promise.all([page.captureJpeg(95), loadSharp()]), signal)
  // The person may have switched tabs during the capture, and then the picture must not be
  // returned.
  check()
  // A picture 2400 pixels wide of a viewport of 1200 is halved, so a position in it is also a
  // position in the page. A smaller one keeps its size.
  const { data, info } = await sharp(picture)
    .resize({ width: viewportWidth, withoutEnlargement: true })
    .jpeg({ quality: JPEG_QUALITY })
    .toBuffer({ resolveWithObject: true })
  return { width: info.width, height: info.height, data: data.toString('base64') }
}
