import { type FSWatcher, lstatSync, readdirSync, type Stats, watch } from 'node:fs'
import { basename, join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'

/** Changes are told together after this time. What came and went within it isn't told at all. */
const BATCH_DELAY = 50
/** How long the event loop is held up at a time. Asynchronous calls would take seconds for thousands of folders. */
const SLICE = 5
/** Of a folder that is gone by now, or that this user may not read. */
const NOTHING_TO_WATCH = ['ENOENT', 'ENOTDIR', 'EACCES']

interface Folder {
  /** From the top. */
  path: string
  identity: string | undefined
  watcher: FSWatcher
  /** By name: a folder that is watched, or `undefined` for anything else. */
  entries: Map<string, Folder | undefined>
  isEnded: boolean
}

interface Listener {
  /** Paths from the top, which itself is "". */
  changed(paths: string[]): void
  gone?(paths: string[]): void
  /** The computer has no room for the watchers of a new folder. */
  lost(cause: Error): void
  /** Told instead for each folder without room, also at the beginning. All others are watched. */
  unwatched?(): void
}

/**
 * Watches a folder with everything below it on Linux. inotify watches single folders, so each has a watcher of its own,
 * which begins before the folder is read: nothing is missed of what comes with a new one. Links aren't followed.
 */
export class FolderTreeWatch {
  /** Fails when the computer has no room for so many watchers, unless `unwatched` listens. */
  readonly begun: Promise<void>
  #root: string
  #isIgnored: (path: string) => boolean
  #listener: Listener
  #top: Folder
  /** The names with events since the last batch, by folder. */
  #touched = new Map<Folder, Set<string>>()
  #batch: NodeJS.Timeout | undefined
  #work: Promise<void>
  #pauseAt = 0

  constructor(root: string, isIgnored: (path: string) => boolean, listener: Listener) {
    this.#root = root
    this.#isIgnored = isIgnored
    this.#listener = listener
    this.#top = this.#watch('')
    this.begun = this.#read(this.#top, new Set())
    this.#work = this.begun.catch(() => this.close())
  }

  close() {
    clearTimeout(this.#batch)
    end(this.#top)
  }

  #watch(path: string): Folder {
    const place = join(this.#root, path)
    const identity = identityAt(place) // taken first, so that a folder which is replaced now is noticed
    const watcher = watch(place, { persistent: false }, (_kind, name) => {
      if (name !== null && !this.#isIgnored(join(path, name))) this.#touch(folder, name)
    })
    const folder = { path, identity, watcher, entries: new Map(), isEnded: false }
    return folder
  }

  #touch(folder: Folder, name: string) {
    this.#touched.set(folder, (this.#touched.get(folder) ?? new Set()).add(name))
    this.#batch ??= setTimeout(() => {
      this.#batch = undefined
      this.#work = this.#work.then(() => this.#tell())
    }, BATCH_DELAY).unref()
  }

  async #tell() {
    const touched = [...this.#touched]
    this.#touched.clear()
    const [changed, gone] = [new Set<string>(), new Set<string>()]
    for (const [folder, names] of touched)
      for (const name of names) {
        await this.#pause()
        if (!folder.isEnded) await this.#look(folder, name, { changed, gone })
      }
    if (this.#top.isEnded) return
    if (changed.size > 0) this.#listener.changed([...changed])
    if (gone.size > 0) this.#listener.gone?.([...gone])
  }

  /** Finds out what has become of a name in a folder, and watches the folder that it may be now. */
  async #look(folder: Folder, name: string, { changed, gone }: Record<'changed' | 'gone', Set<string>>) {
    const path = join(folder.path, name)
    const known = folder.entries.get(name)
    const status = statusAt(join(this.#root, path))
    if (known && status && known.identity === identityOf(status)) return void changed.add(path)

    const earlier = folder.entries.has(name) ? [path, ...pathsIn(known)] : []
    const found = new Set<string>()
    if (known) end(known)
    folder.entries.delete(name)
    if (status) await this.#add(folder, name, status, found).catch((cause) => this.#listener.lost(cause))
    else if (folder === this.#top && this.#isEndOfTop(name)) earlier.push('')
    for (const each of found) changed.add(each)
    for (const each of earlier) {
      changed.add(each)
      if (!found.has(each)) gone.add(each)
    }
  }

  /** The end of a folder that is watched comes with the folder's own name. Another may have its place by now. */
  #isEndOfTop(name: string) {
    return name === basename(this.#root) && identityAt(this.#root) !== this.#top.identity
  }

  /** Notes what is in a folder, and adds the paths to `found`. */
  async #read(folder: Folder, found: Set<string>) {
    await this.#pause()
    for (const entry of readdirSync(join(this.#root, folder.path), { withFileTypes: true }))
      if (!folder.isEnded && !this.#isIgnored(join(folder.path, entry.name)))
        await this.#add(folder, entry.name, entry, found)
  }

  async #add(around: Folder, name: string, kind: Pick<Stats, 'isDirectory'>, found: Set<string>) {
    const path = join(around.path, name)
    found.add(path)
    around.entries.set(name, undefined)
    if (!kind.isDirectory()) return
    try {
      const folder = this.#watch(path)
      around.entries.set(name, folder)
      await this.#read(folder, found)
    } catch (error) {
      if (NOTHING_TO_WATCH.includes(String((error as NodeJS.ErrnoException).code))) return
      if (!this.#listener.unwatched) throw error
      this.#listener.unwatched()
    }
  }

  async #pause() {
    if (performance.now() < this.#pauseAt) return
    await nextTurn()
    this.#pauseAt = performance.now() + SLICE
  }
}

function statusAt(path: string): Stats | undefined {
  try {
    return lstatSync(path)
  } catch {
    return undefined // gone, or in a folder that this user may not enter
  }
}

function identityAt(path: string): string | undefined {
  const status = statusAt(path)
  return status && identityOf(status)
}

/** A new folder may get the number of one that was just removed. */
function identityOf({ ino, birthtimeMs }: Stats): string {
  return `${ino} ${birthtimeMs}`
}

function pathsIn(folder: Folder | undefined): string[] {
  if (!folder) return []
  return [...folder.entries].flatMap(([name, inner]) => [join(folder.path, name), ...pathsIn(inner)])
}

function end(folder: Folder) {
  if (folder.isEnded) return
  folder.isEnded = true
  folder.watcher.close()
  for (const entry of folder.entries.values()) if (entry) end(entry)
}
