import { open, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { PluginFileListing } from '#shared/plugins/pages/files-api.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { ifMissing } from '../../../../core/files/if-missing.ts'
import { isUnder } from '../../../../core/files/slash-path.ts'
import { KeyedQueue } from '../../../../core/keyed-queue.ts'
import { checkPluginChange } from '../plugin-files/changing.ts'
import { fileNotFound, PluginFileError } from '../plugin-files/file-error.ts'
import { openedFile, type ListOptions, type OpenedFile } from '../plugin-files/reading.ts'
import { applyOperations, landingTitle, type Landed } from './landing.ts'
import { newestConcerning, overlap, withOperations } from './page-view.ts'
import {
  pendingFolder,
  readList,
  removeUnnamed,
  storedPlugins,
  writeBlob,
  writeList,
  type PendingOperation,
} from './stored-list.ts'

export const PENDING_RETRY_MS = 2000
/** For one plugin in one project, like the next. */
export const PENDING_MAX_BYTES = 256 * 1024 * 1024
export const PENDING_MAX_OPERATIONS = 1000

const UNREADABLE =
  "What this plugin saved during an earlier agent turn can't be read, so it can't save more until the agent is done."
const NOT_ALL_WRITTEN = "Some of what the panel saved during the agent's turn couldn't be written."

/** Nothing keeps the change from being made the usual way. */
export class ProjectIdle extends Error {
  constructor() {
    super('The project is idle')
  }
}

export interface PendingWritesOptions {
  projects: { list(): readonly ProjectRecord[]; get(id: string): ProjectRecord | undefined }
  busy: (project: ProjectRecord) => boolean
  /** Whether the plugin's pages may still write to the project; `undefined` while that can't be told. */
  allowed: (project: ProjectRecord, plugin: string) => Promise<boolean | undefined>
  /** Runs `apply` as one change that the person can undo. */
  run: (
    project: ProjectRecord,
    change: { plugin: string; title: string },
    apply: () => Promise<void>,
  ) => Promise<unknown>
  /** Runs first, since a running preview reacts to a changed file at once. */
  beforeChange: (project: ProjectRecord, plugin: string, paths: string[]) => Promise<void>
  write: (project: ProjectRecord, path: string, bytes: Uint8Array) => Promise<unknown>
  remove: (project: ProjectRecord, path: string) => Promise<unknown>
  warn: (error: unknown, message: string) => void
  /** Says in the plugin's own log that something it saved was lost. */
  logLoss: (plugin: string, text: string) => void
}

interface Waiting {
  project: ProjectRecord
  plugin: string
  operations: PendingOperation[]
}

/** Holds a page's writes and deletes while its project is busy, also over a restart, and lands them when it is idle. */
export class PluginPendingWrites {
  #options: PendingWritesOptions
  #waiting = new Map<string, Waiting>()
  #unreadable = new Set<string>()
  #queue = new KeyedQueue()
  #attempts = new WeakMap<PendingOperation, number>()
  #started = Promise.withResolvers<void>()
  #timer: NodeJS.Timeout | undefined
  #isStopped = false

  constructor(options: PendingWritesOptions) {
    this.#options = options
  }

  /** Runs once, before any page can reach a project. A list that can't be read is left as it is. */
  async load(): Promise<void> {
    const loadProject = async (project: ProjectRecord) => {
      for (const plugin of await storedPlugins(project)) {
        try {
          this.#remember(project, plugin, await readList(pendingFolder(project, plugin)))
        } catch (error) {
          this.#unreadable.add(keyOf(project, plugin))
          this.#options.warn(error, `Could not read ${plugin}'s waiting writes`)
        }
      }
    }
    await Promise.all(this.#options.projects.list().map(loadProject))
  }

  /** Call it once the plugins are known: nothing lands before a plugin's access can be checked. */
  start(): void {
    this.#started.resolve()
    if (this.#isStopped) return
    this.#flushAll()
    this.#timer = setInterval(() => this.#flushAll(), PENDING_RETRY_MS).unref()
  }

  /** Lets a running landing finish. What waits stays on disk. */
  async stop(): Promise<void> {
    this.#isStopped = true
    clearInterval(this.#timer)
    await this.#queue.idle()
  }

  has(project: ProjectRecord, plugin: string): boolean {
    return this.#waiting.has(keyOf(project, plugin))
  }

  /** Whether an operation waits that must land before `path` is changed. */
  waitsAt(project: ProjectRecord, plugin: string, path: string): boolean {
    return this.#operations(project, plugin).some((operation) => overlap(operation.path, path))
  }

  /** Returns the normalised path. */
  stageWrite(project: ProjectRecord, plugin: string, requested: string, bytes: Uint8Array): Promise<string> {
    return this.#stage(project, plugin, requested, async (operations) => {
      const { path } = await checkPluginChange(project.workspacePath, requested, 'write')
      const kept = operations.filter((each) => each.op !== 'write' || each.path !== path)
      assertFits(kept, path, bytes.length)
      const blob = await writeBlob(pendingFolder(project, plugin), bytes)
      const at = new Date().toISOString()
      await this.#save(project, plugin, [...kept, { op: 'write', path, blob, size: bytes.length, at }])
      return path
    })
  }

  stageDelete(project: ProjectRecord, plugin: string, requested: string): Promise<void> {
    return this.#stage(project, plugin, requested, async (operations) => {
      const { path, exists } = await checkPluginChange(project.workspacePath, requested, 'delete')
      // A delete drops the writes below it, so any write that still waits is newer.
      const isWritten = operations.some((each) => each.op === 'write' && isUnder(each.path, path))
      const isDeleted = newestConcerning(operations, path)?.op === 'delete'
      if (!isWritten && (isDeleted || !exists)) throw fileNotFound()
      const kept = operations.filter((each) => !isUnder(each.path, path))
      await this.#save(
        project,
        plugin,
        exists ? [...kept, { op: 'delete', path, at: new Date().toISOString() }] : kept,
      )
    })
  }

  /** The file as the page last left it; `undefined` when the disk has the answer. */
  async read(
    project: ProjectRecord,
    plugin: string,
    requested: string,
  ): Promise<OpenedFile | 'deleted' | undefined> {
    const path = requested.replaceAll('\\', '/')
    const operation = newestConcerning(this.#operations(project, plugin), path)
    if (operation?.op !== 'write') return operation && 'deleted'
    const blob = await open(join(pendingFolder(project, plugin), operation.blob)).catch(ifMissing(undefined))
    if (blob) return openedFile(blob, path, operation.size)
    // False when the write landed meanwhile, or a newer one replaced it.
    return this.#operations(project, plugin).includes(operation)
      ? undefined
      : this.read(project, plugin, path)
  }

  /** `listDisk` lists the workspace. The operations are taken first, so one that lands during the listing isn't missed. */
  async list(
    project: ProjectRecord,
    plugin: string,
    listDisk: () => Promise<PluginFileListing>,
    options: ListOptions,
  ): Promise<PluginFileListing> {
    const operations = this.#operations(project, plugin)
    return withOperations(await listDisk(), operations, options)
  }

  /** Lands what waits inside a running page tool, whose caller holds the workspace and records the change. */
  async land(project: ProjectRecord, plugin: string): Promise<void> {
    if (!this.has(project, plugin)) return
    await this.#queue.run(keyOf(project, plugin), async () => {
      const { kept, givenUp } = await this.#apply(project, plugin)
      if (givenUp.length > 0)
        this.#options.warn(undefined, `Some of ${plugin}'s waiting writes failed: ${givenUp.join('; ')}`)
      await this.#save(project, plugin, kept)
    })
  }

  /** Lands what waits as one plugin change, unless the project is busy. */
  async flush({ id }: ProjectRecord, plugin: string): Promise<void> {
    const { projects, busy, allowed, warn, logLoss } = this.#options
    const key = keyOf({ id }, plugin)
    if (!this.#waiting.has(key)) return
    await this.#started.promise
    await this.#queue.run(key, async () => {
      const project = projects.get(id)
      if (!project) return void this.#waiting.delete(key) // its files went with the project's storage
      if (!this.#waiting.has(key) || busy(project)) return

      const isAllowed = await allowed(project, plugin)
      if (isAllowed === undefined) return
      if (isAllowed) return await this.#landAsChange(project, plugin)
      const dropped = `${plugin} can't write to the project any more, so its waiting writes were dropped`
      warn(undefined, dropped)
      logLoss(plugin, dropped)
      await this.#save(project, plugin, [])
    })
  }

  #flushAll() {
    for (const [key, { project, plugin }] of this.#waiting) {
      if (this.#queue.isBusy(key)) continue // tries that pile up would use up an operation's attempts at once
      this.flush(project, plugin).catch((error: unknown) =>
        this.#options.warn(error, `Could not land ${plugin}'s waiting writes`),
      )
    }
  }

  async #landAsChange(project: ProjectRecord, plugin: string) {
    const title = landingTitle(this.#operations(project, plugin))
    let landed: Landed | undefined
    const apply = async () => {
      landed = await this.#apply(project, plugin)
      if (landed.givenUp.length > 0) throw new PluginFileError(lossText(landed))
    }
    await this.#options.run(project, { plugin, title }, apply).catch((error: unknown) => {
      // A refusal before anything ran leaves the list for the next try.
      if (landed) this.#options.warn(error, `Some of ${plugin}'s waiting writes failed`)
    })
    if (landed) await this.#save(project, plugin, landed.kept)
  }

  async #apply(project: ProjectRecord, plugin: string) {
    const { beforeChange, write, remove, logLoss } = this.#options
    const operations = this.#operations(project, plugin)
    const paths = operations.map(({ path }) => path)
    await beforeChange(project, plugin, paths)
    const apply = async (operation: PendingOperation) =>
      operation.op === 'delete'
        ? remove(project, operation.path)
        : write(project, operation.path, await readFile(join(pendingFolder(project, plugin), operation.blob)))
    const landed = await applyOperations(operations, apply, this.#attempts)
    // When no other file changed, there is no plugin change to show the failure.
    if (landed.givenUp.length > 0) logLoss(plugin, lossText(landed))
    return landed
  }

  /** In an idle project a change is staged only behind an operation that still waits at its path. */
  #stage<T>(
    project: ProjectRecord,
    plugin: string,
    path: string,
    stage: (operations: PendingOperation[]) => Promise<T>,
  ) {
    const key = keyOf(project, plugin)
    return this.#queue.run(key, () => {
      if (this.#unreadable.has(key)) throw new PluginFileError(UNREADABLE, 409)
      if (!this.#options.busy(project) && !this.waitsAt(project, plugin, path.replaceAll('\\', '/')))
        throw new ProjectIdle()
      return stage(this.#operations(project, plugin))
    })
  }

  async #save(project: ProjectRecord, plugin: string, operations: PendingOperation[]) {
    const folder = pendingFolder(project, plugin)
    const previous = this.#operations(project, plugin)
    await writeList(folder, operations)
    this.#remember(project, plugin, operations)
    await removeUnnamed(folder, previous, operations)
  }

  #remember(project: ProjectRecord, plugin: string, operations: PendingOperation[]) {
    if (operations.length === 0) this.#waiting.delete(keyOf(project, plugin))
    else this.#waiting.set(keyOf(project, plugin), { project, plugin, operations })
  }

  #operations(project: ProjectRecord, plugin: string) {
    return this.#waiting.get(keyOf(project, plugin))?.operations ?? []
  }
}

function keyOf({ id }: { id: string }, plugin: string) {
  return `${id}\0${plugin}`
}

/** Refuses a write that is over the limits, or that a waiting write would keep from landing. */
function assertFits(kept: PendingOperation[], path: string, size: number) {
  const writes = kept.filter((each) => each.op === 'write')
  if (writes.some((each) => isUnder(each.path, path))) throw new PluginFileError('Path is not a file')
  if (writes.some((each) => isUnder(path, each.path))) throw new PluginFileError('Path is not a directory')
  const bytes = writes.reduce((sum, each) => sum + each.size, size)
  if (bytes > PENDING_MAX_BYTES || kept.length >= PENDING_MAX_OPERATIONS)
    throw new PluginFileError('Too much is waiting for the agent to finish. Try again once it has.', 409)
}

function lossText({ givenUp }: Landed) {
  return `${NOT_ALL_WRITTEN} ${givenUp.join('; ')}`
}
