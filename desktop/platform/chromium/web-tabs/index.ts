import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { WebTabRules, WebTabs } from '../../web-tab.ts'
import type { Size, Window } from '../../window.ts'
import { Browser, type BrowserSetup } from '../browser.ts'
import type { ChromiumPage } from '../page.ts'
import { saveDownloads } from './downloads.ts'
import { startFrameServer } from './frame-server.ts'
import { ChromiumTab, discard, EMPTY_PAGE } from './tab.ts'

const FLAGS = ['--headless', '--no-startup-window', '--deny-permission-prompts', '--disable-auto-reload']
const DESCRIBE_WINDOW = `({ userAgent: navigator.userAgent, density: devicePixelRatio, width: screen.width, height: screen.height })`

interface WindowFacts extends Size {
  userAgent: string
  density: number
}

/** The headless browser behind the Browser panel. It starts with the first page, and again after it died. */
export class ChromiumWebTabs implements WebTabs {
  readonly needsScreen = true
  #setup: BrowserSetup
  #profile: string
  #browser: Promise<{ browser: Browser; framesOrigin: string }> | undefined
  #clearing: Promise<unknown> = Promise.resolve()
  /** Those that have a page. */
  #tabs = new Set<ChromiumTab>()

  constructor(setup: BrowserSetup, profile: string) {
    this.#setup = setup
    this.#profile = profile
  }

  create(window: Window, rules: WebTabRules) {
    const openPage = async () => {
      await this.#clearing
      const { browser, framesOrigin } = await this.#start(window)
      const page = await browser.openPage({ newWindow: true })
      this.#tabs.add(tab)
      page.once('closed', () => this.#tabs.delete(tab))
      return { page, framesOrigin }
    }
    const tab: ChromiumTab = new ChromiumTab({ rules, openPage, uploads: join(this.#transfers, 'uploads') })
    return tab
  }

  /** The protocol clears one origin at a time, and HTTP sign-ins not at all. */
  clearData() {
    const cleared = this.#clearing.then(async () => {
      await this.close()
      await rm(this.#profile, { recursive: true, force: true, maxRetries: 5 })
    })
    this.#clearing = cleared.catch(() => {})
    return cleared
  }

  async close() {
    const started = await this.#browser?.catch(() => undefined)
    await started?.browser.close()
  }

  get #transfers() {
    return join(this.#profile, 'transfers')
  }

  get #shownTab() {
    return [...this.#tabs].find((tab) => tab.isVisible)
  }

  #start(window: Window) {
    const forget = () => (this.#browser = undefined)
    if (!this.#browser) {
      this.#browser = this.#launch(window)
      this.#browser.then(({ browser }) => browser.ended.then(forget), forget)
    }
    return this.#browser
  }

  async #launch(window: Window) {
    // The window is the same browser with a screen: its user agent doesn't say "Headless", and a screencast is only
    // as dense as the screen that the browser starts with.
    const { userAgent, density, width, height } = (await window.page.run(DESCRIBE_WINDOW)) as WindowFacts
    await rm(this.#transfers, { recursive: true, force: true })
    const browser = new Browser(this.#setup, this.#profile, [
      ...FLAGS,
      `--user-agent=${userAgent}`,
      `--force-device-scale-factor=${Math.max(density, 1)}`,
      `--screen-info={${Math.round(width * density)}x${Math.round(height * density)}}`,
    ])
    browser.on('page', (page, opener) => this.#sort(page, opener))
    await browser.started
    await saveDownloads(browser.connection.root, join(this.#transfers, 'downloads'), {
      mayStart: (frameId) => [...this.#tabs].some((tab) => tab.hasFrame(frameId) && tab.takeDownload()),
      onEnd: (name, isSaved) =>
        (this.#shownTab ?? [...this.#tabs][0])?.emit('screen', { type: 'download', name, isSaved }),
    })
    const frames = await startFrameServer(() => [...this.#tabs].map((tab) => tab.frames))
    void browser.ended.then(frames.close)
    return { browser, framesOrigin: frames.origin }
  }

  #sort(page: ChromiumPage, opener: ChromiumPage | undefined) {
    if (!opener && page.url === EMPTY_PAGE) return // we asked for it
    const tab = opener && [...this.#tabs].find((each) => each.owns(opener))
    if (tab) tab.adopt(page, opener)
    else discard(page) // the browser's own answer to a middle click, which the tab has reported as a link
  }
}
