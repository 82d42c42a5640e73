import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { joinPath, parents } from '../../core/files/slash-path.ts'
import {
  type FileSignature,
  lstatIfPresent,
  sameFile,
  signatureOf,
} from '../checkpoint-objects/file-signature.ts'
import { writeAtomically } from '../checkpoint-objects/index.ts'
import { isObjectId } from '../checkpoint-objects/object-file.ts'
import { isTreeEntryMode, TREE_MODE } from '../checkpoint-objects/read.ts'
import type { ObjectSignature } from '../checkpoint-objects/verifier.ts'
import type { CachedFile } from './record-files.ts'
import { allFolders, fileAt, folderAt, type RecordedFolder } from './recorded-folder.ts'
import type { StoreThreads } from './thread.ts'

const STAT_CACHE_FILE = 'brivalto-stat-cache.json'
const KEPT_STAT_CACHES = 8

/** What is known of a workspace before a snapshot looks at it. */
export interface StatCache {
  /** The whole workspace as the last snapshot saw it, while this process remembers it. */
  root?: RecordedFolder
  /** The same, also when the store changed since, so that its objects must be checked. */
  last?: RecordedFolder
  /** What each file was stored as, by path, when there is no `root`. */
  files: Map<string, CachedFile>
  /** When this was stored, in milliseconds. */
  written?: number
}

/** Returns a test for what the last snapshot recorded, which an earlier process may have taken. */
export function recordedIn({ last, files }: StatCache): (path: string, isFolder: boolean) => boolean {
  if (last) return (path, isFolder) => (isFolder ? folderAt(last, path) : fileAt(last, path)) !== undefined
  const folders = new Set(files.keys().flatMap((path) => parents(path)))
  return (path, isFolder) => (isFolder ? folders : files).has(path)
}

interface Kept {
  root: RecordedFolder
  /** The cache file as it was written. */
  file: FileSignature
  /** The store's folders of objects after the snapshot; while they stay the same, every object is in its place. */
  objectFolders: string
}

/** Lets a snapshot skip unchanged files. Only an optimization, so every failure is ignored. */
export class StatCaches {
  #threads: StoreThreads
  /** The most recently snapshotted stores, newest last. */
  #kept = new Map<string, Kept>()
  #writing = new Map<string, Promise<void>>()

  constructor(threads: StoreThreads) {
    this.#threads = threads
  }

  async read(store: string): Promise<StatCache> {
    await this.written(store)
    const path = join(store, STAT_CACHE_FILE)
    const stats = lstatIfPresent(path)
    if (!stats) return { files: new Map() }
    const written = stats.mtimeMs
    const kept = this.#kept.get(store)
    if (!kept || !sameFile(kept.file, stats)) return { files: await readStatCache(path), written }
    const isWhole = (await this.#threads.run('objectFolders', store)) === kept.objectFolders
    const last = kept.root
    return isWhole
      ? { root: last, last, files: new Map(), written }
      : { last, files: settledFiles(last), written }
  }

  /** Call this once everything of the snapshot is stored. Nobody has to wait for it. */
  write(store: string, root: RecordedFolder) {
    const writing = this.#write(store, root).finally(() => this.#writing.delete(store))
    this.#writing.set(store, writing)
  }

  async written(store: string): Promise<void> {
    await this.#writing.get(store)
  }

  async #write(store: string, root: RecordedFolder): Promise<void> {
    const kept = this.#kept.get(store)
    this.#kept.delete(store)
    try {
      const path = join(store, STAT_CACHE_FILE)
      if (kept?.root !== root) await writeAtomically(store, path, formatStatCache(root))
      const file = lstatIfPresent(path)
      const objectFolders = await this.#threads.run('objectFolders', store)
      if (file) this.#kept.set(store, { root, file: signatureOf(file), objectFolders })
    } catch {
      // the next snapshot reads the files again
    }
    if (this.#kept.size > KEPT_STAT_CACHES) this.#kept.delete(this.#kept.keys().next().value!)
  }
}

function settledFiles(root: RecordedFolder): Map<string, CachedFile> {
  const settled = new Map<string, CachedFile>()
  for (const [folder, { files }] of allFolders(root)) {
    for (const [name, file] of files) if (!file.unsettled) settled.set(joinPath(folder, name), file)
  }
  return settled
}

/** Cached per folder: a large project's cache file is megabytes of text, and a turn changes little of it. */
const formatted = new WeakMap<RecordedFolder, string>()

function* formatStatCache(root: RecordedFolder): Generator<string> {
  let text = '{'
  for (const [path, folder] of allFolders(root)) {
    let entries = formatted.get(folder)
    if (entries === undefined) formatted.set(folder, (entries = formatFolder(path, folder)))
    if (entries === '') continue
    if (text.length > WRITE_SIZE) {
      yield text
      text = ','
    } else if (text !== '{') text += ','
    text += entries
  }
  yield `${text}}`
}

const WRITE_SIZE = 1024 * 1024

function formatFolder(path: string, { files }: RecordedFolder): string {
  return Array.from(files)
    .map(([name, { signature, mode, oid, since, object, unsettled }]) => {
      // No file has this time, so that an unsettled one is read again.
      const entry = { ...signature, ...(unsettled && { ctimeMs: 0 }), mode, oid, since, object }
      return `${JSON.stringify(joinPath(path, name))}:${JSON.stringify(entry)}`
    })
    .join(',')
}

async function readStatCache(path: string): Promise<Map<string, CachedFile>> {
  const files = new Map<string, CachedFile>()
  try {
    const entries = JSON.parse(await readFile(path, 'utf8')) as Record<string, unknown>
    for (const [file, entry] of Object.entries(entries)) {
      const cached = parseCachedFile(entry)
      if (cached) files.set(file, cached)
    }
  } catch {
    // every file is read again
  }
  return files
}

function parseCachedFile(entry: unknown): CachedFile | undefined {
  const signature = parseSignature(entry)
  if (!signature) return undefined
  const { mode, oid, since, object } = entry as Record<string, unknown>
  if (!isTreeEntryMode(mode) || mode === TREE_MODE || !isObjectId(oid)) return undefined
  // A cache of 0.1.0 has no such times, and lacks what had just changed. That would seem to have come from outside.
  if (typeof since !== 'number') return undefined
  return { signature, mode, oid, since, object: parseObjectSignature(object) }
}

function parseObjectSignature(object: unknown): ObjectSignature | undefined {
  const signature = parseSignature(object)
  const boot = signature && (object as Record<string, unknown>).boot
  return signature && typeof boot === 'number' && Number.isFinite(boot) ? { ...signature, boot } : undefined
}

function parseSignature(value: unknown): FileSignature | undefined {
  if (typeof value !== 'object' || value === null) return undefined
  const signature = signatureOf(value as FileSignature)
  const isValid = Object.values(signature).every((number) => Number.isFinite(number))
  return isValid && Number.isSafeInteger(signature.size) && signature.size >= 0 ? signature : undefined
}
