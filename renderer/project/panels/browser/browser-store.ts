import { createStore } from 'zustand'
import { isBrowserUrl } from '#shared/core/browser-url.ts'
import type {
  BrowserBridge,
  BrowserMenuLabels,
  BrowserState,
  NativeViewLayout,
} from '#shared/desktop/bridge.ts'
import type { BrowserSettings } from '#shared/game/api.ts'
import { withVisit, type BrowserVisit } from '#shared/game/browser.ts'
import { SerialQueue } from '../../../canvas/client/serial-queue.ts'
import { errorText } from '../../../client/api-error.ts'
import {
  clearBrowserVisits,
  deleteBrowserVisit,
  getProjectBrowser,
  recordBrowserVisit,
  saveBrowserTabs,
} from '../../../client/requests/project-browser.ts'
import { getBrowserSettings, saveBrowserSettings } from '../../../client/requests/settings.ts'

const CLEARED_NOTICE_MS = 4000
const HIDDEN: NativeViewLayout = { bounds: { x: 0, y: 0, width: 0, height: 0 }, visible: false }

export interface OpenRequest {
  url: string
}

export interface ClearChoice {
  siteData: boolean
  visits: boolean
}

export interface BrowserPanelState {
  /** Absent until the panel is attached. */
  browser?: BrowserState
  settings?: BrowserSettings
  visits: BrowserVisit[]
  /** Addresses that are hidden while the service forgets them. */
  forgetting: string[]
  /** The last failure. */
  note?: string
  clearing?: 'running' | 'done'
}

/** One project's Browser panel: its claim on the shell's tabs, and what the service keeps of them. */
export class BrowserStore {
  readonly store = createStore<BrowserPanelState>(() => ({ visits: [], forgetting: [] }))
  readonly bridge: BrowserBridge
  readonly projectId: string
  #attachment = crypto.randomUUID()
  #layout = HIDDEN
  #accepted: BrowserSettings | undefined
  #savedTabs = ''
  /** By tab, the address whose visit was counted last. */
  #counted = new Map<string, string>()
  #requests: OpenRequest[] = []
  #handled = new WeakSet<OpenRequest>()
  #onOpened: (request: OpenRequest) => void = () => {}
  #queues = {
    visits: new SerialQueue(),
    settings: new SerialQueue(),
    opens: new SerialQueue(),
    tabs: new SerialQueue(),
  }

  constructor(bridge: BrowserBridge, projectId: string) {
    this.bridge = bridge
    this.projectId = projectId
  }

  /** The returned function detaches, which closes the project's pages. */
  attach(labels: BrowserMenuLabels): () => void {
    const ended = new AbortController()
    const stopListening = this.bridge.onState((browser) => {
      if (this.#state.browser && browser.projectId === this.projectId) this.#take(browser)
    })
    this.#start(labels, ended.signal).catch((error) => ended.signal.aborted || this.report(error))
    return () => {
      ended.abort()
      stopListening()
      this.#set({ browser: undefined })
      this.bridge.detach(this.projectId, this.#attachment).catch(ignore)
    }
  }

  readonly layout = async (layout: NativeViewLayout) => {
    this.#layout = layout
    // When another tab is selected, its page takes the place of the one before, and the panel was never hidden.
    await Promise.resolve()
    if (layout === this.#layout)
      await this.bridge.layout(this.projectId, this.#attachment, layout).catch(ignore)
  }

  readonly report = (error: unknown) => this.#set({ note: errorText(error) })

  /** Each is opened once, in order, as soon as the panel is attached. */
  request(requests: OpenRequest[], onOpened: (request: OpenRequest) => void) {
    this.#requests = requests
    this.#onOpened = onOpened
    if (this.#state.browser) this.#openRequests()
  }

  async open(url?: string) {
    await this.bridge.open(this.projectId, url).then(() => this.#set({ note: undefined }), this.report)
  }

  navigate(url: string) {
    const tabId = this.#state.browser?.active
    if (!isBrowserUrl(url)) return
    if (tabId) this.bridge.navigate(this.projectId, tabId, url).catch(this.report)
    else void this.open(url)
  }

  act(action: 'select' | 'close' | 'back' | 'forward' | 'reload' | 'stop', tabId: string) {
    const { bridge, projectId } = this
    const done = action === 'stop' ? bridge.reload(projectId, tabId, true) : bridge[action](projectId, tabId)
    done.catch(this.report)
  }

  /** Shows them at once. Only the newest change's outcome replaces them. */
  changeSettings(settings: BrowserSettings) {
    this.#set({ settings })
    void this.#queues.settings.run(async () => {
      const note = await saveBrowserSettings(settings).then(
        (saved) => void (this.#accepted = saved),
        errorText,
      )
      if (this.#state.settings === settings) this.#set({ settings: this.#accepted, note })
    })
  }

  forgetVisit(url: string) {
    this.#set({ forgetting: [...this.#state.forgetting, url] })
    void this.#queues.visits
      .run(async () => {
        await deleteBrowserVisit(this.projectId, url)
        this.#set({ visits: this.#state.visits.filter((visit) => visit.url !== url), note: undefined })
      })
      .catch(this.report)
      .then(() => this.#set({ forgetting: this.#state.forgetting.filter((other) => other !== url) }))
  }

  async clearBrowserData({ siteData, visits }: ClearChoice) {
    if (this.#state.clearing === 'running') return
    this.#set({ clearing: 'running', note: undefined })
    const clearVisits = () => clearBrowserVisits(this.projectId).then(() => this.#set({ visits: [] }))
    const outcomes = await Promise.allSettled([
      visits ? this.#queues.visits.run(clearVisits) : Promise.resolve(),
      siteData ? this.bridge.clearData() : Promise.resolve(),
    ])
    const failure = outcomes.find((outcome) => outcome.status === 'rejected')
    if (failure) return this.#set({ clearing: undefined, note: errorText(failure.reason) })
    this.#set({ clearing: 'done' })
    setTimeout(() => this.hideCleared(), CLEARED_NOTICE_MS)
  }

  hideCleared() {
    if (this.#state.clearing === 'done') this.#set({ clearing: undefined })
  }

  get #state() {
    return this.store.getState()
  }

  #set(change: Partial<BrowserPanelState>) {
    this.store.setState(change)
  }

  async #start(labels: BrowserMenuLabels, signal: AbortSignal) {
    const { bridge, projectId } = this
    const [record, { problem, ...settings }] = await Promise.all([
      getProjectBrowser(projectId),
      getBrowserSettings(),
    ])
    signal.throwIfAborted()
    this.#accepted = settings
    this.#counted = new Map(record.tabs.map(({ id, url }) => [id, url]))
    this.#set({ settings, visits: record.visits, note: record.problem ?? problem })

    const { tabs, active } = record
    let browser = await bridge.attach(projectId, this.#attachment, this.#layout, { tabs, active }, labels)
    if (browser.tabs.length === 0) {
      const [request] = this.#requests
      if (request) this.#handled.add(request)
      browser = await bridge.open(projectId, request?.url)
      if (request) this.#onOpened(request)
    }
    signal.throwIfAborted()
    this.#take(browser)
    this.#openRequests()
    await this.layout(this.#layout)
    await bridge.ready(projectId, this.#attachment)
  }

  #openRequests() {
    for (const request of this.#requests.filter((each) => !this.#handled.has(each))) {
      this.#handled.add(request)
      void this.#queues.opens.run(async () => {
        if (!this.#state.browser) return
        await this.open(request.url)
        this.#onOpened(request)
      })
    }
  }

  #take(browser: BrowserState) {
    this.#set({ browser })
    this.#saveTabs(browser)
    for (const { id, url, title, loading, error } of browser.tabs) {
      if (loading || error || !isBrowserUrl(url) || this.#counted.get(id) === url) continue
      this.#counted.set(id, url)
      this.#queues.visits
        .run(async () => {
          this.#set({ visits: withVisit(this.#state.visits, url, title) })
          await recordBrowserVisit(this.projectId, url, title)
        })
        .catch(ignore)
    }
  }

  #saveTabs({ tabs, active }: BrowserState) {
    const saved = tabs.map(({ id, url, title }) =>
      isBrowserUrl(url) ? { id, url, title } : { id, url: '', title: '' },
    )
    const text = JSON.stringify([saved, active])
    if (text === this.#savedTabs) return
    this.#savedTabs = text
    // In order, and only the newest: a page may change its title on every frame.
    this.#queues.tabs
      .run(async () => text === this.#savedTabs && saveBrowserTabs(this.projectId, saved, active))
      .catch(ignore)
  }
}

/** The next change sends it again. */
function ignore() {}
