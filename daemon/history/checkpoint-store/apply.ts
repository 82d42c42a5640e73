import { randomUUID } from 'node:crypto'
import { renameSync, type Stats, unlinkSync } from 'node:fs'
import { chmod, readFile, readlink, rm, stat, symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { onceReleased } from '../../core/files/held-file.ts'
import { joinPath, parentOf, parents } from '../../core/files/slash-path.ts'
import {
  type FileSignature,
  lstatIfPresent,
  sameFile,
  signatureOf,
} from '../checkpoint-objects/file-signature.ts'
import { isObjectId } from '../checkpoint-objects/object-file.ts'
import { readCommit, readObject, writeBlobTo } from '../checkpoint-objects/read.ts'
import { blobId, fileBlobId, syncObject } from '../checkpoint-objects/write.ts'
import type { FileChange, FileSide } from './compare.ts'
import { TEMPORARY_PREFIX, TEMPORARY_SUFFIX } from './coverage.ts'
import { all } from './limiter.ts'
import { fileAt, folderAt } from './recorded-folder.ts'
import type { Snapshot } from './snapshot.ts'
import type { StoreTools } from './store-tools.ts'
import { CheckpointChangedError, type WorkspacePaths } from './workspace-paths.ts'

const UNFINISHED_FILE = 'brivalto-unfinished.json'

/** A restore or undo failed part way and could not roll back. */
export class CheckpointIncompleteError extends Error {
  readonly statusCode = 409
  readonly code = 'CHECKPOINT_INCOMPLETE'
  /** The last consistent snapshot of the workspace; restoring it recovers the project. */
  readonly previous: string
  /** Holds the workspace as this operation found it. */
  readonly found: string

  constructor(previous: string, found: string, cause: unknown) {
    super('The workspace is partly changed', { cause })
    this.name = 'CheckpointIncompleteError'
    this.previous = previous
    this.found = found
  }
}

/** The snapshot to go back to when the last restore or undo was interrupted. */
export async function readUnfinished(store: string): Promise<string | undefined> {
  let text: string
  try {
    text = await readFile(join(store, UNFINISHED_FILE), 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    // Windows also reports ENOENT when the store's path is a file.
    const stats = lstatIfPresent(store)
    if (stats && !stats.isDirectory()) throw error
    return undefined
  }
  const record = JSON.parse(text) as { previous?: unknown } | null
  if (!isObjectId(record?.previous)) throw new Error('Invalid checkpoint recovery record')
  await readCommit(store, record.previous)
  return record.previous
}

/** When the interrupted restore or undo began, in milliseconds. */
export async function unfinishedSince(store: string): Promise<number> {
  return Math.floor((await stat(join(store, UNFINISHED_FILE))).mtimeMs)
}

export interface ApplyRequest {
  changes: FileChange[]
  /** Files to change whatever they hold by now, since another program keeps writing them. */
  busy: Set<string>
  /** True for a restore, after which the whole workspace matches one snapshot. */
  isWhole: boolean
  /** Runs once the files are changed; when it fails, they are changed back. */
  complete?: (found: string) => Promise<void>
}

/**
 * Applies all changes to a workspace that was just snapshotted, or none. Until it finishes, a recovery record on disk
 * names the snapshot to go back to.
 */
export async function applyChanges(
  store: string,
  current: Snapshot,
  { changes, busy, isWhole, complete }: ApplyRequest,
  tools: StoreTools,
): Promise<void> {
  const record = join(store, UNFINISHED_FILE)
  if (changes.length === 0 && !complete) {
    if (isWhole) await rm(record, { force: true })
    return
  }
  // An existing record wins: it names the last consistent state, and the current workspace isn't one.
  const earlier = await readUnfinished(store)
  const previous = earlier ?? current.commit
  await syncReplaced(store, current, changes, tools)
  if (!earlier) await writeFileAtomic(record, JSON.stringify({ previous }))

  const incomplete = (cause: unknown) => new CheckpointIncompleteError(previous, current.commit, cause)
  const forward = new FileChanger(store, current.paths, tools, (path) =>
    busy.has(path) ? 'any' : fileAt(current.root, path),
  )
  try {
    await forward.make(changes)
    await complete?.(current.commit)
  } catch (failure) {
    const back = new FileChanger(store, current.paths, tools, (path) =>
      busy.has(path) ? 'any' : forward.written.get(path),
    )
    try {
      await back.makeAll(forward.made.map(({ path, from, to }) => ({ path, from: to, to: from })))
    } catch {
      throw incomplete(failure)
    }
    if (earlier) throw incomplete(failure)
    await rm(record, { force: true })
    throw failure
  }
  if (!isWhole && earlier) return
  await rm(record, { force: true }).catch((error: unknown) => {
    throw incomplete(error)
  })
}

/**
 * Syncs the objects of the files about to be replaced, and the trees that lead to them: after a power cut the store may
 * hold the only copy.
 */
async function syncReplaced(
  store: string,
  { commit, root }: Snapshot,
  changes: FileChange[],
  { limit }: StoreTools,
): Promise<void> {
  const objects = new Set([commit])
  for (const { path, from } of changes) {
    if (!from) continue
    objects.add(from.oid)
    for (const folder of ['', ...parents(path)]) objects.add(folderAt(root, folder)!.tree!)
  }
  await all(Array.from(objects, (oid) => limit(() => syncObject(store, oid))))
}

/** The state that a file must still have to be replaced or removed. */
type Expected = { signature: FileSignature; unsettled: boolean } | 'any'

/** Writes and removes files, each only if it is unchanged since the snapshot. */
class FileChanger {
  /** In the order in which they were carried out. */
  readonly made: FileChange[] = []
  readonly written = new Map<string, Expected>()
  #store: string
  #paths: WorkspacePaths
  #tools: StoreTools
  #expected: (path: string) => Expected | undefined

  constructor(
    store: string,
    paths: WorkspacePaths,
    tools: StoreTools,
    expected: (path: string) => Expected | undefined,
  ) {
    this.#store = store
    this.#paths = paths
    this.#tools = tools
    this.#expected = expected
  }

  /** Places nothing when a removal fails. Rejects once everything under way has ended. */
  async make(changes: FileChange[]): Promise<void> {
    // Removals go first, so that a file can take the place of a folder and the other way round.
    await this.#removeAll(changes)
    await this.#placeAll(changes)
  }

  /** Applies as many changes as possible, then throws the first failure. */
  async makeAll(changes: FileChange[]): Promise<void> {
    const failures: unknown[] = []
    await this.#removeAll(changes).catch((error: unknown) => failures.push(error))
    await this.#placeAll(changes).catch((error: unknown) => failures.push(error))
    if (failures.length > 0) throw failures[0]
  }

  async #removeAll(changes: FileChange[]): Promise<void> {
    const removals = changes.filter(({ to }) => !to)
    await all(removals.map((change) => this.#tools.limit(() => this.#remove(change))))
    // Only now: to another removal in it, a folder that goes meanwhile would look swapped.
    const folders = new Map(removals.map(({ path }) => [parentOf(path), path]))
    for (const path of folders.values()) await this.#paths.removeEmptyParents(path)
  }

  async #placeAll(changes: FileChange[]): Promise<void> {
    await all(
      changes.map(async (change) => {
        const { to } = change
        if (to) await this.#tools.limit(() => this.#place(change, to))
      }),
    )
  }

  async #remove(change: FileChange): Promise<void> {
    await onceReleased(change.path, async () => {
      const found = await this.#verify(change)
      this.#lookAgain(change.path, found)
      unlinkSync(this.#paths.resolve(change.path))
    })
    this.made.push(change)
  }

  async #place(change: FileChange, to: FileSide): Promise<void> {
    const { path } = change
    const replaced = change.from && (await this.#verify(change))
    await this.#paths.prepare(path)
    // Not built on the file's own name, which may already be as long as a name can be.
    const temporary = joinPath(parentOf(path), `${TEMPORARY_PREFIX}${randomUUID()}${TEMPORARY_SUFFIX}`)
    try {
      await this.#write(temporary, to, replaced)
      await onceReleased(path, async () => {
        // Writing took time, so verify the target again.
        const found = change.from && (await this.#verify(change))
        if (!found) await this.#clear(path)
        await this.#paths.check(path)
        this.#lookAgain(path, found)
        renameSync(this.#paths.resolve(temporary), this.#paths.resolve(path))
      })
      // Recorded before its signature is known: a rollback then refuses this file and keeps the recovery record.
      this.made.push(change)
      await this.#paths.check(path)
      const stats = lstatIfPresent(this.#paths.resolve(path))
      if (stats) this.written.set(path, { signature: signatureOf(stats), unsettled: true })
    } catch (error) {
      await this.#discard(temporary, path)
      throw error
    }
  }

  async #write(temporary: string, { oid, mode }: FileSide, replaced: Stats | undefined): Promise<void> {
    const place = this.#paths.resolve(temporary)
    const check = () => this.#paths.check(temporary)
    if (mode === '120000') {
      const target = await readObject(this.#store, oid, 'blob')
      await check()
      await symlink(target, place)
      return
    }
    const kept = replaced?.isFile() ? replaced.mode & 0o777 : undefined
    await writeBlobTo(this.#store, oid, place, kept, check)
    await check()
    const written = lstatIfPresent(place)!.mode & 0o777
    const permissions = kept ?? written
    const wanted = mode === '100755' ? permissions | ((permissions & 0o444) >> 2) : permissions & ~0o111
    if (wanted !== written) await chmod(place, wanted)
  }

  /** Makes sure that a new file's path is free, removing folders there that hold no files. */
  async #clear(path: string): Promise<void> {
    const stats = lstatIfPresent(this.#paths.resolve(path))
    if (!stats) return
    if (!stats.isDirectory()) throw new CheckpointChangedError(path)
    await this.#paths.removeEmptyTree(path)
  }

  async #discard(temporary: string, path: string): Promise<void> {
    try {
      await this.#paths.check(temporary)
      await rm(this.#paths.resolve(temporary), { force: true })
      await this.#paths.removeEmptyParents(path)
    } catch {
      // the next snapshot removes what is left
    }
  }

  /**
   * Checks a path once more, right before a synchronous change: an editor that saves when it loses the focus does so just
   * as the person presses "Undo".
   */
  #lookAgain(path: string, found: Stats | undefined) {
    if (found && this.#expected(path) === 'any') return
    const now = lstatIfPresent(this.#paths.resolve(path))
    if (found ? !now || !sameFile(now, found) : now) throw new CheckpointChangedError(path)
  }

  async #verify({ path, from }: FileChange): Promise<Stats> {
    return await verifyUnchanged(this.#paths, path, from, this.#expected(path))
  }
}

/** Throws unless a file is unchanged since the snapshot. */
export async function verifyUnchanged(
  paths: WorkspacePaths,
  path: string,
  content: FileSide | undefined,
  expected: Expected | undefined,
): Promise<Stats> {
  await paths.check(path)
  const place = paths.resolve(path)
  const stats = lstatIfPresent(place)
  if (!stats || !expected || stats.isDirectory()) throw new CheckpointChangedError(path)
  if (expected === 'any') return stats
  if (!sameFile(stats, expected.signature)) throw new CheckpointChangedError(path)
  // The file changed too recently for its timestamps to be trusted, so compare the content.
  if (expected.unsettled && (await contentId(place, stats)) !== content?.oid) {
    throw new CheckpointChangedError(path)
  }
  await paths.check(path)
  return stats
}

async function contentId(place: string, stats: Stats): Promise<string | undefined> {
  try {
    if (stats.isSymbolicLink()) return blobId(await readlink(place, { encoding: 'buffer' }))
    return await fileBlobId(place, stats.size)
  } catch {
    return undefined // it can't be what was recorded
  }
}
