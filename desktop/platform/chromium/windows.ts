import { once } from 'node:events'
import type { Appearance, WindowArea } from '#shared/desktop/bridge.ts'
import { KeyedQueue } from '../../../daemon/core/keyed-queue.ts'
import { defaultWindowBounds } from '../../windows/bounds.ts'
import { evaluate, ignoreClosedTarget } from '../devtools.ts'
import type { MessageDialog, Windows } from '../index.ts'
import type { Page, Window, WindowOptions } from '../window.ts'
import { AppWindow } from './app-window.ts'
import { Browser, START_TIMEOUT, type BrowserSetup } from './browser.ts'
import type { Session } from './connection.ts'
import { askInWindow, DIALOG_SIZE } from './message-dialog.ts'
import { openNotifier } from './notifications.ts'
import type { ChromiumPage } from './page.ts'
import { openUnfocused } from './unfocused-window.ts'

const EMPTY_PAGE = 'data:text/html,<title>Brivalto</title><meta name="color-scheme" content="light dark">'
const EMPTY_WINDOW = `--app=${EMPTY_PAGE}`
/** After an update the first window waits while the interface is built, which this shows after a second. */
const WAITING = `<style>
  i { position: fixed; inset: 0; margin: auto; width: 24px; height: 24px; border-radius: 50%;
    border: 3px solid gray; border-top-color: transparent; animation: turn 1s linear infinite, show 1s step-end }
  @keyframes turn { to { rotate: 1turn } }
  @keyframes show { from { opacity: 0 } }
</style><i>`
const FLAGS = [
  '--window-size=1200,780',
  '--class=Brivalto',
  // This profile holds no passwords, so the system's key store need not be unlocked for it.
  '--password-store=basic',
  '--use-mock-keychain',
  '--autoplay-policy=no-user-gesture-required',
  // Lets 3D games run without a graphics card, as they do in playtests.
  '--enable-unsafe-swiftshader',
  // A stranger's game can't even ask for the camera. Fullscreen, pointer lock and copying need no prompt.
  '--deny-permission-prompts',
]
interface ChromiumWindowsOptions {
  setup: BrowserSetup
  profile: string
  /** More for the browser's command line, asked for when it starts. */
  flags: () => string[]
  chooseFolder: Windows['chooseFolder']
  /** For a link that the browser opened in a window of its own accord. */
  openElsewhere(url: string): void
  onAllClosed(): void
  onLost(reason: string): void
}

/** The visible browser and its app windows. */
export class ChromiumWindows implements Windows {
  readonly hasIntegratedTitleBar = false
  readonly chooseFolder: Windows['chooseFolder']
  #options: ChromiumWindowsOptions
  #browser: Browser | undefined
  /** The window that the browser starts with, until `create` takes it. */
  #firstPage: Promise<ChromiumPage> | undefined
  #expected: ((page: ChromiumPage) => void) | undefined
  #openings = new KeyedQueue()
  #windows = new Set<AppWindow>()
  #appearance: Appearance = 'system'
  #interfaceOrigin: string | undefined
  /** Opens with the first notification. */
  #notifier: Promise<Session> | undefined

  constructor(options: ChromiumWindowsOptions) {
    this.#options = options
    this.chooseFolder = options.chooseFolder
  }

  prepare() {
    if (this.#browser || this.#firstPage) return
    const { setup, profile, flags } = this.#options
    const browser = new Browser(setup, profile, [...FLAGS, ...flags(), EMPTY_WINDOW])
    this.#browser = browser
    browser.on('page', (page, opener) => this.#sort(page, opener))
    this.#firstPage = Promise.all([this.#nextPage(browser), browser.started]).then(([page]) => centered(page))
    this.#firstPage.catch(() => {}) // whoever takes it hears of the failure
    void this.#watch(browser)
  }

  async workArea(near?: Window) {
    this.prepare()
    const first = await this.#firstPage?.catch((error) => {
      this.#firstPage = undefined // the next window tries the browser again
      throw error
    })
    const page = near?.page ?? first ?? [...this.#windows][0]?.page
    if (!page) throw new Error('The browser has no window.')
    return await workAreaOf(page)
  }

  /** `isQuiet`: the person may be writing elsewhere, and keeps the keyboard. */
  async create(options: WindowOptions, isQuiet = false): Promise<AppWindow> {
    this.prepare()
    const first = this.#firstPage
    this.#firstPage = undefined
    const page = await (first ?? this.#openings.run('window', () => this.#openAnother(options, isQuiet)))
    await page.ready
    const window = this.#adopt(page)
    await window.setUp(options)
    if (options.bridge) {
      const { origin } = new URL(options.bridge.pageUrl)
      this.#interfaceOrigin = origin
      // The interface can't ask for it, since every prompt is denied. Frames get it only where `allow` says so.
      const permission = { name: 'clipboard-read' }
      const { root } = this.#browser!.connection
      await root.send('Browser.setPermission', { origin, permission, setting: 'granted' })
    }
    return window
  }

  /** The one that the person writes in. */
  get focused(): AppWindow | undefined {
    return [...this.#windows].find(({ isFocused }) => isFocused)
  }

  setAppearance(appearance: Appearance) {
    this.#appearance = appearance
    for (const window of this.#windows) this.#applyAppearance(window)
  }

  /** The page through which the shell notifies. */
  notifier(): Promise<Session> {
    return (this.#notifier ??= this.#openNotifier())
  }

  async showMessage(message: MessageDialog, parent?: Window) {
    const root = this.#browser?.connection.root
    const around =
      parent instanceof AppWindow
        ? await root?.send('Browser.getWindowForTarget', { targetId: parent.page.targetId })
        : undefined
    const { left = 0, top = 0, width = 0, height = 0 } = around?.bounds ?? {}
    const place = around && {
      x: left + Math.round((width - DIALOG_SIZE.width) / 2),
      y: top + Math.round((height - DIALOG_SIZE.height) / 3),
    }
    return await askInWindow(await this.create({ ...DIALOG_SIZE, ...place }), message)
  }

  async close() {
    const browser = this.#browser
    this.#browser = undefined
    await browser?.close()
  }

  async #openNotifier() {
    const forget = () => (this.#notifier = undefined)
    try {
      const page = await openNotifier(this.#browser!, this.#interfaceOrigin!)
      page.onEnd(forget)
      return page
    } catch (error) {
      forget()
      throw error
    }
  }

  async #watch(browser: Browser) {
    const answered = await browser.started.then(
      () => true,
      () => false,
    )
    const problem = await browser.ended
    if (this.#browser !== browser) return // closed by us
    this.#browser = undefined
    if (!answered) return // whoever takes the first page hears of it
    this.#firstPage = undefined
    if (problem) this.#options.onLost(problem)
    else this.#options.onAllClosed()
  }

  async #openAnother({ width, height }: WindowOptions, isQuiet: boolean) {
    const browser = this.#browser!
    const open = async () => {
      if (!isQuiet || !(await openUnfocused(browser, { width, height }, EMPTY_PAGE)))
        browser.handOver([`--window-size=${width},${height}`, EMPTY_WINDOW])
    }
    const [page] = await Promise.all([this.#nextPage(browser), open()])
    return page
  }

  async #nextPage(browser: Browser) {
    const { promise, resolve, reject } = Promise.withResolvers<ChromiumPage>()
    this.#expected = resolve
    const timer = setTimeout(() => reject(new Error('The browser opened no window.')), START_TIMEOUT)
    void browser.ended.then((problem) => reject(new Error(problem ?? 'The browser was closed.')))
    try {
      return await promise
    } finally {
      clearTimeout(timer)
      if (this.#expected === resolve) this.#expected = undefined
    }
  }

  /** A new page is a popup, a window that we asked for, or the browser's own answer to a shortcut or a middle click. */
  #sort(page: ChromiumPage, opener: ChromiumPage | undefined) {
    if (opener) return this.#sortPopup(page, opener)
    if (this.#expected) {
      this.#expected(page)
      this.#expected = undefined
      return
    }
    const close = () => void page.ready.then(() => page.destroy())
    page.allowsNavigation = ({ url }) => {
      if (/^https?:/.test(url)) this.#options.openElsewhere(url)
      close()
      return false
    }
    // When a link is dropped on a window, its request is on its way, or even answered, before the page is held.
    const closeIfLoaded = () =>
      evaluate<boolean>(page.devtools, 'location.href === "about:blank"')
        .then((isEmpty) => isEmpty || page.browser.workers.has(page) || page.destroy())
        .catch(ignoreClosedTarget)
    void page.ready.then(closeIfLoaded)
    page.on('document-changed', () => void closeIfLoaded())
    // The browser's own pages, and files, ask nobody. Its developer tools are no page.
    if (page.url && !/^(about|https?):/.test(page.url)) close()
  }

  #sortPopup(page: ChromiumPage, opener: ChromiumPage) {
    const decide = (url: string, frameName: string) => {
      const allowed = opener.decidePopup({ url, frameName })
      page.allowsNavigation = () => allowed !== undefined
      if (!allowed) return void page.ready.then(() => page.destroy()) // a held page that closes blocks its opener
      const window = this.#adopt(page)
      allowed.created(window)
      window.setUp(allowed.options).catch(ignoreClosedTarget)
    }
    const request = opener.takePopupRequest()
    if (request) return decide(request.url, request.frameName)
    // A form with a target, or a link that was opened with a key held: only its first request tells where it goes.
    page.allowsNavigation = (navigation) => {
      decide(navigation.url, '')
      return page.allowsNavigation(navigation)
    }
  }

  #adopt(page: ChromiumPage) {
    const browser = this.#browser!
    const window = new AppWindow(browser.connection.root, page)
    this.#windows.add(window)
    this.#applyAppearance(window)
    window.once('closed', () => {
      this.#windows.delete(window)
      if (this.#windows.size === 0) void this.#endUnused(browser)
    })
    return window
  }

  /** The process may live on without a window: on macOS, or with a window of its own. */
  async #endUnused(browser: Browser) {
    await Promise.all([...browser.workers].map((page) => once(page, 'closed'))) // such as a film being finished
    if (this.#windows.size === 0) browser.connection.root.send('Browser.close').catch(ignoreClosedTarget)
  }

  #applyAppearance({ page }: AppWindow) {
    const value = this.#appearance === 'system' ? '' : this.#appearance
    page.devtools
      .send('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-color-scheme', value }] })
      .catch(ignoreClosedTarget)
  }
}

function workAreaOf({ devtools }: Page) {
  const area =
    '({ x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight })'
  return evaluate<WindowArea>(devtools, area)
}

/** The first window is on screen while the service starts. Placed only afterwards, it would jump. */
async function centered(page: ChromiumPage) {
  const { root } = page.browser.connection
  await page.ready
  const [area, { windowId }] = await Promise.all([
    workAreaOf(page),
    root.send('Browser.getWindowForTarget', { targetId: page.targetId }),
  ])
  const { x: left, y: top, width, height } = defaultWindowBounds(area)
  const bounds = { left, top, width, height }
  await root.send('Browser.setWindowBounds', { windowId, bounds }).catch(() => {}) // a window manager may refuse
  const show = `document.body.innerHTML = ${JSON.stringify(WAITING)}`
  // Not awaited: the window is good without it. Its document may still be loading.
  evaluate(
    page.devtools,
    `document.body ? ${show} : addEventListener('DOMContentLoaded', () => ${show})`,
  ).catch(() => {})
  return page
}
