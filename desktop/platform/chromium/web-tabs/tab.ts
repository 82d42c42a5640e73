/*
 * Runs one browser tab as a list of pages, its own page first and its popups after it, with the
 * last one on screen. A load opens the page when there is none, then goes through `#command`,
 * which clears popups and a dialog before it sends. Input goes to the top page. What pages report,
 * and the browser's protocol events, update the address, history and loading state and leave as
 * emitted events. After the list changes, `#topChanged` brings picture and status in line with the
 * new top.
 */
import { EventEmitter } from 'node:events'
import { errorMessage } from '#shared/core/error-message.ts'
import { MODIFIER_BITS, type ScreenInput, type ScreenKey } from '#shared/desktop/browser-screen.ts'
import { ignoreClosedTarget } from '../../devtools.ts'
import { MAX_UNASKED_DOWNLOADS } from '../../download-path.ts'
import type { MenuItem } from '../../index.ts'
import type { WebTab, WebTabEvents, WebTabRules } from '../../web-tab.ts'
import type { Size } from '../../window.ts'
import type { ChromiumPage } from '../page.ts'
import { CastPage } from './cast-page.ts'
import { FrameFeed } from './frame-server.ts'
import type { PageReport } from './page-scripts/index.ts'

/** The interface clips the picture itself, and reports a minimised window as a hidden panel. */
const SURFACE = { size: { width: Infinity, height: Infinity }, zoomFactor: 1, isOnScreen: true }
export const EMPTY_PAGE = 'about:blank'

interface TabNeeds {
  rules: WebTabRules
  uploads: string
  openPage(): Promise<{ page: ChromiumPage; framesOrigin: string }>
}

/** A tab with its popups. It outlives its page: after the browser ended, the next load opens a new one. */
export class ChromiumTab extends EventEmitter<WebTabEvents> implements WebTab {
  readonly frames = new FrameFeed()
  #needs: TabNeeds
  #framesUrl = ''
  /**
   * Set from the first need of a page until that page closes or fails to open, so callers at the
   * same time share one page.
   */
  #opening: Promise<CastPage> | undefined
  /** The tab's own page, then its popups. The last one is shown. */
  #casts: CastPage[] = []
  /**
   * The address last asked for or reached. It outlives the page, so `reload` can load it again in
   * a new one.
   */
  #url = ''
  #history = { entries: [] as number[], index: 0 }
  /**
   * A count, not a flag: of two overlapping loads, the first to finish must not end the loading
   * state of the other.
   */
  #pendingLoads = 0
  #isFrameLoading = false
  #size: Size = { width: 0, height: 0 }
  #isVisible = false
  #isDestroyed = false
  #menu: MenuItem[] = []
  #unaskedDownloads = 0

  constructor(needs: TabNeeds) {
    super()
    this.#needs = needs
  }

  get isLoading() {
    return this.#pendingLoads > 0 || this.#isFrameLoading
  }

  get canGoBack() {
    return this.#history.index > 0
  }

  get canGoForward() {
    return this.#history.index < this.#history.entries.length - 1
  }

  get isVisible() {
    return this.#isVisible
  }

  async page() {
    return (await this.#cast()).page
  }

  load(url: string) {
    this.#url = url
    this.#pendingLoads++
    this.emit('loading-started')
    void this.#cast()
      .then(
        () => this.#command((page) => page.devtools.send('Page.navigate', { url })),
        (error) => this.emit('load-failed', { description: errorMessage(error) }),
      )
      .then(() => {
        this.#pendingLoads--
        this.emit('changed')
      })
  }

  /**
   * With entries [7, 9, 12] and index 1, an offset of -1 goes to entry 7. An offset of 2 finds
   * nothing and is ignored.
   */
  go(offset: number) {
    const entryId = this.#history.entries[this.#history.index + offset]
    if (entryId !== undefined)
      void this.#command((page) => page.devtools.send('Page.navigateToHistoryEntry', { entryId }))
  }

  reload() {
    const page = this.#casts[0]?.page
    if (!page || page.url === EMPTY_PAGE) this.load(this.#url)
    else void this.#command(() => page.devtools.send('Page.reload'))
  }

  stop() {
    void this.#command((page) => page.devtools.send('Page.stopLoading'))
  }

  moveTo: WebTab['moveTo'] = (window) => window && SURFACE

  /**
   * Only stores the size. The pages get it at the next `#showTop`, which runs when visibility or
   * the top page changes.
   */
  setBounds({ width, height }: Size) {
    this.#size = { width, height }
  }

  setVisible(visible: boolean) {
    this.#isVisible = visible
    this.#showTop()
  }

  showMenu(items: MenuItem[]) {
    // The other items would act on the page behind the popup.
    this.#menu = this.#casts.length > 1 ? items.filter(({ role }) => role) : items
    // The `click` handlers stay here and only plain fields are sent. The choice comes back as an
    // index into `#menu`, so both lists must keep the same order.
    const shown = this.#menu.map(({ type, role, label, enabled }) => ({ type, role, label, enabled }))
    if (shown.length > 0) this.emit('screen', { type: 'menu', items: shown })
  }

  copyText(text: string) {
    this.emit('screen', { type: 'copy', text })
  }

  async receive(input: ScreenInput) {
    const top = this.#casts.at(-1)
    if (!top || (input.type === 'key' && this.#isTaken(input.event))) return
    // Leaves out the tab's own page, so without a popup this closes nothing.
    if (input.type === 'close-popup') return this.#casts.slice(1).at(-1)?.page.destroy()
    if (input.type === 'choose-item') {
      const item = this.#menu[input.index]
      if (item?.role) await top.edit(item.role)
      return item?.click?.()
    }
    if (input.type === 'watch') return this.#sendStatus()
    await top.receive(input)
  }

  destroy() {
    // A page that is still opening isn't in the list yet. `#open` checks this flag and destroys it
    // on arrival.
    this.#isDestroyed = true
    for (const { page } of this.#casts) page.destroy()
  }

  owns(page: ChromiumPage) {
    return this.#casts.some((cast) => cast.page === page)
  }

  hasFrame(id: string) {
    return this.#casts.some(({ page }) => page.hasFrame(id))
  }

  /** Counts a download that begins, and says whether it may. */
  takeDownload() {
    // The count starts again at each reported press, so the limit is for downloads in a row
    // without one.
    return ++this.#unaskedDownloads <= MAX_UNASKED_DOWNLOADS
  }

  /** Takes a page that the browser opened for one of this tab's pages: as a popup, or only for its address. */
  adopt(page: ChromiumPage, opener: ChromiumPage) {
    // A popup is kept only if the tab's own page asked for it and the rules allow its address. A
    // popup's own popup is refused, and its address goes to `openLink`.
    const { rules } = this.#needs
    const from = this.#casts.find((cast) => cast.page === opener)
    const request = from?.windowRequest
    // One request answers for one page, so the next page can't be judged by this one's address.
    if (from) from.windowRequest = undefined
    if (request?.isPopup && from === this.#casts[0] && rules.allowsPopup(request.url)) {
      this.#add(page)
      page.on('document-changed', () => this.#sendStatus())
      return rules.popupOpened(page)
    }
    const refuse = (url: string) => {
      discard(page)
      rules.openLink(url)
      return false
    }
    if (request) refuse(request.url)
    // A form with a target: only its first request tells where it goes.
    else page.allowsNavigation = ({ url }) => refuse(url)
  }

  #cast() {
    // A failure clears the field, so the next call tries again instead of getting the same
    // rejection.
    return (this.#opening ??= this.#open().catch((error) => {
      this.#opening = undefined
      throw error
    }))
  }

  async #open() {
    const { page, framesOrigin } = await this.#needs.openPage()
    this.#framesUrl = framesOrigin + this.frames.path
    if (this.#isDestroyed) {
      page.destroy()
      throw new Error('That tab is closed.')
    }
    const cast = this.#add(page)
    const lost = () => {
      this.#isFrameLoading = false
      this.emit('process-gone')
    }
    page.on('process-gone', lost)
    // The listener from `#add` was registered earlier and has already removed the tab's own page,
    // so only popups are left here. They close with it.
    page.once('closed', () => {
      for (const popup of this.#casts.splice(0)) popup.page.destroy()
      this.#opening = undefined
      this.#history = { entries: [], index: 0 }
      lost()
    })
    // Waiting for both means that a load is sent only once its navigation events are followed.
    await Promise.all([cast.ready, this.#followNavigation(page)])
    return cast
  }

  #add(page: ChromiumPage) {
    const { rules, uploads } = this.#needs
    const cast = new CastPage(page, uploads)
    page.allowsNavigation = ({ url, isMainFrame, startedWith }) =>
      !isMainFrame || rules.allowsNavigation(url, startedWith !== undefined)
    cast.on('screen', (message) => cast === this.#casts.at(-1) && this.emit('screen', message))
    cast.on('frame', (jpeg) => cast === this.#casts.at(-1) && this.frames.publish(jpeg))
    cast.on('link', (url) => rules.openLink(url))
    cast.on('dialog-changed', () => this.#sendStatus())
    cast.on('report', (report) => this.#onReport(cast, report))
    page.once('closed', () => {
      this.#casts = this.#casts.filter((other) => other !== cast)
      this.#topChanged()
    })
    this.#casts.push(cast)
    this.#topChanged()
    return cast
  }

  #topChanged() {
    this.#showTop()
    this.#sendStatus()
  }

  #showTop() {
    // A size such as 800 by 0 counts as no room, and then even the top page is told to show
    // nothing.
    const hasRoom = this.#isVisible && this.#size.width > 0 && this.#size.height > 0
    for (const cast of this.#casts) cast.show(hasRoom && cast === this.#casts.at(-1) ? this.#size : undefined)
  }

  #sendStatus() {
    const top = this.#casts.at(-1)
    const popupUrl = this.#casts.length > 1 ? top?.page.url : undefined
    this.emit('screen', { type: 'status', framesUrl: this.#framesUrl, popupUrl, dialog: top?.dialog })
  }

  /**
   * The order of the checks matters: refused links and presses count from any page, title and
   * icons only from the tab's own, and the rest only from the top page of a visible tab.
   */
  #onReport(cast: CastPage, report: PageReport) {
    if (report.type === 'refused') return this.#needs.rules.allowsNavigation(report.url, false)
    if (report.type === 'pressed') {
      this.#unaskedDownloads = 0
      return this.emit('pressed')
    }
    const isOwnPage = cast === this.#casts[0]
    if (report.type === 'title') return isOwnPage && this.emit('title', report.title)
    if (report.type === 'icons') return isOwnPage && this.emit('icons', report.urls)
    if (!this.#isVisible || cast !== this.#casts.at(-1)) return
    if (report.type === 'context-menu') this.emit('context-menu', report)
    else this.emit('screen', report)
  }

  #isTaken({ type, key, modifiers, autoRepeat }: ScreenKey) {
    if (type !== 'keyDown' || this.#casts.length > 1) return false
    const has = (name: keyof typeof MODIFIER_BITS) => (modifiers & MODIFIER_BITS[name]) !== 0
    const press = {
      key,
      isAutoRepeat: autoRepeat,
      control: has('control'),
      meta: has('meta'),
      alt: has('alt'),
      shift: has('shift'),
    }
    let isTaken = false
    // Listeners run before `emit` returns, so a call to the callback from within one is seen
    // below. A later call would come too late, as the key has then gone to the page.
    this.emit('key-down', press, () => (isTaken = true))
    return isTaken
  }

  /** Clears the way first: a popup would hide the result, and a dialog blocks the page. */
  async #command(send: (page: ChromiumPage) => Promise<unknown>) {
    const [cast, ...popups] = this.#casts
    for (const { page } of popups) page.destroy()
    if (cast?.dialog) await cast.receive({ type: 'answer-dialog', accept: false }).catch(ignoreClosedTarget)
    if (cast) await send(cast.page).catch(ignoreClosedTarget)
  }

  #followNavigation(page: ChromiumPage) {
    const { devtools, targetId } = page
    const navigated = (url: string) => {
      this.#url = url
      this.emit('navigated', url)
      this.#readHistory(page).catch(ignoreClosedTarget)
    }
    // Error texts by request. A document's request has the same id as its loader, which is how the
    // navigation below finds the reason.
    const failures = new Map<string, string>()
    devtools.on('Network.loadingFailed', ({ type, requestId, errorText }) => {
      if (type === 'Document') failures.set(requestId, errorText.replace('net::', ''))
    })
    devtools.on(
      'Page.frameNavigated',
      ({ frame: { id, url, urlFragment = '', unreachableUrl, loaderId } }) => {
        // A page's main frame has the id of its target, so this leaves out inner frames.
        if (id !== targetId || url === EMPTY_PAGE) return
        // For a failed load, `url` is that of the browser's error page and `unreachableUrl` the
        // one asked for. The fragment comes separately.
        navigated(unreachableUrl ?? url + urlFragment)
        if (unreachableUrl) this.emit('load-failed', { description: failures.get(loaderId) ?? 'ERR_FAILED' })
        failures.clear()
      },
    )
    devtools.on('Page.navigatedWithinDocument', ({ frameId, url }) => frameId === targetId && navigated(url))
    devtools.on('Page.frameStartedLoading', ({ frameId }) => {
      if (frameId !== targetId) return
      this.#isFrameLoading = true
      this.emit('loading-started')
    })
    devtools.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId !== targetId) return
      this.#isFrameLoading = false
      this.emit('changed')
      this.#readHistory(page).catch(ignoreClosedTarget)
    })
    // Only for the reason of a failed load, so no response is kept.
    return devtools.send('Network.enable', {
      maxTotalBufferSize: 0,
      maxResourceBufferSize: 0,
      maxPostDataSize: 1,
    })
  }

  async #readHistory({ devtools }: ChromiumPage) {
    const { entries, currentIndex } = await devtools.send('Page.getNavigationHistory')
    // Hides the blank page that a tab may start with. Entries [blank, A, B] with current index 2
    // become [A, B] with index 1: back is possible, forward isn't.
    const first = entries[0]?.url === EMPTY_PAGE ? 1 : 0
    this.#history = { entries: entries.slice(first).map(({ id }) => id), index: currentIndex - first }
    this.emit('changed')
  }
}

/** Closes a page that nobody asked for. Not at once: a held page that closes blocks its opener. */
export function discard(page: ChromiumPage) {
  // Until the page is ready and destroyed, it may not load anything.
  page.allowsNavigation = () => false
  void page.ready.then(() => page.destroy())
}
