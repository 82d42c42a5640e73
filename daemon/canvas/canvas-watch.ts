import { watch, type FSWatcher } from 'node:fs'
import { join } from 'node:path'
import type { CanvasScope } from '#shared/canvas/api.ts'
import { isProjectMediaPath, PROJECT_DATA_DIRECTORY } from '#shared/projects/project-layout.ts'
import { watchFolder } from '../core/files/folder-watch.ts'
import { isRealFolder } from '../core/files/real-folder.ts'
import { KeyedQueue } from '../core/keyed-queue.ts'

const BATCH_DELAY = 75
const ALL_SCOPES: CanvasScope[] = ['workspace', 'board', 'jobs']
const IGNORED_NAMES = ['.git', 'node_modules']

type Listener = (scopes: CanvasScope[]) => void

interface WatchedFolder {
  /** What may have changed when the folder itself comes or goes. */
  scopes: CanvasScope[]
  scopeOf(path: string): CanvasScope | undefined
}

const FOLDERS = new Map<string, WatchedFolder>([
  ['canvas', { scopes: ALL_SCOPES, scopeOf: canvasScope }],
  ['assets', { scopes: ['workspace'], scopeOf: () => 'workspace' }],
  [PROJECT_DATA_DIRECTORY, { scopes: ['workspace', 'jobs'], scopeOf: projectDataScope }],
])

export type WatchCanvas = ReturnType<typeof createCanvasWatches>

/**
 * Returns the function that subscribes to a workspace; all its subscribers share one set of native watches. A listener
 * first gets all scopes, once the watches run, so that no change falls between its first read and the first event.
 */
export function createCanvasWatches() {
  const workspaces = new Map<string, { listeners: Set<Listener>; watches: WorkspaceWatches }>()
  const attachments = new KeyedQueue()

  function start(workspace: string) {
    const listeners = new Set<Listener>()
    const notify: Listener = (scopes) => listeners.forEach((listener) => listener(scopes))
    const entry = { listeners, watches: new WorkspaceWatches(workspace, attachments, notify) }
    workspaces.set(workspace, entry)
    return entry
  }

  return (workspace: string, listener: Listener): (() => void) => {
    const { listeners, watches } = workspaces.get(workspace) ?? start(workspace)
    listeners.add(listener)
    void watches.started.then(() => listeners.has(listener) && listener(ALL_SCOPES))
    return () => {
      if (!listeners.delete(listener) || listeners.size > 0) return
      workspaces.delete(workspace)
      watches.close()
    }
  }
}

/** The root is watched without its subfolders, so that the game's own files cost nothing. */
class WorkspaceWatches {
  readonly started: Promise<unknown>
  #workspace: string
  /** By folder: the native watcher shares its state between subscriptions of one path, so they must not overlap. */
  #attachments: KeyedQueue
  #notify: Listener
  #root: FSWatcher | undefined
  #stops = new Map<string, () => Promise<void>>()
  #pending = new Set<CanvasScope>()
  #batch: NodeJS.Timeout | undefined
  #isClosed = false

  constructor(workspace: string, attachments: KeyedQueue, notify: Listener) {
    this.#workspace = workspace
    this.#attachments = attachments
    this.#notify = notify
    this.#watchRoot()
    this.started = this.#attachAll()
  }

  close() {
    this.#isClosed = true
    clearTimeout(this.#batch)
    this.#root?.close()
    void this.#attachAll()
  }

  #watchRoot() {
    try {
      this.#root = watch(
        this.#workspace,
        { persistent: false },
        (kind, name) => void this.#rootChanged(kind, name),
      )
      this.#root.on('error', () => this.#mark(ALL_SCOPES))
    } catch {
      // The folder is gone or can't be watched; clients also poll.
    }
  }

  // Scopes are marked once the new watch runs: a client that read earlier could miss a change in between.
  async #rootChanged(kind: 'rename' | 'change', name: string | null) {
    if (name === null) {
      await this.#attachAll()
      return this.#mark(ALL_SCOPES)
    }
    const folder = FOLDERS.get(name)
    if (!folder) return
    if (kind === 'rename') await this.#attach(name, folder)
    if (kind === 'rename' || name !== PROJECT_DATA_DIRECTORY) this.#mark(folder.scopes)
  }

  #attachAll() {
    return Promise.all([...FOLDERS].map(([name, folder]) => this.#attach(name, folder)))
  }

  /** Ends the folder's watch and, unless closed, starts a new one. A folder that can't be watched stays unwatched. */
  #attach(name: string, folder: WatchedFolder) {
    const path = join(this.#workspace, name)
    const replace = async () => {
      await this.#stops
        .get(name)?.()
        .catch(() => {}) // fails for a folder that was deleted
      this.#stops.delete(name)
      if (this.#isClosed || !(await isRealFolder(path))) return
      const stop = await watchFolder(path, IGNORED_NAMES, {
        changed: (paths) =>
          this.#mark(paths.flatMap((each) => folder.scopeOf(each.replaceAll('\\', '/')) ?? [])),
        lost: () => this.#mark(ALL_SCOPES),
      })
      this.#stops.set(name, stop)
    }
    return this.#attachments.run(path, replace).catch(() => {})
  }

  #mark(scopes: CanvasScope[]) {
    if (this.#isClosed || scopes.length === 0) return
    for (const scope of scopes) this.#pending.add(scope)
    this.#batch ??= setTimeout(() => {
      const batch = [...this.#pending]
      this.#pending.clear()
      this.#batch = undefined
      this.#notify(batch)
    }, BATCH_DELAY).unref()
  }
}

function canvasScope(path: string): CanvasScope | undefined {
  if (/^(boards|editor)(\/[^/]+\.json)?$/.test(path)) return 'board'
  if (path === 'index.json' || /^(documents|tables)(\/[^/]+\.(md|json))?$/.test(path)) return 'workspace'
  return undefined
}

function projectDataScope(path: string): CanvasScope | undefined {
  if (path === 'jobs' || path.startsWith('jobs/')) return 'jobs'
  if (path === 'assets.json' || isProjectMediaPath(`${PROJECT_DATA_DIRECTORY}/${path}/`)) return 'workspace'
  return undefined
}
