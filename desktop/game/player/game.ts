import { randomUUID } from 'node:crypto'
import type { NativeViewLayout } from '#shared/desktop/bridge.ts'
import type { PreviewColorFilter } from '#shared/preview/preview-filter.ts'
import { PREVIEW_CLIENT_QUERY, previewPagePath, previewPageUrl } from '#shared/preview/preview-page.ts'
import { webGamePlayerUrl } from '#shared/preview/web-game-player-url.ts'
import { untilAborted } from '../../../daemon/core/until-aborted.ts'
import type { Windows } from '../../platform/index.ts'
import type { KeyPress, Page, Size, View, Window } from '../../platform/window.ts'
import { boundsWithin } from '../../windows/bounds.ts'
import { installZoomShortcuts, type MenuLabels } from '../../windows/menus.ts'
import { isLocalSignInPage } from '../game-sign-in.ts'
import { guardGamePopups, scaleToFit } from '../game-window.ts'

export const UNAVAILABLE = 'The game preview is unavailable.'
const CANCELLED = 'Game launch was cancelled.'
const MIN_WINDOW_EDGE = 240
/** A game in an endless loop must not keep its window from opening or closing. */
const ANNOUNCE_TIMEOUT = 1000

/** A game is filmed some seconds after it was asked for. */
export type Filming = 'preparing' | 'running'

/** The address of the project's game server, and the project's name. */
export type ResolveTarget = () => Promise<{ url: string; title: string }>

export interface GameOptions {
  windows: Windows
  os: NodeJS.Platform
  hostUrl: string
  labels(): MenuLabels
  openInBrowser: (url: string) => void
  filter(): PreviewColorFilter | undefined
  onChange(): void
  onEnd(): void
  onRecordShortcut(): void
}

interface Start {
  /** The first page: a path or a whole address. */
  address: string
  resolve: ResolveTarget
  /** When it starts for a Play window. */
  viewport?: Size
}

interface Panel extends NativeViewLayout {
  id: string
  window: Window
  requestedPath: string
}

/** One running game, from its start until it ends. */
export class Game {
  /** Resolves once the host page and the game have loaded. A start that fails ends the game. */
  readonly ready: Promise<void>
  panel: Panel | undefined
  origin = ''
  client: string | undefined
  title = ''
  error: string | undefined
  hasCrashed = false
  hasEnded = false
  #options: GameOptions
  #page: Page | undefined
  #view: View | undefined
  #window: Window | undefined
  #opening: Promise<void> | undefined
  /** The latest load; it never rejects. */
  #navigation: Promise<unknown> = Promise.resolve()
  #lastUrl = ''
  #isFullscreen = false
  #filming: Filming | undefined

  constructor(options: GameOptions, start: Start) {
    this.#options = options
    this.ready = this.#start(start).catch((error: unknown) => {
      const wasCancelled = this.hasEnded
      this.end()
      throw wasCancelled ? new Error(CANCELLED, { cause: error }) : error
    })
  }

  /** The host page. Throws when it is gone. */
  get page(): Page {
    if (!this.#page || this.#page.isClosed || this.hasEnded) throw new Error(UNAVAILABLE)
    return this.#page
  }

  get isInWindow() {
    return this.#window !== undefined || this.#opening !== undefined
  }

  get url() {
    return this.#frame?.url ?? this.#lastUrl
  }

  get path() {
    return previewPagePath(this.url)
  }

  async settled() {
    await this.ready
    await this.#navigation
  }

  /** Loads a page of the server at `base`, after the loads before it. */
  async navigate(base: string, path: string) {
    const url = previewPageUrl(webGamePlayerUrl(base, path), this.#source, this.client)
    this.origin = new URL(url).origin
    const loading = this.#navigation.then(() => this.#load(url))
    this.#navigation = loading.catch(() => {})
    await loading
    this.error = undefined
    await this.#announce(this.#source)
  }

  /** Puts the view into the Play window, or else over the panel. A game out of sight is never heard. */
  place() {
    const view = this.#view
    if (!view || this.hasEnded) return
    const { panel } = this
    const parent = [this.#window ?? panel?.window].find((window) => window?.page.isClosed === false)
    const surface = view.moveTo(parent)
    let isVisible = surface?.isOnScreen ?? false
    if (surface && (this.#window || this.#isFullscreen)) {
      view.setBounds({ x: 0, y: 0, ...surface.size })
    } else if (surface && panel) {
      view.setBounds(boundsWithin(panel.bounds, surface.zoomFactor, surface.size))
      isVisible &&= panel.visible && panel.bounds.width > 0 && panel.bounds.height > 0
    }
    view.setVisible(isVisible)
    view.page.setMuted?.(!isVisible)
  }

  async openWindow(viewport: Size) {
    if (!this.isInWindow) {
      this.#opening = this.#moveIntoWindow(viewport).finally(() => {
        this.#opening = undefined
        this.#options.onChange()
      })
      this.#options.onChange()
    }
    await this.#opening
    if (!this.#window) throw new Error('The game window was closed.')
    this.#window.bringForward()
    this.place()
    this.#view?.focus()
    await this.#focusGame()
  }

  closeWindow() {
    if (this.#window) void this.#leaveWindow()
    else if (this.#opening) this.end()
  }

  async setRecording(filming: Filming | undefined) {
    this.#filming = filming
    this.#window?.setTitle(this.#windowTitle)
    await this.applyFilter()
  }

  /** Recordings show the game unfiltered. */
  async applyFilter() {
    if (this.hasCrashed) return
    const filter = this.#filming ? undefined : this.#options.filter()
    await this.#page?.run(`setFilter(${JSON.stringify(filter)})`).catch(() => {}) // a host page that is loading gets it afterwards
  }

  end() {
    if (this.hasEnded) return
    this.hasEnded = true
    const window = this.#window
    this.#window = undefined
    this.#options.onEnd()
    this.#view?.page.destroy()
    window?.page.destroy()
    this.#options.onChange()
  }

  get #source() {
    return this.#window ? 'player' : 'editor'
  }

  get #windowTitle() {
    const { play = 'Play', preparingToRecord = 'Getting ready to record' } = this.#options.labels()
    const marks = { preparing: `${preparingToRecord} `, running: '● ' }
    return `${this.#filming ? marks[this.#filming] : ''}${this.title} - ${play}`
  }

  get #frame() {
    if (!this.#page || this.#page.isClosed || this.hasCrashed) return undefined
    return this.#page.childFrames().find(({ url }) => URL.parse(url)?.origin === this.origin)
  }

  async #start({ address, resolve, viewport }: Start) {
    const { windows, hostUrl } = this.#options
    const target = await resolve()
    if (this.hasEnded) throw new Error(CANCELLED)
    const requested = new URL(webGamePlayerUrl(target.url, address))
    this.client = requested.searchParams.get(PREVIEW_CLIENT_QUERY) ?? randomUUID()
    this.origin = requested.origin
    this.title = target.title

    this.#view = windows.createView?.()
    // Without views there is no panel to attach, so the game was started for its window.
    this.#page = (this.#view ?? (await this.#createWindow(viewport!))).page
    await this.#guard(this.page)
    this.place()
    await this.page.load(hostUrl)
    await this.applyFilter()
    await this.#load(previewPageUrl(requested.href, this.panel ? 'editor' : 'player', this.client))
    if (this.hasEnded) throw new Error(CANCELLED)
  }

  async #load(url: string) {
    const { page } = this
    if (this.hasCrashed) {
      await page.load(this.#options.hostUrl)
      this.hasCrashed = false
      await this.applyFilter()
    }
    this.#lastUrl = url
    await page.run(`loadGame(${JSON.stringify(url)})`)
    // Each load makes a new frame, and keys go to the one that has the focus.
    if (this.#window) await this.#focusGame()
  }

  async #guard(page: Page) {
    const { os, openInBrowser } = this.#options
    installZoomShortcuts(page, os)
    guardGamePopups(page, () => undefined, openInBrowser)
    page.allowsNavigation = ({ url, isMainFrame }) =>
      !isMainFrame && (URL.parse(url)?.origin === this.origin || isLocalSignInPage(url))
    page.on('frame-navigated', () => (this.#lastUrl = this.url))
    page.on('fullscreen-changed', (isFullscreen) => {
      this.#isFullscreen = isFullscreen
      this.place()
    })
    page.on('process-gone', () => {
      if (this.hasEnded) return
      this.hasCrashed = true
      this.#isFullscreen = false
      this.error = 'The game process stopped. Refresh the preview to restart it.'
      this.place()
      this.#options.onChange()
    })
    await page.reserveShortcut(isGameRecordingShortcut, () => this.#options.onRecordShortcut())
  }

  async #moveIntoWindow(viewport: Size) {
    try {
      await this.settled()
      if (!this.#view) return // it started in its window
      await this.#announce('player') // while the view is still in the panel, where it may be fullscreen
      if (this.hasEnded) throw new Error(CANCELLED)
      await this.#createWindow(viewport)
      this.#isFullscreen = false
      this.place()
    } catch (error) {
      if (!this.panel) this.end()
      throw error
    }
  }

  async #createWindow(viewport: Size) {
    const { windows } = this.#options
    const scale = await scaleToFit(windows, viewport, this.panel?.window)
    const scaled = (length: number) => Math.max(1, Math.floor(length * scale))
    const [width, height] = [scaled(viewport.width), scaled(viewport.height)]
    const window = await windows.create({
      width,
      height,
      useContentSize: true,
      minWidth: Math.min(MIN_WINDOW_EDGE, width),
      minHeight: Math.min(MIN_WINDOW_EDGE, height),
      autoHideMenuBar: true,
      backgroundColor: '#000000',
    })
    if (this.hasEnded) {
      window.page.destroy()
      throw new Error(CANCELLED)
    }
    this.#window = window
    window.setTitle(this.#windowTitle)
    window.on('placed', () => this.place())
    window.allowsClose = () => {
      void this.#leaveWindow() // the view must be out before the window goes
      return false
    }
    window.once('closed', () => this.#window === window && this.#dropWindow())
    return window
  }

  async #leaveWindow() {
    const window = this.#window
    if (this.#isFullscreen) await this.#announce('editor')
    if (window === this.#window) this.#dropWindow()
  }

  #dropWindow() {
    if (!this.panel) return this.end()
    const window = this.#window
    this.#window = undefined
    this.#isFullscreen = false
    this.place()
    window?.page.destroy()
    void this.#announce('editor')
    this.#options.onChange()
  }

  async #focusGame() {
    await this.#page?.run(`document.querySelector('iframe').focus()`).catch(() => {}) // a page that crashed takes no keys
  }

  /** Tells the game's page where it is shown now, after taking it out of pointer lock and fullscreen. */
  async #announce(source: 'editor' | 'player') {
    const announcing = this.#frame?.runIsolated(`(async () => {
      document.exitPointerLock()
      if (document.fullscreenElement) await document.exitFullscreen()
      dispatchEvent(new CustomEvent('brivalto:preview-source', { detail: '${source}' }))
    })()`)
    // A game that is navigating or has crashed reports its place again after its next load.
    if (announcing) await untilAborted(announcing, AbortSignal.timeout(ANNOUNCE_TIMEOUT)).catch(() => {})
  }
}

/** Browsers keep this combination for a hard reload, so games seldom use it. It also runs inside pages. */
export function isGameRecordingShortcut({ key, isAutoRepeat, shift, alt, control, meta }: KeyPress): boolean {
  return !isAutoRepeat && key.toLowerCase() === 'r' && shift && !alt && (control || meta)
}
