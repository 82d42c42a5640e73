import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { ignoreClosedTarget } from '../devtools.ts'
import type { Partition, Partitions, Windows } from '../index.ts'
import { Browser, type BrowserSetup } from './browser.ts'
import { openHiddenPage } from './hidden-page.ts'
import { WatchWindows } from './watch-window.ts'

/** The profile of the browser whose contexts are the partitions that keep nothing. */
const TEMPORARY = 'temporary'
/** In a visible browser, hidden pages draw no frames; headless ones do. */
const HEADLESS_FLAGS = [
  '--headless',
  '--no-startup-window',
  '--disable-audio-output',
  '--enable-unsafe-swiftshader',
  '--screen-info={4096x4096}',
  '--autoplay-policy=no-user-gesture-required',
  '--disable-background-timer-throttling',
  '--disable-renderer-backgrounding',
  '--disable-backgrounding-occluded-windows',
]

/** Headless browsers, each started at first use and again after it died. A lasting partition has one to itself. */
export class ChromiumPartitions implements Partitions {
  #setup: BrowserSetup
  #folder: string
  #windows: WatchWindows | undefined
  #browsers = new Map<string, Browser>()

  /** `windows` show a page to a person who wants to watch it. */
  constructor(setup: BrowserSetup, folder: string, windows?: Windows) {
    this.#windows = windows && new WatchWindows(windows)
    this.#setup = setup
    this.#folder = folder
  }

  async create({
    lastingName,
    proxyServer,
    refusesDownloads,
  }: Parameters<Partitions['create']>[0] = {}): Promise<Partition> {
    if (lastingName) {
      const flags = proxyServer ? [`--proxy-server=${proxyServer}`, '--proxy-bypass-list=<-loopback>'] : []
      return {
        openPage: async (size) =>
          openHiddenPage(await this.#browser(lastingName, flags), { size, windows: this.#windows }),
        close: async () => this.#browsers.get(lastingName)?.close(),
      }
    }
    const browser = await this.#browser(TEMPORARY, [])
    const { root } = browser.connection
    const context = await root.send(
      'Target.createBrowserContext',
      proxyServer ? { proxyServer, proxyBypassList: '<-loopback>' } : {},
    )
    if (refusesDownloads) await root.send('Browser.setDownloadBehavior', { behavior: 'deny', ...context })
    return {
      openPage: (size) => openHiddenPage(browser, { size, windows: this.#windows, ...context }),
      close: () => root.send('Target.disposeBrowserContext', context).catch(ignoreClosedTarget),
    }
  }

  async close() {
    await Promise.all([...this.#browsers.values()].map((browser) => browser.close()))
  }

  async #browser(name: string, flags: string[]) {
    const browser = this.#browsers.get(name) ?? this.#launch(name, flags)
    await browser.started
    return browser
  }

  #launch(name: string, flags: string[]) {
    const profile = join(this.#folder, name)
    if (name === TEMPORARY) rmSync(profile, { recursive: true, force: true, maxRetries: 3 })
    const browser = new Browser(this.#setup, profile, [...HEADLESS_FLAGS, ...flags])
    this.#browsers.set(name, browser)
    void browser.ended.then(() => this.#browsers.delete(name))
    browser.on('page', (popup, opener) => {
      if (!opener) return
      // A hidden page gets no windows. Its owner still hears what it asked for.
      const request = opener.takePopupRequest()
      if (request) opener.decidePopup(request)
      popup.allowsNavigation = () => false
      void popup.ready.then(() => popup.destroy())
    })
    return browser
  }
}
