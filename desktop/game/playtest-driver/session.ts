import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { setTimeout as delay } from 'node:timers/promises'
import type { SavedGameRecording } from '#shared/game/game-recording.ts'
import type { Viewport } from '#shared/game/playtest-actions.ts'
import { untilAborted } from '../../../daemon/core/until-aborted.ts'
import { ignoreClosedTarget } from '../../platform/devtools.ts'
import type { HiddenPage, Partition, Partitions, Watching } from '../../platform/index.ts'
import { isLocalSignInPage } from '../game-sign-in.ts'
import { SwitchableProxy } from '../playtest-network.ts'
import { PageJournal } from './page-journal.ts'

const RELOAD_TIMEOUT = 30_000
/** From its document's arrival on. */
const LOAD_TIMEOUT = 5000
const ANSWER_TIMEOUT = 3000
const PERMISSIONS = ['pointerLock', 'keyboardLock']

interface Opening {
  url: URL
  viewport: Viewport
  networkControl: boolean
}

/** One player: a hidden page in storage that nobody shares. */
export class PlaytestSession {
  readonly id = randomUUID()
  readonly journal = new PageJournal()
  /** Held until "recordStop" collects it, also when the recording has ended by itself. */
  recording: Promise<SavedGameRecording> | undefined
  #onGone: () => void
  #page: HiddenPage | undefined
  #partition: Partition | undefined
  #proxy: SwitchableProxy | undefined
  isReady = false
  #isClosed = false

  /** `onGone`: its page has ended although nobody closed it. */
  constructor(onGone: () => void) {
    this.#onGone = onGone
  }

  /** Throws once the page is gone or has crashed. */
  get page(): HiddenPage {
    if (this.#livePage.isCrashed)
      throw new Error("The game's page crashed; close this session and open a new one")
    return this.#livePage
  }

  get #livePage() {
    if (!this.#page || this.#page.isClosed || this.#isClosed)
      throw new Error(`Game session is no longer available: ${this.id}`)
    return this.#page
  }

  async open(partitions: Partitions, { url, viewport, networkControl }: Opening) {
    try {
      this.#proxy = networkControl ? new SwitchableProxy() : undefined
      const proxyServer = this.#proxy && `socks5://127.0.0.1:${await this.#proxy.listen()}`
      this.#partition = await partitions.create({ proxyServer, refusesDownloads: true })
      this.#page = await this.#partition.openPage(viewport)
      await this.#guard(this.page, url.origin)
      await loadedOrShown(this.page, this.page.load(url.href))
      this.isReady = true
    } finally {
      if (this.#isClosed) this.close() // what was made after the close
    }
  }

  async reload(signal: AbortSignal) {
    const page = this.#livePage
    const { promise, resolve, reject } = Promise.withResolvers<void>()
    const late = () => reject(new Error("The game didn't finish loading within 30 seconds of the reload"))
    const timer = setTimeout(late, RELOAD_TIMEOUT)
    const closed = () => resolve() // the inspection that follows says so
    const stopListening = [
      page.devtools.on('Page.loadEventFired', () => resolve()),
      this.journal.onLoadFailed((error) => reject(new Error(`The game failed to reload: ${error}`))),
    ]
    page.once('closed', closed).reload()
    try {
      await untilAborted(loadedOrShown(page, promise), signal)
    } finally {
      clearTimeout(timer)
      page.off('closed', closed)
      for (const stop of stopListening) stop()
    }
  }

  /** Whether its page runs scripts. A page that is gone, or that the server hasn't sent yet, counts as well. */
  async answers(): Promise<boolean> {
    if (!this.#page?.url || this.#page.url === 'about:blank') return true
    const answer = this.#page.run('1').then(
      () => true,
      () => true,
    )
    return await Promise.race([answer, delay(ANSWER_TIMEOUT, false)])
  }

  /** A session that is still loading is shown once it has loaded. */
  show(watching: Watching) {
    if (this.isReady) this.#page?.show(watching)
  }

  hide() {
    this.#page?.hide()
  }

  setOnline(online: boolean) {
    if (!this.#proxy)
      throw new Error("This game session can't go off line: it was opened without network control")
    this.#proxy.setOnline(online)
  }

  close() {
    this.#isClosed = true
    this.isReady = false
    this.#proxy?.close()
    this.#partition?.close().catch(ignoreClosedTarget)
  }

  async #guard(page: HiddenPage, origin: string) {
    const isOwn = (url: string) => URL.parse(url)?.origin === origin
    page.allowsNavigation = ({ url, isMainFrame }) => !isMainFrame || isOwn(url) || isLocalSignInPage(url)
    page.allowsPermission = ({ permission, url, isMainFrame }) =>
      isMainFrame && isOwn(url) && PERMISSIONS.includes(permission)
    page.setMuted?.(true)
    page.once('closed', this.#onGone)
    // An open dialog blocks every script and all input.
    page.devtools.on('Page.javascriptDialogOpening', ({ type, message }) => {
      const accept = type === 'beforeunload'
      if (!accept)
        this.journal.log({ level: 'warning', message: `Dismissed the page's ${type}(): ${message}` })
      page.devtools.send('Page.handleJavaScriptDialog', { accept }).catch(ignoreClosedTarget)
    })
    await this.journal.follow(page)
  }
}

/** A request that is never answered, such as one for a tracker behind a firewall, keeps a page loading while its game plays. */
async function loadedOrShown(page: HiddenPage, loaded: Promise<unknown>) {
  const stop = new AbortController()
  const { signal } = stop
  const shown = async () => {
    do await once(page, 'document-changed', { signal })
    while (page.url === 'about:blank') // a new page's first document may still tell of itself
    await delay(LOAD_TIMEOUT, undefined, { signal })
  }
  try {
    await Promise.race([loaded, shown()])
  } finally {
    stop.abort()
  }
}
