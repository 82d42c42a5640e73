import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { ignoreClosedTarget } from '../devtools.ts'
import type { Partition, Partitions } from '../index.ts'
import { Browser, type BrowserSetup } from './browser.ts'
import { openHiddenPage } from './hidden-page.ts'
import { WatchWindows } from './watch-window.ts'
import type { ChromiumWindows } from './windows.ts'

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

/** Contexts of one headless browser, which starts at first use and again after it died. */
export class ChromiumPartitions implements Partitions {
  #setup: BrowserSetup
  #profile: string
  #windows: WatchWindows | undefined
  #browser: Browser | undefined

  /** `windows` show a page to a person who wants to watch it. */
  constructor(setup: BrowserSetup, folder: string, windows?: ChromiumWindows) {
    this.#windows = windows && new WatchWindows(windows)
    this.#setup = setup
    this.#profile = join(folder, 'temporary')
  }

  async create({
    proxyServer,
    refusesDownloads,
  }: Parameters<Partitions['create']>[0] = {}): Promise<Partition> {
    const browser = (this.#browser ??= this.#launch())
    await browser.started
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
    await this.#browser?.close()
  }

  #launch() {
    rmSync(this.#profile, { recursive: true, force: true, maxRetries: 3 })
    const browser = new Browser(this.#setup, this.#profile, HEADLESS_FLAGS)
    void browser.ended.then(() => (this.#browser = undefined))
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
