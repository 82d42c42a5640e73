import type { GamePlayer, GamePlayerState, GameWindowRequest } from '#shared/desktop/bridge.ts'
import { previewPageUrl } from '#shared/preview/preview-page.ts'
import { webGamePlayerUrl } from '#shared/preview/web-game-player-url.ts'
import { ensurePreview } from '../../../client/requests/preview.ts'
import { t } from '../../../i18n/translate.ts'
import '../texts.ts'

/** A browser fires no event when a popup closes, so it is polled. */
const CLOSED_CHECK_INTERVAL = 500

interface Entry {
  popup: Window
  /** The first loading of the game. */
  ready: Promise<void>
  client: string
  /** The game's last page, without our view parameters. */
  page?: string
}

/** Plays games in windows of the browser, for a page without a desktop shell. */
export class PlayInWindowPlayer implements GamePlayer {
  #entries = new Map<string, Entry>()
  #listeners = new Set<(state: GamePlayerState) => void>()
  #timer: ReturnType<typeof setInterval> | undefined

  isOpen(projectId: string): boolean {
    return this.#entries.has(projectId)
  }

  async state(projectId: string): Promise<GamePlayerState> {
    return { projectId, open: this.isOpen(projectId) }
  }

  onState(listener: (state: GamePlayerState) => void): () => void {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  async open(projectId: string, request: GameWindowRequest) {
    this.#dropClosed()
    const entry = this.#entries.get(projectId) ?? this.#openWindow(projectId, request)
    await entry.ready
    entry.popup.focus()
  }

  async close(projectId: string) {
    const entry = this.#entries.get(projectId)
    if (!entry) return
    entry.popup.close()
    this.#drop(projectId, entry)
  }

  /** Remembers the page that the person went to, for the next load. */
  observePath(projectId: string, path: string) {
    const entry = this.#entries.get(projectId)
    if (entry?.page) entry.page = webGamePlayerUrl(new URL(entry.page).origin, path)
  }

  async refresh(projectId: string, reload = false) {
    const entry = this.#entries.get(projectId)
    if (!entry) return
    await entry.ready
    const server = new URL((await ensurePreview(projectId)).url)
    if (entry.popup.closed || !entry.page) return
    const page = new URL(entry.page)
    if (!reload && page.origin === server.origin) return
    this.#load(entry, webGamePlayerUrl(server.origin, page.pathname + page.search + page.hash))
  }

  #openWindow(projectId: string, { path, viewport: { width, height } }: GameWindowRequest) {
    // Before any `await`: browsers open popups only during a user gesture.
    const features = `popup,width=${width},height=${height}`
    const popup = window.open('', `brivalto-player-${projectId}`, features)
    if (!popup) throw new Error(t('workspace.allowPopups'))
    popup.opener = null

    const entry: Entry = { popup, ready: Promise.resolve(), client: crypto.randomUUID() }
    entry.ready = this.#loadFirst(projectId, entry, path)
    this.#entries.set(projectId, entry)
    this.#tell({ projectId, open: true })
    this.#timer ??= setInterval(() => this.#dropClosed(), CLOSED_CHECK_INTERVAL)
    return entry
  }

  async #loadFirst(projectId: string, entry: Entry, path: string) {
    try {
      const { url } = await ensurePreview(projectId)
      if (!entry.popup.closed) this.#load(entry, webGamePlayerUrl(url, path))
    } catch (error) {
      entry.popup.close()
      this.#drop(projectId, entry)
      throw error
    }
  }

  #load(entry: Entry, page: string) {
    entry.page = page
    entry.popup.location.replace(previewPageUrl(page, 'player', entry.client))
  }

  #dropClosed() {
    for (const [projectId, entry] of this.#entries) if (entry.popup.closed) this.#drop(projectId, entry)
  }

  #drop(projectId: string, entry: Entry) {
    if (this.#entries.get(projectId) !== entry) return
    this.#entries.delete(projectId)
    this.#tell({ projectId, open: false })
    if (this.#entries.size > 0) return
    clearInterval(this.#timer)
    this.#timer = undefined
  }

  #tell(state: GamePlayerState) {
    for (const listener of this.#listeners) listener(state)
  }
}

export const popupPlayer = new PlayInWindowPlayer()
