import { sep } from 'node:path'
import { BUILD_FOLDERS } from '#shared/projects/project-layout.ts'
import { watchFolder } from '../../core/files/folder-watch.ts'
import { ownBuildFolders } from '../../projects/workspace/listing.ts'
import { isGameTuningFile, isPreviewSourceChange } from './game-files.ts'

const TUNING_DELAY = 100
const BUILD_FOLDER_DELAY = 100
/** Long enough for an agent's edits that belong together. */
const SOURCE_DELAY = 800

interface Listener {
  /** Whether this workspace path is made from the game, like the folders that are never watched. */
  isMade(path: string): boolean
  tuningChanged(): void
  /** Called at once for every change. */
  sourceTouched(): void
  /** Called once changes have paused, with all paths since the last call. */
  sourceChanged(paths: string[]): void
  /** One of the folders in it can't be watched. */
  folderUnwatched(): void
  /** The folder can't be watched, or not any more. */
  ended(): void
}

/** Watches the source files of the running game. */
export class GameFileWatch {
  /** Settles once changes are noticed, or can't be. */
  readonly begun: Promise<void>
  #workspace: string
  #listener: Listener
  #changedPaths = new Set<string>()
  /** Changes that a build may have made. */
  #inBuildFolders = new Set<string>()
  #timers: { tuning?: NodeJS.Timeout; buildFolders?: NodeJS.Timeout; source?: NodeJS.Timeout } = {}
  #isClosed = false
  #stop: (() => Promise<void>) | undefined

  constructor(workspace: string, listener: Listener) {
    this.#workspace = workspace
    this.#listener = listener
    const end = () => {
      if (this.#isClosed) return
      this.close()
      listener.ended()
    }
    this.begun = watchFolder(workspace, ['.git', '.brivalto', 'node_modules'], {
      // The folder itself was moved or deleted. Another may have its place by now.
      changed: (paths) => (paths.includes('') ? end() : paths.forEach((path) => this.#changed(path))),
      lost: end,
      unwatched: () => listener.folderUnwatched(),
    }).then((stop) => {
      this.#stop = stop
      if (this.#isClosed) this.#end()
    }, end)
  }

  close() {
    this.#isClosed = true
    clearTimeout(this.#timers.tuning)
    clearTimeout(this.#timers.buildFolders)
    clearTimeout(this.#timers.source)
    this.#end()
  }

  #end() {
    this.#stop?.().catch(() => {}) // a failure to stop the watch is harmless
    this.#stop = undefined
  }

  #changed(path: string) {
    if (this.#isClosed) return
    if (isGameTuningFile(path))
      return this.#later('tuning', TUNING_DELAY, () => this.#listener.tuningChanged())
    if (this.#listener.isMade(path)) return
    if (!BUILD_FOLDERS.some((folder) => path.startsWith(`${folder}${sep}`))) return this.#sourceChanged(path)
    this.#inBuildFolders.add(path)
    this.#later('buildFolders', BUILD_FOLDER_DELAY, () => void this.#addOwn().catch(() => {}))
  }

  /** Of the changes in build folders, takes those of the game's own files. */
  async #addOwn() {
    const paths = [...this.#inBuildFolders]
    this.#inBuildFolders.clear()
    const own = await ownBuildFolders(this.#workspace)
    if (!this.#isClosed) for (const path of paths) this.#sourceChanged(path, own)
  }

  #sourceChanged(path: string, own?: string[]) {
    if (!isPreviewSourceChange(path, own)) return
    this.#listener.sourceTouched()
    this.#changedPaths.add(path)
    this.#later('source', SOURCE_DELAY, () => {
      const paths = [...this.#changedPaths]
      this.#changedPaths.clear()
      this.#listener.sourceChanged(paths)
    })
  }

  #later(kind: 'tuning' | 'buildFolders' | 'source', delay: number, tell: () => void) {
    clearTimeout(this.#timers[kind])
    this.#timers[kind] = setTimeout(tell, delay).unref()
  }
}
