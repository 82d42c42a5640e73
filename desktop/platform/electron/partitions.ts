/*
 * Runs pages in windows that start hidden, in storage apart from the rest of the application. A
 * partition opens any number of such pages and destroys them together, while a recorder is a
 * hidden page allowed to capture another page. For that, a shared map ties the recorder's frame to
 * its target for the duration of one request, and the session's handler looks it up there.
 */
import { randomUUID } from 'node:crypto'
import { BrowserWindow, session, type Session, type WebFrameMain } from 'electron'
import type { HiddenPage, PageCapture, Partitions, Watching } from '../index.ts'
import type { Size } from '../window.ts'
import { ElectronPage, SANDBOXED } from './page.ts'

const RECORDER_PARTITION = 'brivalto-game-recorder'

export const electronPartitions: Partitions = {
  async create({ proxyServer, refusesDownloads } = {}) {
    // The random name shares storage with no other partition, and without a `persist:` prefix
    // Electron keeps it in memory.
    const storage = session.fromPartition(`brivalto-playtest-${randomUUID()}`)
    // Chromium bypasses a proxy for loopback addresses by default; this rule removes that
    // exception, so requests to local servers go through the proxy as well.
    if (proxyServer) await storage.setProxy({ proxyRules: proxyServer, proxyBypassRules: '<-loopback>' })
    if (refusesDownloads) storage.on('will-download', (event) => event.preventDefault())
    const pages = new Set<HiddenWindowPage>()
    return {
      async openPage(size) {
        const page = new HiddenWindowPage(hiddenWindow(storage, size))
        pages.add(page.once('closed', () => pages.delete(page)))
        await page.load('about:blank') // the debugger answers only once there is a document
        return page
      },
      async close() {
        // Pages go first, so that none can write storage after it is cleared.
        for (const page of pages) page.destroy()
        await storage.clearStorageData()
      },
    }
  },
}

/** What each recorder may capture, while it starts. */
const captureTargets = new Map<WebFrameMain | null, ElectronPage>()

export const electronCapture: PageCapture = {
  async openRecorder(target) {
    const storage = session.fromPartition(RECORDER_PARTITION)
    storage.setDisplayMediaRequestHandler(({ frame }, answer) => {
      const page = captureTargets.get(frame)
      // A frame without an entry, or whose target has closed, gets an empty answer, which denies
      // the capture.
      const source = page?.isClosed === false ? page.contents.mainFrame : undefined
      // With the echo the game stays audible while it is captured.
      answer(source ? { video: source, audio: source, enableLocalEcho: true } : {})
    })
    const window = hiddenWindow(storage, { width: 240, height: 240 })
    window.setTitle('Game recorder')
    const page = new ElectronPage(window.webContents, window)
    page.allowsPermission = ({ permission }) => permission === 'media' || permission === 'display-capture'
    return {
      page,
      async allowCapture(ask) {
        // Kept in a variable so that the same key is removed afterwards, also when `ask` rejects.
        const frame = page.contents.mainFrame
        captureTargets.set(frame, target as ElectronPage)
        return await ask().finally(() => captureTargets.delete(frame))
      },
    }
  },
}

function hiddenWindow(storage: Session, size: Size) {
  return new BrowserWindow({
    ...size,
    useContentSize: true,
    minWidth: 240,
    minHeight: 240,
    show: false,
    autoHideMenuBar: true,
    backgroundColor: '#000000',
    webPreferences: { ...SANDBOXED, session: storage, backgroundThrottling: false },
  })
}

/**
 * Closing the window by hand is cancelled and reported to `onClose`, so the page runs on until
 * `destroy`.
 */
class HiddenWindowPage extends ElectronPage implements HiddenPage {
  #window: BrowserWindow
  #onClose = () => {}

  constructor(window: BrowserWindow) {
    super(window.webContents, window)
    this.#window = window
    // Otherwise the document's title would replace the one given to `show`.
    window.on('page-title-updated', (event) => event.preventDefault())
    window.on('close', (event) => {
      event.preventDefault() // `destroy` doesn't come here
      this.#onClose()
    })
  }

  get size() {
    const { width, height } = this.#window.getContentBounds()
    return { width, height }
  }

  async resize({ width, height }: Size) {
    this.#window.setContentSize(width, height)
  }

  show({ title, onClose }: Watching) {
    this.#onClose = onClose
    this.#window.setTitle(title)
    // Appears without taking the focus from the window in use.
    this.#window.showInactive()
    this.setMuted(false)
  }

  hide() {
    if (!this.isClosed) this.#window.hide()
    this.setMuted(true)
  }
}
