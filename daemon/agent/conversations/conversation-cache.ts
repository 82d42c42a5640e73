import { createHash } from 'node:crypto'
import type { Stats } from 'node:fs'
import { open, stat, type FileHandle } from 'node:fs/promises'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { FileEntry, SessionEntry, SessionHeader } from '@earendil-works/pi-coding-agent'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { isInside } from '../../core/contained-path.ts'
import { KeyedQueue } from '../../core/keyed-queue.ts'
import type { ConversationImageStore } from './conversation-images.ts'
import { sessionInfo, type SessionInfo } from './session-info.ts'
import { SessionView } from './session-view.ts'
import { shownEntry } from './shown-entry.ts'

/** The version that the framework appends to as it is; it rewrites older files when it opens them. */
const SESSION_VERSION = 3
const MAX_VIEWS = 32
const SAMPLE_BYTES = 64 * 1024
/** Parsed between two turns of the event loop: about a millisecond. */
const CHUNK_BYTES = 256 * 1024
const NEWLINE = 10

/** A file as it was read, with what is needed to go on where it ended. */
interface CachedView {
  signature: string
  inode: number
  size: number
  /** Bytes consumed into whole records. */
  offset: number
  sample: string
  appendable: boolean
  entries: FileEntry[]
  view: SessionView
}

/** Display-only readings of session files. A file that only grew costs the parsing of its new lines. */
export class ConversationCache {
  #images: ConversationImageStore | undefined
  /** By file, from the least to the most recently used. */
  #views = new Map<string, CachedView>()
  #infos = new Map<string, { signature: string; info: SessionInfo }>()
  #reads = new KeyedQueue()

  constructor(images?: ConversationImageStore) {
    this.#images = images
  }

  /** Nothing for a file that is gone or is no session. */
  read(project: ProjectRecord, path: string): Promise<SessionView | undefined> {
    return this.#reads.run(path, () => this.#read(project, path))
  }

  async info(project: ProjectRecord, path: string): Promise<SessionInfo | undefined> {
    const status = await fileStatus(path)
    if (!status) {
      this.#infos.delete(path)
      this.#views.delete(path)
      return undefined
    }
    const signature = fileSignature(status)
    const known = this.#infos.get(path)
    if (known?.signature === signature) return known.info

    const view = await this.read(project, path)
    if (!view) return undefined
    const info = sessionInfo(view, path, status.mtime)
    this.#infos.set(path, { signature: this.#views.get(path)?.signature ?? signature, info })
    return info
  }

  /** Lets go of everything read from a folder. */
  forgetDirectory(folder: string) {
    for (const table of [this.#views, this.#infos])
      for (const path of table.keys()) if (isInside(path, folder)) table.delete(path)
  }

  async #read(project: ProjectRecord, path: string): Promise<SessionView | undefined> {
    for (;;) {
      const status = await fileStatus(path)
      const known = this.#views.get(path)
      this.#views.delete(path)
      if (!status) return undefined
      const signature = fileSignature(status)
      if (known?.signature === signature) {
        this.#views.set(path, known)
        return known.view
      }
      const cached = await this.#parse(project, path, status, known)
      if (!cached) return undefined
      this.#views.set(path, cached)
      for (const oldest of this.#views.keys()) {
        if (this.#views.size <= MAX_VIEWS) break
        this.#views.delete(oldest)
      }
      // A run that ended while the file was being read belongs to what its reader gets.
      const now = await fileStatus(path)
      if (now && fileSignature(now) === signature) return cached.view
    }
  }

  async #parse(
    project: ProjectRecord,
    path: string,
    status: Stats,
    known: CachedView | undefined,
  ): Promise<CachedView | undefined> {
    await using file = await open(path)
    const grown = known && (await onlyGrew(file, status, known)) ? known : undefined
    const entries = grown ? [...grown.entries] : []
    const take = (record: Buffer) => {
      const entry = parseEntry(record)
      if (entry) entries.push(shownEntry(entry, project.id, this.#images))
      return entry !== undefined
    }
    const afterChunk = async () => {
      await this.#images?.flush(project.id)
      await nextTurn()
    }
    const offset = await readRecords(file, grown?.offset ?? 0, status.size, take, afterChunk)

    const [header] = entries
    if (header?.type !== 'session') return undefined
    return {
      signature: fileSignature(status),
      inode: status.ino,
      size: status.size,
      offset,
      sample: await fileSample(file, status.size),
      appendable: header.version === SESSION_VERSION,
      entries,
      view: new SessionView(header, await currentEntries(header, entries)),
    }
  }
}

/** Entries of files that earlier releases wrote have no ids yet. */
async function currentEntries(header: SessionHeader, entries: FileEntry[]): Promise<SessionEntry[]> {
  if (header.version === SESSION_VERSION) return entries.slice(1) as SessionEntry[]
  const { SessionManager } = await import('@earendil-works/pi-coding-agent')
  return SessionManager.inMemory(header.cwd, undefined, structuredClone(entries)).getEntries()
}

/** Whether the file is the known one with something added at its end. */
async function onlyGrew(file: FileHandle, status: Stats, known: CachedView): Promise<boolean> {
  return (
    known.appendable &&
    known.offset === known.size &&
    known.inode === status.ino &&
    known.size < status.size &&
    known.sample === (await fileSample(file, known.size))
  )
}

/**
 * Hands every line between two places to `take`, and gives the place behind the last whole record.
 * A record of tens of megabytes is put together once, when its end has come.
 */
async function readRecords(
  file: FileHandle,
  start: number,
  end: number,
  take: (record: Buffer) => boolean,
  afterChunk: () => Promise<void>,
): Promise<number> {
  let offset = start
  let pieces: Buffer[] = []
  for (let position = start; position < end;) {
    const chunk = Buffer.allocUnsafe(Math.min(CHUNK_BYTES, end - position))
    const { bytesRead } = await file.read(chunk, 0, chunk.length, position)
    if (bytesRead === 0) break
    position += bytesRead
    let lineStart = 0
    for (;;) {
      const newline = chunk.subarray(0, bytesRead).indexOf(NEWLINE, lineStart)
      if (newline === -1) break
      pieces.push(chunk.subarray(lineStart, newline))
      const record = pieces.length === 1 ? pieces[0]! : Buffer.concat(pieces)
      pieces = []
      take(record)
      offset += record.length + 1
      lineStart = newline + 1
    }
    if (lineStart < bytesRead) pieces.push(chunk.subarray(lineStart, bytesRead))
    await afterChunk()
  }
  const rest = Buffer.concat(pieces)
  return rest.length > 0 && take(rest) ? offset + rest.length : offset
}

/** Nothing for a damaged line: the rest of the conversation is still worth showing. */
function parseEntry(record: Buffer): FileEntry | undefined {
  try {
    const entry: unknown = JSON.parse(record.toString('utf8'))
    return typeof entry === 'object' && entry !== null ? (entry as FileEntry) : undefined
  } catch {
    return undefined
  }
}

async function fileStatus(path: string): Promise<Stats | undefined> {
  return stat(path).catch(() => undefined)
}

function fileSignature({ ino, size, mtimeMs, ctimeMs }: Stats): string {
  return `${ino}:${size}:${mtimeMs}:${ctimeMs}`
}

/** Of the first bytes, with the header, and the last ones: tells an addition from a rewrite. */
async function fileSample(file: FileHandle, size: number): Promise<string> {
  const hash = createHash('sha256').update(String(size))
  const buffer = Buffer.allocUnsafe(Math.min(size, SAMPLE_BYTES))
  for (const position of size > SAMPLE_BYTES ? [0, size - SAMPLE_BYTES] : [0]) {
    const { bytesRead } = await file.read(buffer, 0, buffer.length, position)
    hash.update(buffer.subarray(0, bytesRead))
  }
  return hash.digest('hex')
}
