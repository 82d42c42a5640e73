import { createHash } from 'node:crypto'
import type { Stats } from 'node:fs'
import { open, stat, type FileHandle } from 'node:fs/promises'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { FileEntry, SessionEntry, SessionHeader } from '@earendil-works/pi-coding-agent'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { isInside } from '../../core/files/contained-path.ts'
import { ifMissing } from '../../core/files/if-missing.ts'
import { KeyedQueue } from '../../core/keyed-queue.ts'
import type { ConversationImageStore } from './conversation-images.ts'
import { SessionInfoReader, type SessionInfo } from './session-info.ts'
import { isToolResult, parseEntry, readRecords } from './session-records.ts'
import { SessionView } from './session-view.ts'
import { shownEntry } from './shown-entry.ts'
import { linkEntries } from './sound-entries.ts'
import { boundedOutput } from './stored-results.ts'

/** The version that the framework appends to as it is; it rewrites older files when it opens them. */
const SESSION_VERSION = 3
const MAX_VIEWS = 32
const SAMPLE_BYTES = 64 * 1024

/** A parsed file, with what is needed to continue reading when it grows. */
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

/** A cache of parsed session files, for display only. When a file only grew, only its new lines are parsed. */
export class ConversationCache {
  #images: ConversationImageStore
  /** By file, from the least to the most recently used. */
  #views = new Map<string, CachedView>()
  #infos = new Map<string, { signature: string; info: SessionInfo }>()
  #reads = new KeyedQueue()

  constructor(images: ConversationImageStore) {
    this.#images = images
  }

  /** `undefined` for a file that is gone or is no session. */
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
    const reader = new SessionInfoReader()
    for (const entry of view ? [view.getHeader(), ...view.getEntries()] : []) reader.read(entry)
    const info = reader.info(path, status.mtime)
    if (info) this.#infos.set(path, { signature: this.#views.get(path)?.signature ?? signature, info })
    return info
  }

  /** Like `read`, for conversation lists. Most listed files are never opened, so no view is built. */
  async listed(project: ProjectRecord, path: string): Promise<SessionInfo | undefined> {
    if (!this.#views.has(path)) await this.#reads.run(path, () => this.#scanNew(path))
    return this.info(project, path)
  }

  async #scanNew(path: string) {
    const status = this.#infos.has(path) ? undefined : await fileStatus(path)
    const info = status && (await scanInfo(path, status))
    if (info) this.#infos.set(path, { signature: fileSignature(status), info })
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
      // Check again: a run may have ended while the file was being read.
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
    await using file = await openFile(path)
    if (!file) return undefined
    const grown = known && (await onlyGrew(file, status, known)) ? known : undefined
    const entries = grown ? [...grown.entries] : []
    const take = (record: Buffer) => {
      const parsed = parseEntry(record)
      if (!parsed) return false
      const entry = shownEntry(parsed, project.id, this.#images)
      // Computed here, chunk by chunk, so that showing a long conversation doesn't block the event loop.
      if (entry.type === 'message' && entry.message.role === 'toolResult') boundedOutput(entry.message)
      entries.push(entry)
      return true
    }
    const afterChunk = async () => {
      await this.#images.flush(project.id)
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

async function scanInfo(path: string, status: Stats): Promise<SessionInfo | undefined> {
  await using file = await openFile(path)
  if (!file) return undefined
  const reader = new SessionInfoReader()
  const take = (record: Buffer) => {
    if (isToolResult(record)) reader.countMessage()
    else reader.read(parseEntry(record))
    return true
  }
  await readRecords(file, 0, status.size, take, nextTurn)
  return reader.info(path, status.mtime)
}

/** Entries of files that earlier releases wrote have no ids yet. */
async function currentEntries(header: SessionHeader, entries: FileEntry[]): Promise<SessionEntry[]> {
  if (header.version === SESSION_VERSION) return linkEntries(entries.filter(isEntry))
  const { SessionManager } = await import('@earendil-works/pi-coding-agent')
  return linkEntries(SessionManager.inMemory(header.cwd, undefined, structuredClone(entries)).getEntries())
}

/** Files that were joined by hand have headers in their middle. */
function isEntry(entry: FileEntry): entry is SessionEntry {
  return entry.type !== 'session'
}

/** Whether the file is the cached one with lines appended. */
async function onlyGrew(file: FileHandle, status: Stats, known: CachedView): Promise<boolean> {
  return (
    known.appendable &&
    known.offset === known.size &&
    known.inode === status.ino &&
    known.size < status.size &&
    known.sample === (await fileSample(file, known.size))
  )
}

async function fileStatus(path: string): Promise<Stats | undefined> {
  const status = await stat(path).catch(() => undefined)
  return status?.isFile() ? status : undefined
}

/** `undefined` for a file that was archived or removed a moment ago. */
async function openFile(path: string): Promise<FileHandle | undefined> {
  return open(path).catch(ifMissing(undefined))
}

function fileSignature({ ino, size, mtimeMs, ctimeMs }: Stats): string {
  return `${ino}:${size}:${mtimeMs}:${ctimeMs}`
}

/** A sample of the first and last bytes, to tell an append from a rewrite. */
async function fileSample(file: FileHandle, size: number): Promise<string> {
  const hash = createHash('sha256').update(String(size))
  const buffer = Buffer.allocUnsafe(Math.min(size, SAMPLE_BYTES))
  for (const position of size > SAMPLE_BYTES ? [0, size - SAMPLE_BYTES] : [0]) {
    const { bytesRead } = await file.read(buffer, 0, buffer.length, position)
    hash.update(buffer.subarray(0, bytesRead))
  }
  return hash.digest('hex')
}
