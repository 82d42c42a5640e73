import { chmodSync, lstatSync, readFileSync, readlinkSync, type Stats } from 'node:fs'
import { join } from 'node:path'
import { changedMs, isPrivate, sameFile, signatureOf } from '../checkpoint-objects/file-signature.ts'
import { FileChangedError, objectPath, SourceError } from '../checkpoint-objects/object-file.ts'
import { ObjectVerifier } from '../checkpoint-objects/verifier.ts'
import {
  BUFFERED_BYTES,
  writeFileBlob,
  writeFileCopyBlob,
  writeObjectAtOnce,
} from '../checkpoint-objects/write.ts'
import { all, limiter } from './limiter.ts'
import type { RecordedFile } from './recorded-folder.ts'

export interface RecordRequest {
  store: string
  /** Where the files lie on this computer. */
  folder: string
  files: { name: string; known?: CachedFile }[]
  /** When the snapshot began. */
  started: number
}

/** What a file was stored as when its signature was this one. */
export type CachedFile = Omit<RecordedFile, 'unsettled'>

/** "gone" when there is no file or link any more. */
export type FileOutcome = FoundFile | 'gone' | 'unreadable'
interface FoundFile {
  file: Omit<RecordedFile, 'since'>
  /** The time of creation; 0 where the file system has none. */
  born: number
}

/** A file that changes while it is read is retried this many times. */
const READ_ATTEMPTS = 3
/** File systems keep times no finer than two seconds. */
const UNSETTLED_MS = 2_000
/** Error codes for an entry that has vanished or changed its type since it was listed. */
const GONE = new Set(['ENOENT', 'ENOTDIR', 'EISDIR'])
/** A file that may not be read, or that another program holds open on Windows. */
export const UNREADABLE = new Set(['EACCES', 'EPERM', 'EBUSY'])
/** Large files are streamed a few at a time in each thread. */
const CONCURRENCY = 4

const limit = limiter(CONCURRENCY)
const objects = new ObjectVerifier()

/** Stores the files and links of one folder, unless the store holds them already. */
export async function recordFiles({ store, folder, files, started }: RecordRequest): Promise<FileOutcome[]> {
  return await all(
    files.map(({ name, known }) =>
      limit(async () => {
        try {
          return await recordFile(store, join(folder, name), known, started)
        } catch (error) {
          return sourceOutcome(error, name)
        }
      }),
    ),
  )
}

/** Classifies a failure to read a workspace entry. Other errors are rethrown. */
export function sourceOutcome(error: unknown, name: string): 'gone' | 'unreadable' {
  if (!(error instanceof SourceError) || error.code === undefined) throw error
  if (UNREADABLE.has(error.code)) return 'unreadable'
  if (!GONE.has(error.code)) throw error
  // A name that isn't UTF-8 can't be passed back to the file system: the file exists but can't be read.
  return name.includes('\uFFFD') ? 'unreadable' : 'gone'
}

async function recordFile(
  store: string,
  path: string,
  known: CachedFile | undefined,
  started: number,
): Promise<FileOutcome> {
  let stats = look(path)
  for (let attempt = 1; ; attempt++) {
    if (!stats.isFile() && !stats.isSymbolicLink()) return 'gone'
    const mode = modeOf(stats)
    const signature = signatureOf(stats)
    const unsettled = changedMs(stats) > started - UNSETTLED_MS
    if (known?.mode === mode && sameFile(known.signature, stats)) {
      const stored = await objects.verified(store, known.oid, 'blob', known.object)
      if (stored.present) {
        keepPrivate(store, known.oid, stats)
        const file = { mode, oid: known.oid, signature, unsettled, object: stored.signature }
        return { file, born: stats.birthtimeMs }
      }
    }
    const isLast = attempt === READ_ATTEMPTS
    const oid = await storeContent(store, path, stats, isLast)
    const after = look(path)
    // A large file was read twice with the same hash, which proves that it didn't change.
    const heldStill = stats.size > BUFFERED_BYTES || sameFile(stats, after)
    if (oid && (heldStill || isLast)) {
      keepPrivate(store, oid, stats)
      return { file: { mode, oid, signature, unsettled }, born: stats.birthtimeMs }
    }
    stats = after
  }
}

/**
 * Git has no permissions but "executable". So what only its owner may read, such as a key, lies in the store with the same
 * permissions, and comes back with them.
 */
function keepPrivate(store: string, oid: string, stats: Stats) {
  if (!stats.isFile() || stats.size === 0 || !isPrivate(stats)) return
  const path = objectPath(store, oid)
  const permissions = stats.mode & 0o600
  if ((lstatSync(path).mode & 0o777) !== permissions) chmodSync(path, permissions)
}

function modeOf(stats: Stats): RecordedFile['mode'] {
  if (stats.isSymbolicLink()) return '120000'
  return stats.mode & 0o111 ? '100755' : '100644'
}

/** `undefined` when the file changed while it was read; the last attempt stores a copy instead. */
async function storeContent(
  store: string,
  path: string,
  stats: Stats,
  isLast: boolean,
): Promise<string | undefined> {
  if (stats.isFile() && stats.size > BUFFERED_BYTES) {
    try {
      return await writeFileBlob(store, path, stats.size, objects)
    } catch (error) {
      if (!(error instanceof FileChangedError)) throw error
      return isLast ? await writeFileCopyBlob(store, path, objects) : undefined
    }
  }
  const content = fromSourceSync(() =>
    stats.isFile() ? readFileSync(path) : readlinkSync(path, { encoding: 'buffer' }),
  )
  return await writeObjectAtOnce(store, 'blob', content, objects)
}

export interface TreesRequest {
  store: string
  /** As the store holds them. */
  trees: Uint8Array[]
}

/** Stores the trees of a snapshot that the store doesn't hold yet. */
export async function storeTrees({ store, trees }: TreesRequest): Promise<void> {
  for (const tree of trees) await writeObjectAtOnce(store, 'tree', tree, objects)
}

// Synchronous: in a worker thread, async calls cost several times the work itself.

function look(path: string): Stats {
  return fromSourceSync(() => lstatSync(path))
}

function fromSourceSync<T>(operation: () => T): T {
  try {
    return operation()
  } catch (error) {
    throw new SourceError(error)
  }
}
