import { watchFolder } from '../core/files/folder-watch.ts'

const DEBOUNCE_MS = 500
/** The most paths that plugins hear of at once. */
export const HOOK_FILES_MAX = 200
const IGNORED = ['.git', 'node_modules', '.brivalto', '.DS_Store']

export interface FileChanges {
  /** From the folder, with "/", each once and sorted. */
  paths: string[]
  /** There were more changes than these. */
  truncated?: true
}

interface Watch {
  pending: Set<string>
  overflowed: boolean
  batch?: NodeJS.Timeout
  stop?: () => Promise<void>
}

/** Tells in batches which files of the watched project folders changed. */
export class ProjectFileWatches {
  #watches = new Map<string, Watch>()
  #listener: (folder: string, changes: FileChanges) => void
  #debounceMs: number

  constructor(
    listener: (folder: string, changes: FileChanges) => void,
    { debounceMs = DEBOUNCE_MS }: { debounceMs?: number } = {},
  ) {
    this.#listener = listener
    this.#debounceMs = debounceMs
  }

  watching(folder: string): boolean {
    return this.#watches.has(folder)
  }

  /** A folder that can't be watched stays unwatched: the project works, and its plugins don't hear of its files. */
  async set(folder: string, on: boolean): Promise<void> {
    if (!on) return this.close(folder)
    if (this.#watches.has(folder)) return

    const watch: Watch = { pending: new Set(), overflowed: false }
    this.#watches.set(folder, watch)
    try {
      const stop = await watchFolder(folder, IGNORED, {
        changed: (names) => {
          const paths = names.map(watchedPath).filter((path) => path !== undefined)
          if (paths.length > 0) this.#add(folder, watch, paths)
        },
        lost: () => {
          watch.overflowed = true
          this.#add(folder, watch, [])
        },
      })
      if (this.#watches.get(folder) === watch) watch.stop = stop
      else await stop()
    } catch {
      if (this.#watches.get(folder) === watch) this.#watches.delete(folder)
    }
  }

  /** Ends a watch; a batch that is still open is dropped. */
  async close(folder: string): Promise<void> {
    const watch = this.#watches.get(folder)
    this.#watches.delete(folder)
    clearTimeout(watch?.batch)
    await watch?.stop?.()
  }

  async dispose(): Promise<void> {
    await Promise.all([...this.#watches.keys()].map((folder) => this.close(folder)))
  }

  #add(folder: string, watch: Watch, paths: string[]) {
    if (this.#watches.get(folder) !== watch) return
    for (const path of paths) {
      if (watch.pending.size < HOOK_FILES_MAX) watch.pending.add(path)
      else if (!watch.pending.has(path)) watch.overflowed = true
    }
    watch.batch ??= setTimeout(() => this.#deliver(folder, watch), this.#debounceMs).unref()
  }

  #deliver(folder: string, watch: Watch) {
    const changes: FileChanges = { paths: [...watch.pending].sort() }
    if (watch.overflowed) changes.truncated = true
    watch.pending.clear()
    watch.overflowed = false
    watch.batch = undefined
    try {
      this.#listener(folder, changes)
    } catch {
      // A listener's failure must not end the watch.
    }
  }
}

/** The path that plugins see for a name that the watcher reports; `undefined` for tools', git's and our own files. */
export function watchedPath(name: string): string | undefined {
  const path = name.replaceAll('\\', '/').replace(/^\.\/+/, '')
  return path === '' || path.split('/').some((segment) => IGNORED.includes(segment)) ? undefined : path
}
