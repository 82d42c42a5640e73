import { randomUUID } from 'node:crypto'
import { EventEmitter } from 'node:events'
import { BrowserWindow, session, type WebContents, type WebFrameMain } from 'electron'
import type { WindowArea } from '#shared/desktop/bridge.ts'
import type { DevToolsSession } from '../devtools.ts'
import type { Partitions } from '../index.ts'
import type { Page, PageEvents } from '../window.ts'

export const SANDBOXED = { contextIsolation: true, nodeIntegration: false, sandbox: true }

export class ElectronPage extends EventEmitter<PageEvents> implements Page {
  readonly devtools: DevToolsSession
  allowsNavigation: Page['allowsNavigation'] = () => true
  decidePopup: Page['decidePopup'] = () => undefined
  #window: BrowserWindow
  #contents: WebContents

  constructor(window: BrowserWindow) {
    super()
    const contents = window.webContents
    this.#window = window
    this.#contents = contents
    this.devtools = debuggerSession(contents)
    this.#guardNavigation()
    contents.setWindowOpenHandler((request) => {
      this.decidePopup(request)
      return { action: 'deny' } // a window replaces this handler; a hidden page gets no popups
    })
    contents.on('console-message', ({ level, message, sourceId, lineNumber }) =>
      this.emit('console', { level, message, sourceId, lineNumber }),
    )
    contents.on('render-process-gone', (_event, exit) => this.emit('process-gone', exit))
    contents.on('context-menu', (_event, click) => this.emit('context-menu', click))
    contents.on('before-input-event', (event, input) => {
      if (input.type === 'keyDown') this.emit('key-down', input, () => event.preventDefault())
    })
    contents.on('did-navigate', () => this.emit('document-changed'))
    window.once('closed', () => this.emit('closed'))
  }

  get url() {
    return this.isClosed ? '' : this.#contents.getURL()
  }

  get isClosed() {
    return this.#window.isDestroyed() || this.#contents.isDestroyed()
  }

  get isCrashed() {
    return !this.isClosed && this.#contents.isCrashed()
  }

  load(url: string) {
    return this.#contents.loadURL(url)
  }

  run(expression: string): Promise<unknown> {
    return this.#contents.executeJavaScript(expression, true)
  }

  reload() {
    this.#contents.reload()
  }

  async capture({ x, y, width, height }: WindowArea) {
    const zoomed = (length: number) => Math.round(length * this.#contents.getZoomFactor())
    const image = await this.#contents.capturePage({
      x: zoomed(x),
      y: zoomed(y),
      width: zoomed(width),
      height: zoomed(height),
    })
    return new Uint8Array(image.toPNG())
  }

  zoomBy(levels: number) {
    this.#contents.setZoomLevel(this.#contents.getZoomLevel() + levels)
  }

  paste() {
    this.#contents.paste()
  }

  destroy() {
    if (!this.#window.isDestroyed()) this.#window.destroy()
  }

  #guardNavigation() {
    const starts = new Map<number, string>()
    const startOf = (frame: WebFrameMain | null) =>
      frame ? (starts.get(frame.frameTreeNodeId) ?? frame.url) : ''
    this.#contents.on('did-start-navigation', ({ frame, url, isSameDocument }) => {
      if (frame && !isSameDocument) starts.set(frame.frameTreeNodeId, url)
    })
    this.#contents.on('will-frame-navigate', (event) => {
      const { url, isMainFrame, frame } = event
      if (!this.allowsNavigation({ url, isMainFrame, from: frame?.url ?? '' })) event.preventDefault()
    })
    this.#contents.on('will-redirect', (event) => {
      const { url, isMainFrame, frame } = event
      if (!this.allowsNavigation({ url, isMainFrame, from: frame?.url ?? '', startedWith: startOf(frame) }))
        event.preventDefault()
    })
  }
}

/** Attaches at first use: most pages never need it. */
function debuggerSession(contents: WebContents): DevToolsSession {
  const attached = () => {
    if (!contents.debugger.isAttached()) contents.debugger.attach()
    return contents.debugger
  }
  return {
    send: async (method, ...[parameters]) => attached().sendCommand(method, parameters),
    on(name, listener) {
      const source = attached()
      const filter = (_event: unknown, method: string, parameters: unknown, sessionId: string) => {
        if (method === name && !sessionId) (listener as (parameters: unknown) => void)(parameters)
      }
      source.on('message', filter)
      return () => source.off('message', filter)
    },
  }
}

export const electronPartitions: Partitions = {
  async create({ lastingName, proxyServer } = {}) {
    const storage = session.fromPartition(lastingName ? `persist:${lastingName}` : randomUUID())
    if (proxyServer) await storage.setProxy({ proxyRules: proxyServer, proxyBypassRules: '<-loopback>' })
    const pages = new Set<ElectronPage>()
    return {
      async openPage(size) {
        const webPreferences = { ...SANDBOXED, session: storage, backgroundThrottling: false }
        const page = new ElectronPage(
          new BrowserWindow({ ...size, useContentSize: true, show: false, webPreferences }),
        )
        pages.add(page.once('closed', () => pages.delete(page)))
        return page
      },
      async close() {
        for (const page of pages) page.destroy()
        if (!lastingName) await storage.clearStorageData()
      },
    }
  },
}
