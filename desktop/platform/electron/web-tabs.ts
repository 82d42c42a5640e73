/*
 * Builds the tabs of a browser panel. Each tab is an ElectronView over one shared session, and the
 * caller's rules decide about navigation, links and popups. An ElectronTab mostly hands calls on
 * to its view and page, and turns their events into its own. A popup that the rules let through
 * gets a page of its own under the same guard, and its presses are told as the tab's.
 */
import { EventEmitter } from 'node:events'
import { rmSync } from 'node:fs'
import {
  app,
  clipboard,
  Menu,
  session,
  WebContentsView,
  type MenuItemConstructorOptions,
  type Session,
  type WebContents,
} from 'electron'
import { MAX_UNASKED_DOWNLOADS, reserveDownloadPath } from '../download-path.ts'
import type { MenuItem } from '../index.ts'
import type { WebTab, WebTabEvents, WebTabRules, WebTabs } from '../web-tab.ts'
import { ElectronPage, SANDBOXED } from './page.ts'
import { ElectronView } from './view.ts'
import { nativeWindow } from './windows.ts'

const BROWSER_PARTITION = 'persist:brivalto-browser'
const PERMISSIONS = ['clipboard-sanitized-write', 'fullscreen', 'pointerLock']
const POPUP = { width: 520, height: 680, autoHideMenuBar: true, webPreferences: SANDBOXED }
const ERR_ABORTED = -3

export function createWebTabs(): WebTabs {
  let prepared: Session | undefined
  // Made at first use and then kept. Preparing it again would put a second download listener on
  // the same partition's session, and each download would count twice.
  const storage = () => (prepared ??= prepareSession())
  return {
    needsScreen: false,
    create: (_window, rules) => new ElectronTab(storage(), rules),
    async clearData() {
      const clearings = [storage().clearStorageData(), storage().clearCache(), storage().clearAuthCache()]
      await Promise.allSettled(clearings)
      // allSettled has waited for all three, so a failure is passed on only when nothing is still
      // being cleared. Awaiting a settled promise again gives its result or throws its reason.
      for (const clearing of clearings) await clearing
    },
  }
}

function prepareSession() {
  const storage = session.fromPartition(BROWSER_PARTITION)
  // Some sites turn away embedded browsers.
  storage.setUserAgent(storage.getUserAgent().replace(/ (Electron|Brivalto[\w-]*)\/\S+/gi, ''))
  const unasked = new WeakMap<WebContents, number>()
  storage.on('will-download', (event, item, contents) => {
    // Counts a page's downloads in a row that no user gesture started; one with a gesture sets the
    // count back to 0. With a limit of 3, say, the fourth unasked one in a row would be cancelled.
    const count = item.hasUserGesture() ? 0 : (unasked.get(contents) ?? 0) + 1
    unasked.set(contents, count)
    if (count > MAX_UNASKED_DOWNLOADS) return event.preventDefault()
    try {
      const path = reserveDownloadPath(app.getPath('downloads'), item.getFilename())
      // With a path set, Electron shows no save dialog. The dialog options that ElectronView sets
      // for the same download therefore only matter when reserving a path has failed.
      item.setSavePath(path)
      // A cancelled or interrupted download gives up its reserved path. `force` keeps a file that
      // is already gone from throwing.
      item.once('done', (_done, state) => state === 'completed' || rmSync(path, { force: true }))
    } catch (error) {
      console.warn('The downloads folder is not writable', error) // without a path Electron asks for one
    }
  })
  return storage
}

class ElectronTab extends EventEmitter<WebTabEvents> implements WebTab {
  #view: ElectronView
  /**
   * Where the last context menu was asked for, in the page. `inspect` opens the element at this
   * point, so it belongs to the menu that was shown last.
   */
  #menuPoint = { x: 0, y: 0 }

  constructor(storage: Session, rules: WebTabRules) {
    super()
    const native = new WebContentsView({ webPreferences: { ...SANDBOXED, session: storage } })
    this.#view = new ElectronView(nativeWindow, native)
    // Has to follow the ElectronView constructor, which sets black. Pages that set no background
    // are drawn on white, as browsers do.
    native.setBackgroundColor('#ffffff')
    guard(this.#view.page, rules)
    this.#contents.setWindowOpenHandler(({ url, disposition }) => {
      // Only a window that asks for features of its own, such as a size, comes as "new-window". A
      // plain link to a new tab has another disposition and goes to openLink.
      if (disposition === 'new-window' && rules.allowsPopup(url))
        return { action: 'allow', overrideBrowserWindowOptions: POPUP }
      rules.openLink(url)
      return { action: 'deny' }
    })
    this.#contents.on('did-create-window', (window) => {
      const popup = new ElectronPage(window.webContents, window)
      guard(popup, rules)
      void popup.watchPresses(() => this.emit('pressed'))
      rules.popupOpened(popup)
    })
    this.#forwardEvents()
  }

  get isLoading() {
    return !this.#view.page.isClosed && this.#contents.isLoadingMainFrame()
  }

  get canGoBack() {
    return this.#canGo(-1)
  }

  get canGoForward() {
    return this.#canGo(1)
  }

  page = async () => this.#view.page
  moveTo: WebTab['moveTo'] = (window) => this.#view.moveTo(window)
  setBounds: WebTab['setBounds'] = (bounds) => this.#view.setBounds(bounds)
  reload = () => this.#view.page.reload()
  stop = () => this.#contents.stop()
  showMenu = (items: MenuItem[]) => Menu.buildFromTemplate(items as MenuItemConstructorOptions[]).popup()
  copyText = (text: string) => void clipboard.writeText(text)
  inspect = () => this.#contents.inspectElement(this.#menuPoint.x, this.#menuPoint.y)
  destroy = () => this.#view.page.destroy()

  setVisible(visible: boolean) {
    this.#view.setVisible(visible)
    this.#view.page.setMuted(!visible)
  }

  load(url: string) {
    this.#view.page.load(url).catch(() => {}) // "did-fail-load" tells
  }

  go(offset: number) {
    if (this.#canGo(offset)) this.#contents.navigationHistory.goToOffset(offset)
  }

  get #contents() {
    return this.#view.page.contents
  }

  /**
   * The closed check comes first, because the contents of a closed page can no longer be asked for
   * their history.
   */
  #canGo(offset: number) {
    return !this.#view.page.isClosed && this.#contents.navigationHistory.canGoToOffset(offset)
  }

  #forwardEvents() {
    const { page } = this.#view
    const { contents } = page
    void page.watchPresses(() => this.emit('pressed'))
    page.on('process-gone', () => this.emit('process-gone'))
    page.on('fullscreen-changed', (isFullscreen) => this.emit('fullscreen-changed', isFullscreen))
    page.on('key-down', (key, preventDefault) => this.emit('key-down', key, preventDefault))
    contents.on('did-start-loading', () => this.emit('loading-started'))
    contents.on('did-stop-loading', () => this.emit('changed'))
    contents.on('did-navigate', (_event, url) => this.emit('navigated', url))
    // Changes of the fragment and history.pushState load no document, so "did-navigate" stays
    // silent about them. Those inside frames are left out, because they don't change the tab's
    // address.
    contents.on(
      'did-navigate-in-page',
      (_event, url, isMainFrame) => isMainFrame && this.emit('navigated', url),
    )
    contents.on('page-title-updated', (_event, title) => this.emit('title', title))
    contents.on('page-favicon-updated', (_event, urls) => this.emit('icons', urls))
    // A load that is broken off, by stop() or by a newer navigation, also ends here with
    // ERR_ABORTED, and isn't told as a failure.
    contents.on('did-fail-load', (_event, code, description, url, isMainFrame) => {
      if (isMainFrame && code !== ERR_ABORTED) this.emit('load-failed', { description, code, url })
    })
    contents.on('context-menu', (_event, click) => {
      this.#menuPoint = click
      this.emit('context-menu', click)
    })
  }
}

/**
 * Sets the hooks through which a page asks for permissions, navigation and popups. Frames may
 * navigate freely; only the main frame's address is put to the rules. decidePopup opens the link
 * elsewhere and returns undefined, so no popup comes of it.
 */
function guard(page: ElectronPage, rules: WebTabRules) {
  page.allowsPermission = ({ permission }) => PERMISSIONS.includes(permission)
  page.allowsNavigation = ({ url, isMainFrame, startedWith }) =>
    !isMainFrame || rules.allowsNavigation(url, startedWith !== undefined)
  page.decidePopup = ({ url }) => {
    rules.openLink(url)
    return undefined
  }
}
