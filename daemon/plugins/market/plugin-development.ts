import { setTimeout as delay } from 'node:timers/promises'
import { errorMessage } from '#shared/core/error-message.ts'
import { watchFolder } from '../../core/files/folder-watch.ts'
import { isMissing } from '../../core/files/if-missing.ts'
import { KeyedQueue } from '../../core/keyed-queue.ts'

/** A burst of writes, such as a build's, becomes one refresh. */
const SETTLE_MS = 300
/** What a package manager or Git changes at the top of the folder isn't published. */
const IGNORED = ['/node_modules', '/.git']

interface Services {
  changed(): Promise<void>
}

interface Sources {
  developmentFolders(): Promise<Map<string, string>>
  /** Also restarts the hosts that ran the old code. */
  refreshDevelopment(id: string): Promise<boolean>
}

interface Watched {
  folder: string
  /** Ends the file watch; absent while none runs. */
  unwatch?: () => Promise<void>
  timer?: NodeJS.Timeout
  refreshing?: Promise<void>
  changedMeanwhile?: boolean
}

/** Watches the folders of the plugins in development, and adds each again when a file in it changes. */
export class PluginDevelopment {
  #services: Services
  #sources: Sources
  #settleMs: number
  #watched = new Map<string, Watched>()
  #errors = new Map<string, string>()
  #syncs = new KeyedQueue()
  #isClosed = false

  constructor(services: Services, sources: Sources, { settleMs = SETTLE_MS } = {}) {
    this.#services = services
    this.#sources = sources
    this.#settleMs = settleMs
  }

  /** Stays until a refresh succeeds or the plugin leaves development. */
  error(id: string): string | undefined {
    return this.#errors.get(id)
  }

  /** Makes the watches match the development folders. `refresh` also adds every folder again. */
  sync({ refresh = false } = {}): Promise<void> {
    return this.#queued(async () => {
      await this.#matchWatches()
      if (refresh) for (const id of this.#watched.keys()) this.#schedule(id, 0)
    })
  }

  /** For a folder that the person added again: its watch may have failed, or be that of a folder since replaced. */
  watchAgain(id: string): Promise<void> {
    return this.#queued(async () => {
      const running = this.#watched.get(id)?.refreshing
      await this.#stop(id)
      await running // else its older copy could be installed last
      await this.#matchWatches()
      this.#schedule(id, 0) // catches a save between the add and the watch, and clears the error
    })
  }

  /** Resolves when no refresh is pending or running. */
  async settled(): Promise<void> {
    await this.#syncs.idle()
    for (const watched of this.#watched.values())
      while (watched.timer || watched.refreshing) await (watched.refreshing ?? delay(10))
  }

  async close(): Promise<void> {
    this.#isClosed = true
    await this.#syncs.idle()
    await Promise.all(
      Array.from(this.#watched, ([id, { refreshing }]) => this.#stop(id).then(() => refreshing)),
    )
  }

  #queued(change: () => Promise<void>) {
    return this.#syncs.run('sync', () => (this.#isClosed ? undefined : change()))
  }

  async #matchWatches() {
    const folders = await this.#sources.developmentFolders()
    for (const [id, { folder }] of this.#watched) if (folders.get(id) !== folder) await this.#stop(id)
    for (const id of this.#errors.keys()) if (!folders.has(id)) this.#errors.delete(id)
    for (const [id, folder] of folders) if (!this.#watched.has(id)) await this.#watch(id, folder)
  }

  async #watch(id: string, folder: string) {
    const watched: Watched = { folder }
    this.#watched.set(id, watched)
    const lost = () => {
      void endWatch(watched)
      this.#fail(
        id,
        `Brivalto stopped seeing changes in ${folder}. Add the folder again to keep developing it.`,
      )
    }
    try {
      watched.unwatch = await watchFolder(folder, IGNORED, { changed: () => this.#schedule(id), lost })
    } catch (error) {
      if (!isMissing(error)) return lost()
      this.#fail(id, `There is no folder at ${folder} to develop from. The last copy added stays.`)
    }
  }

  /** A refresh that is running finishes. */
  async #stop(id: string) {
    const watched = this.#watched.get(id)
    if (!watched) return
    this.#watched.delete(id)
    clearTimeout(watched.timer)
    watched.timer = undefined
    await endWatch(watched)
  }

  #schedule(id: string, wait = this.#settleMs) {
    const watched = this.#watched.get(id)
    if (!watched || this.#isClosed) return
    watched.changedMeanwhile = watched.refreshing !== undefined
    if (watched.changedMeanwhile) return
    clearTimeout(watched.timer)
    watched.timer = setTimeout(() => {
      watched.timer = undefined
      watched.refreshing = this.#refresh(id, watched).finally(() => {
        watched.refreshing = undefined
        if (watched.changedMeanwhile && this.#watched.get(id) === watched) this.#schedule(id)
      })
    }, wait).unref()
  }

  async #refresh(id: string, watched: Watched) {
    try {
      await this.#sources.refreshDevelopment(id)
      // Without a running watch the error stays: later saves would go unseen.
      if (watched.unwatch && this.#errors.delete(id)) this.#announce()
    } catch (error) {
      if (this.#watched.get(id) === watched) this.#fail(id, errorMessage(error))
    }
  }

  #fail(id: string, message: string) {
    if (this.#isClosed || this.#errors.get(id) === message) return
    this.#errors.set(id, message)
    this.#announce()
  }

  #announce() {
    this.#services.changed().catch(() => {}) // the list shows the error whenever it is read next
  }
}

async function endWatch(watched: Watched) {
  const { unwatch } = watched
  watched.unwatch = undefined
  await unwatch?.().catch(() => {}) // its folder may be gone
}
