import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import type { SweepResult } from '#shared/history/api.ts'
import { lstatIfPresent } from '../checkpoint-objects/file-signature.ts'
import {
  hasObjectFile,
  listObjects,
  readHead,
  removeObject,
  writeAtomically,
} from '../checkpoint-objects/index.ts'
import { isObjectId } from '../checkpoint-objects/object-file.ts'
import { readCommitTree, readObjectType, readTree, TREE_MODE } from '../checkpoint-objects/read.ts'
import { readUnfinished } from './apply.ts'
import { all, limiter } from './limiter.ts'

const PRUNED_FILE = 'brivalto-pruned.json'
const CLEARED_FILE = 'brivalto-cleared.json'
/** A snapshot can be taken some time before the entry that names it is written. */
const PRUNE_GRACE_MS = 24 * 60 * 60 * 1000
const READ_CONCURRENCY = 4
/** On Windows, often a virus scanner reading the file just then. */
const HELD_FILE = new Set(['EBUSY', 'EPERM', 'EACCES'])
const HELD_FILE_WAITS = [50, 100]

export interface Sweep {
  store: string
  /** The snapshots to keep whole. */
  referenced: () => Promise<Iterable<string>>
  isRemoving: boolean
  /** Clears the history from before this time. */
  before?: number
  /** Skips the sweep when the last one was less than this long ago. */
  interval?: number
  /** Asked when the sweep reaches the front of the queue. */
  proceed?: () => boolean
  /** Ends the removing early, and leaves the rest to the next sweep. */
  isAwaited?: () => boolean
  /** Snapshots returned since the pass began, which may be referenced by now. */
  issued: Set<string>
}

export const NOTHING_SWEPT: SweepResult = { removed: 0, bytes: 0, held: 0 }

/**
 * Removes, or only counts, the unreachable objects. Returns `undefined` when the sweep was skipped. `serialize` runs an
 * operation while the store does nothing else.
 */
export async function sweep(
  request: Sweep,
  serialize: <T>(operation: () => Promise<T>) => Promise<T>,
): Promise<SweepResult | undefined> {
  const { store, referenced, interval, proceed, issued } = request
  if (!hasStore(store)) return NOTHING_SWEPT
  const isDue = async (now: number) => interval === undefined || (await isPruneDue(store, now, interval))
  if (!(await isDue(Date.now()))) return undefined

  // Marking is most of the work, and runs concurrently with the project's other operations.
  const kept = new KeptObjects(store)
  await kept.addSnapshots(await referenced())

  return await serialize(async () => {
    const started = Date.now()
    if (proceed?.() === false || !hasStore(store) || !(await isDue(started))) return undefined

    const recent = started - PRUNE_GRACE_MS
    const objects = await listObjects(store, recent)
    const recentObjects = objects.filter(({ changedMs }) => changedMs >= recent).map(({ oid }) => oid)
    await kept.addSnapshots(issued)
    await kept.addSnapshots([await readHead(store), await readUnfinished(store)])
    await kept.addSnapshots(recentObjects)
    if (request.isRemoving && request.before !== undefined) await writeCleared(store, request.before)

    const result = { ...NOTHING_SWEPT }
    // A snapshot goes before what it consists of, so that one whose commit is still there can be read.
    const newestFirst = objects.toSorted((a, b) => b.changedMs - a.changedMs)
    for (const { oid, size } of newestFirst) {
      if (request.isAwaited?.()) return result
      result.held += size
      if (kept.has(oid)) continue
      if (request.isRemoving && !(await removeObjectIfFree(store, oid))) continue
      result.removed++
      result.bytes += size
    }
    if (request.isRemoving) {
      await writeAtomically(store, join(store, PRUNED_FILE), JSON.stringify({ at: started }))
    }
    return result
  })
}

/** The size of a project's store. Doesn't wait for its other operations. */
export async function storeSize(store: string): Promise<number> {
  if (!hasStore(store)) return 0
  // Nothing that an object write under way may still need is removed.
  return (await listObjects(store, 0)).reduce((sum, { size }) => sum + size, 0)
}

function hasStore(store: string): boolean {
  return lstatIfPresent(join(store, 'HEAD')) !== undefined
}

/** An unknown time, or one in the future, makes a prune due. */
async function isPruneDue(store: string, now: number, interval: number): Promise<boolean> {
  const at = (await readRecord(join(store, PRUNED_FILE)))?.at
  if (typeof at !== 'number' || !Number.isFinite(at) || at > now) return true
  return now - at >= interval
}

/** The time before which the person had the history cleared. */
export async function readCleared(store: string): Promise<number | undefined> {
  const record = await readRecord(join(store, CLEARED_FILE))
  const before = record?.version === 1 ? record.before : undefined
  if (typeof before !== 'number' || !Number.isFinite(before)) return undefined
  const now = Date.now()
  if (before <= now) return before
  // The computer's clock was ahead then. Left in the future, the time would also cover every turn until it comes.
  await writeRecord(store, now).catch(() => {}) // the next call tries again
  return now
}

/**
 * Written before anything is removed: should removing stop part way, the turns of that time say that they were cleared
 * instead of naming snapshots that are gone.
 */
async function writeCleared(store: string, before: number): Promise<void> {
  const path = join(store, CLEARED_FILE)
  const earlier = await readCleared(store)
  if (earlier === undefined && lstatIfPresent(path)) {
    throw new Error('The checkpoint clear record is invalid or unsupported')
  }
  await writeRecord(store, Math.max(before, earlier ?? 0))
}

function writeRecord(store: string, before: number): Promise<void> {
  return writeAtomically(store, join(store, CLEARED_FILE), JSON.stringify({ version: 1, before }))
}

async function readRecord(path: string): Promise<Record<string, unknown> | undefined> {
  try {
    const record: unknown = JSON.parse(await readFile(path, 'utf8'))
    return typeof record === 'object' && record !== null ? { ...record } : undefined
  } catch {
    return undefined
  }
}

/** Objects that must stay, each with everything it needs. */
class KeptObjects {
  #store: string
  /** Its own, since thousands of reads in the stores' common one would hold up the messages of every project. */
  #limit = limiter(READ_CONCURRENCY)
  #kept = new Set<string>()

  constructor(store: string) {
    this.#store = store
  }

  has(oid: string): boolean {
    return this.#kept.has(oid)
  }

  /** Anything that isn't a snapshot's id is passed over. */
  async addSnapshots(commits: Iterable<string | undefined>): Promise<void> {
    await all(
      Array.from(commits)
        .filter(isObjectId)
        .map((commit) => this.#add(commit)),
    )
  }

  async #add(oid: string): Promise<void> {
    if (this.#kept.has(oid)) return
    this.#kept.add(oid)
    let type: string
    try {
      type = await this.#limit(() => readObjectType(this.#store, oid))
    } catch (error) {
      if (!hasObjectFile(this.#store, oid)) return
      throw error // what it needs is not known, so nothing may be removed
    }
    // Parents are not followed: every snapshot is the parent of the next, so nothing could ever be removed.
    if (type === 'commit') await this.#add(await this.#limit(() => readCommitTree(this.#store, oid)))
    if (type === 'tree') await this.#addTree(oid)
  }

  async #addTree(oid: string): Promise<void> {
    const entries = await this.#limit(() => readTree(this.#store, oid))
    for (const entry of entries) if (entry.mode !== TREE_MODE) this.#kept.add(entry.oid)
    await all(entries.filter(({ mode }) => mode === TREE_MODE).map((entry) => this.#add(entry.oid)))
  }
}

/** An object that another program holds open stays for the next time. */
async function removeObjectIfFree(store: string, oid: string): Promise<boolean> {
  for (const wait of [0, ...HELD_FILE_WAITS]) {
    if (wait > 0) await delay(wait)
    try {
      await removeObject(store, oid)
      return true
    } catch (error) {
      if (!HELD_FILE.has((error as NodeJS.ErrnoException).code ?? '')) throw error
    }
  }
  return false
}
