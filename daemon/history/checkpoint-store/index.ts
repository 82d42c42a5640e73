import { dirname, join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { TurnChange, TurnChanges } from '#shared/agent/turns.ts'
import type { DiffItem, SweepResult } from '#shared/history/api.ts'
import { KeyedQueue } from '../../core/keyed-queue.ts'
import type { TurnRange } from '../checkpoint-extension.ts'
import { hasObjectFile } from '../checkpoint-objects/index.ts'
import { readBlobLimited, readCommitTree, readObject } from '../checkpoint-objects/read.ts'
import { readUnfinished, unfinishedSince } from './apply.ts'
import { type Merged, mergeCanvasFile, type Versions, type Winner } from './canvas-merge.ts'
import {
  compare,
  type FileChange,
  type FileSide,
  pathsOf,
  readSnapshots,
  storedFile,
  type StoredSnapshot,
  withinTurn,
} from './compare.ts'
import { type Snapshot, type SnapshotOptions, takeSnapshot } from './snapshot.ts'
import { createStoreTools } from './store-tools.ts'
import { NOTHING_SWEPT, readCleared, storeSize, type Sweep, sweep } from './sweep.ts'
import {
  type CompleteUndo,
  type Operation,
  restoreSnapshot,
  type RestoreResult,
  type UndoOptions,
  undoRange,
  type UndoResult,
} from './undo.ts'
import { type OtherFiles, storeVariant } from './variant.ts'

/** What is read here of a project. */
export interface CheckpointProject {
  workspacePath: string
  /** The project's folder in the data directory; beside the workspace for a record without one. */
  storagePath?: string
}

type Referenced = () => Promise<Iterable<string>>

export interface PruneOptions {
  /** The least time since the last removal. */
  interval?: number
  /** Asked once, when the prune reaches the front of the queue; false skips it. */
  proceed?: () => boolean
  /** Also clears the history from before this time. */
  before?: number
}

/** How many files' lines are sent to a thread at once to be counted. */
const COUNTED_AT_ONCE = 100

interface Pass {
  issued: Set<string>
  isPrune: boolean
  result: Promise<SweepResult | undefined>
}

export function checkpointDirectory({ workspacePath, storagePath }: CheckpointProject): string {
  return join(storagePath ?? dirname(workspacePath), 'checkpoints')
}

/**
 * Keeps snapshots of each project's files as commits in a private git repository, and restores them. Use one instance
 * for the whole service: it alone serializes changes to a store or a workspace.
 */
export class CheckpointStore {
  #tools = createStoreTools()
  #queue = new KeyedQueue()
  /** The prune, clear or count under way in each store. */
  #passes = new Map<string, Pass>()

  /** Starts the thread that the first snapshot works with. Call it once the service is ready and idle. */
  async warmUp(): Promise<void> {
    await this.#tools.threads.run('countLines', { store: '', files: [], until: 0 })
  }

  /** Records the workspace; returns the newest snapshot again when nothing changed since. */
  async snapshot(project: CheckpointProject): Promise<string> {
    return await this.#run(project, async ({ snapshot }) => (await snapshot()).commit)
  }

  /** Also leaves out what was ignored since the last turn began: a turn that ignores a file can still have changed it. */
  async snapshotForTurn(project: CheckpointProject): Promise<string> {
    await this.cleared(project) // a time that a wrong clock left in the future must not cover this turn
    return await this.#run(project, async ({ snapshot }) => (await snapshot({ beginsTurn: true })).commit)
  }

  /** Puts the whole workspace back. When `complete` fails, the files are put back to how they were found. */
  async restore(
    project: CheckpointProject,
    commit: string,
    complete?: (found: string) => Promise<void>,
  ): Promise<RestoreResult> {
    return await this.#run(project, (operation) => restoreSnapshot(operation, commit, complete))
  }

  /** Reverts the changes between two snapshots and leaves everything else as it is. */
  async undo(
    project: CheckpointProject,
    range: TurnRange,
    options?: UndoOptions,
    complete?: CompleteUndo,
  ): Promise<UndoResult> {
    return await this.#run(project, (operation) => undoRange(operation, range, options, complete))
  }

  /** The snapshot to restore after an interrupted restore or undo. Throws when the record can't be read. */
  async unfinished(project: CheckpointProject): Promise<string | undefined> {
    return await readUnfinished(checkpointDirectory(project))
  }

  /** When that restore or undo began, in milliseconds. */
  async unfinishedSince(project: CheckpointProject): Promise<number> {
    return await unfinishedSince(checkpointDirectory(project))
  }

  /** Waits until nothing is under way or waiting for this project. */
  async settled(project: CheckpointProject): Promise<void> {
    const store = checkpointDirectory(project)
    while (this.#queue.isBusy(store)) {
      await this.#queue.run(store, () => {})
      await nextTurn()
    }
    await this.#tools.statCaches.written(store)
  }

  async #run<T>(project: CheckpointProject, operation: (on: Operation) => Promise<T>): Promise<T> {
    const store = checkpointDirectory(project)
    const snapshot = async (options?: SnapshotOptions): Promise<Snapshot> => {
      const taken = await takeSnapshot(project.workspacePath, store, this.#tools, options)
      this.#passes.get(store)?.issued.add(taken.commit)
      return taken
    }
    const variant = (commit: string, files: OtherFiles) => this.variant(project, commit, files)
    return await this.#queue.run(store, () => operation({ store, tools: this.#tools, snapshot, variant }))
  }

  /** The files that changed between two snapshots of one turn, by path. What either could not read is not listed. */
  async diff(project: CheckpointProject, from: string, to: string): Promise<DiffItem[]> {
    return (await this.changes(project, from, to)).map(toDiffItem)
  }

  /** The same with what each snapshot holds of them. */
  async changes(project: CheckpointProject, from: string, to: string): Promise<FileChange[]> {
    if (from === to) return [] // also of a snapshot that was cleared
    const { changes } = await this.#compare(project, [from, to], withinTurn)
    return changes.sort((a, b) => (a.path < b.path ? -1 : 1))
  }

  /** The paths that are no longer as in a snapshot. `now` is a newer one, and lacks what was ignored since. */
  async differing(project: CheckpointProject, commit: string, now: string): Promise<Set<string>> {
    const { changes } = await this.#compare(project, [commit, now], ({ to }) => to !== undefined)
    return new Set(pathsOf(changes))
  }

  async #compare(project: CheckpointProject, commits: [string, string], isListed: typeof withinTurn) {
    const store = checkpointDirectory(project)
    const snapshots = (await readSnapshots(store, ...commits)) as [StoredSnapshot, StoredSnapshot]
    return await compare(store, snapshots, this.#tools, isListed)
  }

  /** The same with the lines that changed, if they can be counted within the limit. */
  async summarize(
    project: CheckpointProject,
    from: string,
    to: string,
    limit = Infinity,
  ): Promise<Required<Pick<TurnChanges, 'files' | 'items'>>> {
    const until = Date.now() + limit
    const store = checkpointDirectory(project)
    const changes = await this.changes(project, from, to)
    const batches: FileChange[][] = []
    for (let start = 0; start < changes.length; start += COUNTED_AT_ONCE)
      batches.push(changes.slice(start, start + COUNTED_AT_ONCE))
    const count = async (batch: FileChange[]) => {
      const files = batch.map((change) => ({ from: change.from?.oid, to: change.to?.oid }))
      return await this.#tools.threads.run('countLines', { store, files, until })
    }
    const counts = await Promise.all(batches.map(count))
    // Without some of the counts, their sum would be wrong.
    const lines = counts.includes(undefined) ? [] : counts.flat()
    const items = changes.map((change, index): TurnChange => {
      const counted = lines[index]
      return { ...toDiffItem(change), ...(counted && { lines: counted }) }
    })
    return { files: items.length, items }
  }

  /** A file's content, or a link's target, as a snapshot holds it; `undefined` when it has no file there. */
  async read(
    project: CheckpointProject,
    commit: string,
    filePath: string,
    maxBytes?: number,
  ): Promise<Buffer | undefined> {
    const store = checkpointDirectory(project)
    const file = await storedFile(store, await readCommitTree(store, commit), filePath)
    if (!file) return undefined
    return maxBytes === undefined
      ? await readObject(store, file.oid, 'blob')
      : await readBlobLimited(store, file.oid, maxBytes)
  }

  /** Stores a snapshot that differs from another one in these files alone. */
  async variant(project: CheckpointProject, commit: string, files: OtherFiles): Promise<string> {
    const store = checkpointDirectory(project)
    const variant = await storeVariant(store, commit, files, this.#tools)
    this.#passes.get(store)?.issued.add(variant)
    return variant
  }

  /** Merges two versions of a canvas file; `undefined` where that can't be done. */
  async merge(
    project: CheckpointProject,
    path: string,
    versions: Versions<FileSide>,
    winner: Winner,
  ): Promise<Merged<FileSide> | undefined> {
    return await mergeCanvasFile(checkpointDirectory(project), path, versions, winner, this.#tools)
  }

  /** Whether the later snapshot could not read something that the earlier one could. */
  async lostSight(project: CheckpointProject, from: string, to: string): Promise<boolean> {
    const [earlier, later] = await readSnapshots(checkpointDirectory(project), from, to)
    return later!.unreadable.some((path) => !earlier!.unreadable.includes(path))
  }

  /** Whether the snapshot's commit file still exists, intact or not. */
  async held(project: CheckpointProject, commit: string): Promise<boolean> {
    return hasObjectFile(checkpointDirectory(project), commit)
  }

  /** Removes unreferenced snapshots. Returns `undefined` when the prune isn't due or was skipped. */
  async prune(
    project: CheckpointProject,
    referenced: Referenced,
    { interval = 0, proceed, before }: PruneOptions = {},
  ): Promise<SweepResult | undefined> {
    // Nobody waits for a prune, and removing a long history takes a minute, for which a message would wait.
    const isAwaited = () => this.#queue.isAwaited(checkpointDirectory(project))
    const request = { referenced, isRemoving: true, interval, proceed, before, isAwaited }
    return await this.#sweep(project, request, true)
  }

  /** Removes everything that the given snapshots don't need, even if a conversation references it. */
  async clear(
    project: CheckpointProject,
    referenced: Referenced,
    { before, proceed }: Pick<PruneOptions, 'before' | 'proceed'> = {},
  ): Promise<SweepResult | undefined> {
    return await this.#sweep(project, { referenced, isRemoving: true, before, proceed }, false)
  }

  /** The size of the store and, given the snapshots to keep, what a clear would remove. */
  async usage(project: CheckpointProject, referenced?: Referenced): Promise<SweepResult | undefined> {
    if (referenced) return await this.#sweep(project, { referenced, isRemoving: false }, false)
    return { ...NOTHING_SWEPT, held: await storeSize(checkpointDirectory(project)) }
  }

  /** The time before which the history was cleared. */
  async cleared(project: CheckpointProject): Promise<number | undefined> {
    return await readCleared(checkpointDirectory(project))
  }

  async #sweep(
    project: CheckpointProject,
    request: Omit<Sweep, 'store' | 'issued'>,
    isPrune: boolean,
  ): Promise<SweepResult | undefined> {
    const store = checkpointDirectory(project)
    for (let pass = this.#passes.get(store); pass; pass = this.#passes.get(store)) {
      if (isPrune && pass.isPrune && request.before === undefined) return await pass.result
      await pass.result.catch(() => {})
    }
    const issued = new Set<string>()
    const serialize = <T>(operation: () => Promise<T>) => this.#queue.run(store, operation)
    const result = sweep({ ...request, store, issued }, serialize).finally(() => this.#passes.delete(store))
    this.#passes.set(store, { issued, isPrune, result })
    return await result
  }
}

function toDiffItem({ path, from, to }: FileChange): DiffItem {
  if (!from) return { path, kind: 'added' }
  return { path, kind: to ? 'modified' : 'removed' }
}
