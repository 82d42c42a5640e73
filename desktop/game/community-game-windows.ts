import { errorMessage } from '#shared/core/error-message.ts'
import { communityPlayUrl } from '#shared/publish/play-url.ts'
import type { Windows } from '../platform/index.ts'
import type { Window } from '../platform/window.ts'
import { installZoomShortcuts } from '../windows/menus.ts'
import { guardGamePopups, isWebAddress, pressedLinks, scaleToFit } from './game-window.ts'

const SIZE = { width: 1280, height: 720 }
const MAX_TITLE_LENGTH = 200

interface CommunityOptions {
  windows: Windows
  os: NodeJS.Platform
  onChange(gameId: string, open: boolean): void
  /** Asked at each popup: it is known only once the network settings are read. */
  signInIssuer: () => string | undefined
  openInBrowser: (url: string) => void
}

/** One window per published game. It shares the main window's storage, so a game's saved data carries over. */
export class CommunityGameWindows {
  #options: CommunityOptions
  /** Entered before the window exists, so that a double click opens one. */
  #windows = new Map<string, Promise<Window>>()

  constructor(options: CommunityOptions) {
    this.#options = options
  }

  /** Opens the game's window, or brings it forward as it is. */
  async open(gameId: string, address: unknown, title: unknown, near?: Window): Promise<void> {
    const url = communityPlayUrl(address)
    if (!url) throw new Error('Invalid game address')
    const existing = this.#windows.get(gameId)
    if (existing) return (await existing).bringForward()

    const creating = this.#create(url.origin, windowTitle(title), near)
    this.#windows.set(gameId, creating)
    const window = await creating.catch((error: unknown) => {
      this.#windows.delete(gameId)
      throw error
    })
    this.#options.onChange(gameId, true)
    window.once('closed', () => {
      this.#windows.delete(gameId)
      this.#options.onChange(gameId, false)
    })
    try {
      await window.page.load(url.href)
    } catch (error) {
      // Closing the window, or a navigation of the game's own, interrupts the first load.
      if (window.page.isClosed || errorMessage(error).includes('ERR_ABORTED')) return
      window.page.destroy()
      throw error
    }
  }

  isOpen(gameId: string): boolean {
    return this.#windows.has(gameId)
  }

  async close(gameId: string) {
    const window = await this.#windows.get(gameId)?.catch(() => undefined) // `open` reports it
    if (window?.frame) window.frame.requestClose()
    else window?.page.destroy()
  }

  async closeAll() {
    await Promise.all([...this.#windows.keys()].map((gameId) => this.close(gameId)))
  }

  async #create(origin: string, title: string, near: Window | undefined) {
    const { windows, os, signInIssuer, openInBrowser } = this.#options
    const scale = await scaleToFit(windows, SIZE, near)
    const window = await windows.create({
      width: Math.round(SIZE.width * scale),
      height: Math.round(SIZE.height * scale),
      useContentSize: true,
      minWidth: 320,
      minHeight: 240,
      title,
      autoHideMenuBar: true,
      backgroundColor: '#000000',
    })
    const { page } = window
    installZoomShortcuts(page, os)
    const links = pressedLinks(openInBrowser)
    await page.watchPresses(links.pressed)
    guardGamePopups(page, signInIssuer, links.open)
    page.allowsNavigation = ({ url, isMainFrame, startedWith }) => {
      if (!isMainFrame || URL.parse(url)?.origin === origin) return true
      if (startedWith === undefined && isWebAddress(url)) links.open(url)
      return false
    }
    return window
  }
}

function windowTitle(title: unknown) {
  return (typeof title === 'string' && title.trim().slice(0, MAX_TITLE_LENGTH)) || 'Brivalto'
}
