import { watchFolder } from '../../core/files/folder-watch.ts'
import { isGameTuningFile, isPreviewSourceChange, MADE_FOLDERS } from './game-files.ts'

const TUNING_DELAY = 100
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
  /** The folder can't be watched, or not any more. */
  ended(): void
}

/** Watches the source files of the running game. */
export class GameFileWatch {
  /** Settles once changes are noticed, or can't be. */
  readonly begun: Promise<void>
  #listener: Listener
  #changedPaths = new Set<string>()
  #timers: { tuning?: NodeJS.Timeout; source?: NodeJS.Timeout } = {}
  #isClosed = false
  #stop: (() => Promise<void>) | undefined

  constructor(workspace: string, listener: Listener) {
    this.#listener = listener
    const end = () => {
      if (this.#isClosed) return
      this.close()
      listener.ended()
    }
    this.begun = watchFolder(workspace, ['.git', '.brivalto', ...MADE_FOLDERS], {
      // The folder itself was moved or deleted. Another may have its place by now.
      changed: (paths) => (paths.includes('') ? end() : paths.forEach((path) => this.#changed(path))),
      lost: end,
    }).then((stop) => {
      this.#stop = stop
      if (this.#isClosed) this.#end()
    }, end)
  }

  close() {
    this.#isClosed = true
    clearTimeout(this.#timers.tuning)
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
    if (!isPreviewSourceChange(path) || this.#listener.isMade(path)) return
    this.#listener.sourceTouched()
    this.#changedPaths.add(path)
    this.#later('source', SOURCE_DELAY, () => {
      const paths = [...this.#changedPaths]
      this.#changedPaths.clear()
      this.#listener.sourceChanged(paths)
    })
  }

  #later(kind: 'tuning' | 'source', delay: number, tell: () => void) {
    clearTimeout(this.#timers[kind])
    this.#timers[kind] = setTimeout(tell, delay).unref()
  }
}
