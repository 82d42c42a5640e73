import { createHash } from 'node:crypto'
import { constants, createReadStream, createWriteStream, readFileSync } from 'node:fs'
import { open, readFile, writeFile } from 'node:fs/promises'
import { Writable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { promisify } from 'node:util'
import {
  constants as zlibConstants,
  createInflate,
  inflate as inflateWithCallback,
  inflateSync,
} from 'node:zlib'
import { parseJson } from '#shared/core/parse-json.ts'
import { isMissing } from '../../core/files/if-missing.ts'
import { isPrivate, lstatIfPresent } from './file-signature.ts'
import {
  CheckpointFileTooLargeError,
  DamagedObjectError,
  objectId,
  objectPath,
  type ObjectType,
} from './object-file.ts'

export type TreeEntryMode = '40000' | '100644' | '100755' | '120000'
export const TREE_MODE = '40000'

export interface TreeEntry {
  mode: TreeEntryMode
  name: string
  oid: string
}

export interface StoredCommit {
  tree: string
  /** Workspace paths that the snapshot could not read, sorted. */
  unreadable: string[]
}

/** Deflate shrinks content about a thousand times at most, so an object file of this size is safe to inflate whole. */
const BUFFERED_OBJECT_BYTES = 64 * 1024
/** Below this, inflating takes less time than handing the work to another thread. */
const SMALL_OBJECT_BYTES = 8 * 1024
const MAX_BLOB_HEADER_BYTES = 64
const TYPE_PROBE_BYTES = 256

const inflate = promisify<Uint8Array, Buffer>(inflateWithCallback)

/** The verified content of an object. */
export async function readObject(store: string, oid: string, type: ObjectType): Promise<Buffer> {
  const compressed = await readFile(objectPath(store, oid)).catch((error: unknown) => {
    if (isMissing(error)) throw new DamagedObjectError(oid, { cause: error })
    throw error
  })
  return contentOf(await inflateObject(compressed, oid), oid, type)
}

function contentOf(object: Buffer, oid: string, type: ObjectType): Buffer {
  if (objectId(object) !== oid) throw new DamagedObjectError(oid)

  const headerEnd = object.indexOf(0)
  const content = object.subarray(headerEnd + 1)
  if (headerEnd === -1 || object.toString('latin1', 0, headerEnd) !== `${type} ${content.length}`) {
    throw new Error(`Checkpoint object ${oid} is not a ${type}`)
  }
  return content
}

async function inflateObject(compressed: Buffer, oid: string): Promise<Buffer> {
  try {
    return compressed.length <= SMALL_OBJECT_BYTES ? inflateSync(compressed) : await inflate(compressed)
  } catch (error) {
    throw new DamagedObjectError(oid, { cause: error })
  }
}

/** Verifies a blob by streaming it, without keeping its content. */
export async function verifyBlob(store: string, oid: string): Promise<void> {
  try {
    await streamBlob(store, oid)
  } catch (error) {
    if (isMissing(error)) throw new DamagedObjectError(oid, { cause: error })
    throw error
  }
}

/** A blob of at most `limit` bytes; of a longer one no more than that is ever inflated. */
export async function readBlobLimited(store: string, oid: string, limit: number): Promise<Buffer> {
  const chunks: Buffer[] = []
  let length = 0
  const collector = new Writable({
    write(chunk: Buffer, _encoding, done) {
      const kept = chunk.subarray(0, limit - length)
      chunks.push(kept)
      length += kept.length
      done(kept.length < chunk.length ? new CheckpointFileTooLargeError(Buffer.concat(chunks)) : null)
    },
  })
  await streamBlob(store, oid, collector)
  return Buffer.concat(chunks)
}

/**
 * The synchronous form, for worker threads that read many blobs: async calls there cost several times the work itself.
 * Only a large object is streamed.
 */
export async function readBlobAtOnce(store: string, oid: string, limit: number): Promise<Buffer> {
  const path = objectPath(store, oid)
  const stats = lstatIfPresent(path)
  if (!stats) throw new DamagedObjectError(oid)
  if (stats.size > SMALL_OBJECT_BYTES) return await readBlobLimited(store, oid, limit)
  const content = contentOf(await inflateObject(readFileSync(path), oid), oid, 'blob')
  if (content.length > limit) throw new CheckpointFileTooLargeError(content.subarray(0, limit))
  return content
}

/**
 * Writes a blob into a new file and syncs it. Without permissions, the file is private if the stored one is. `check` runs just before the file is created.
 * After a failure the caller removes the file.
 */
export async function writeBlobTo(
  store: string,
  oid: string,
  target: string,
  permissions: number | undefined,
  check: () => Promise<void> = async () => {},
): Promise<void> {
  const stored = lstatIfPresent(objectPath(store, oid))
  const mode = permissions ?? (stored && isPrivate(stored) ? stored.mode & 0o600 : 0o666)
  if ((stored?.size ?? 0) <= BUFFERED_OBJECT_BYTES) {
    const content = await readObject(store, oid, 'blob')
    await check()
    await writeFile(target, content, { flag: 'wx', mode, flush: true })
    return
  }
  await check()
  await streamBlob(store, oid, createWriteStream(target, { flags: 'wx', mode, flush: true }))
}

/** Streams a blob's content into `destination`, or only checks it. */
async function streamBlob(store: string, oid: string, destination?: Writable): Promise<void> {
  let damage: DamagedObjectError | undefined
  const damaged = (cause?: unknown) => (damage ??= new DamagedObjectError(oid, { cause }))

  async function* content(inflated: AsyncIterable<Buffer>) {
    const hash = createHash('sha1')
    let header = Buffer.alloc(0)
    let size: number | undefined
    let length = 0
    for await (let chunk of inflated) {
      hash.update(chunk)
      if (size === undefined) {
        header = Buffer.concat([header, chunk])
        const end = header.indexOf(0)
        if (end > MAX_BLOB_HEADER_BYTES || (end === -1 && header.length > MAX_BLOB_HEADER_BYTES))
          throw damaged()
        if (end === -1) continue
        size = blobSize(header.toString('latin1', 0, end))
        if (size === undefined) throw damaged()
        chunk = header.subarray(end + 1)
      }
      length += chunk.length
      if (length > size) throw damaged()
      if (destination && chunk.length > 0) yield chunk
    }
    if (length !== size || hash.digest('hex') !== oid) throw damaged()
  }

  const source = createReadStream(objectPath(store, oid))
  const inflater = createInflate()
  inflater.on('error', (error: NodeJS.ErrnoException) => {
    if (error.code?.startsWith('Z_')) damaged(error)
  })
  const sink = destination ?? new Writable({ write: (_chunk, _encoding, done) => done() })
  try {
    await pipeline(source, inflater, content, sink)
  } catch (error) {
    throw damage ?? error // the destination may report only that it was aborted
  }
}

function blobSize(header: string): number | undefined {
  const digits = /^blob (0|[1-9]\d*)$/.exec(header)?.[1]
  const size = Number(digits)
  return Number.isSafeInteger(size) ? size : undefined
}

export async function readTree(store: string, oid: string): Promise<TreeEntry[]> {
  const content = await readObject(store, oid, 'tree')
  const entries: TreeEntry[] = []
  let position = 0
  while (position < content.length) {
    const modeEnd = content.indexOf(0x20, position)
    const nameEnd = content.indexOf(0, modeEnd + 1)
    if (modeEnd === -1 || nameEnd === -1 || nameEnd + 21 > content.length) throw new DamagedObjectError(oid)
    const mode = content.toString('latin1', position, modeEnd)
    const name = content.toString('utf8', modeEnd + 1, nameEnd)
    if (!isTreeEntryMode(mode) || !isEntryName(name)) throw new DamagedObjectError(oid)
    position = nameEnd + 21
    entries.push({ mode, name, oid: content.toString('hex', nameEnd + 1, position) })
  }
  return entries
}

export function isTreeEntryMode(mode: unknown): mode is TreeEntryMode {
  return mode === TREE_MODE || mode === '100644' || mode === '100755' || mode === '120000'
}

/** Whether a tree entry's name stays inside its own folder. */
function isEntryName(name: string): boolean {
  return !['', '.', '..'].includes(name) && !(process.platform === 'win32' ? /[/\\:]/ : /\//).test(name)
}

export async function readCommit(store: string, oid: string): Promise<StoredCommit> {
  const text = (await readObject(store, oid, 'commit')).toString('utf8')
  const message = text.slice(text.indexOf('\n\n') + 2)
  const unreadable = parseCommitMessage(message)
  // Only the canonical form is accepted: any other could name an invalid path or hide the list.
  if (!unreadable || commitMessage(unreadable) !== message) {
    throw new Error(`Checkpoint ${oid} does not say what could not be read`)
  }
  return { tree: text.slice(5, 45), unreadable }
}

const COMMIT_SUBJECT = 'checkpoint\n'

/** The commit message, which lists the paths that the snapshot could not read, sorted. */
export function commitMessage(unreadable: string[]): string {
  return unreadable.length === 0
    ? COMMIT_SUBJECT
    : `${COMMIT_SUBJECT}\nunreadable: ${JSON.stringify(unreadable)}\n`
}

function parseCommitMessage(message: string): string[] | undefined {
  if (message === COMMIT_SUBJECT) return []
  const [, json] = /^checkpoint\n\nunreadable: ([^\n]*)\n$/.exec(message) ?? []
  if (json === undefined) return undefined
  const paths = parseJson(json)
  return Array.isArray(paths) && paths.every(isListedPath) ? paths : undefined
}

function isListedPath(path: unknown, index: number, paths: unknown[]): path is string {
  if (typeof path !== 'string' || path.split('/').some((name) => ['', '.', '..'].includes(name))) return false
  const previous = paths[index - 1]
  return typeof previous !== 'string' || previous < path
}

/** The root tree alone; what the snapshot could not read doesn't matter to the caller. */
export async function readCommitTree(store: string, oid: string): Promise<string> {
  const text = (await readObject(store, oid, 'commit')).toString('latin1')
  const tree = /^tree ([0-9a-f]{40})\n/.exec(text)?.[1]
  if (!tree) throw new DamagedObjectError(oid)
  return tree
}

/** Reads the header alone, however large the object. */
export async function readObjectType(store: string, oid: string): Promise<ObjectType> {
  let start: Buffer
  try {
    await using file = await open(objectPath(store, oid), constants.O_RDONLY)
    const { buffer, bytesRead } = await file.read(Buffer.alloc(TYPE_PROBE_BYTES), 0, TYPE_PROBE_BYTES, 0)
    start = buffer.subarray(0, bytesRead)
  } catch (error) {
    if (isMissing(error)) throw new DamagedObjectError(oid, { cause: error })
    throw error
  }
  let header: string
  try {
    header = inflateSync(start, { finishFlush: zlibConstants.Z_SYNC_FLUSH }).toString('latin1')
  } catch (error) {
    throw new DamagedObjectError(oid, { cause: error })
  }
  const type = header.slice(0, header.indexOf(' '))
  if (type !== 'blob' && type !== 'tree' && type !== 'commit') throw new DamagedObjectError(oid)
  return type
}
