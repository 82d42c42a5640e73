import { createHash, randomUUID } from 'node:crypto'
import { createReadStream, createWriteStream, mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { copyFile, lstat, open, readFile, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { promisify } from 'node:util'
import { createDeflate, deflate as deflateWithCallback, deflateSync, type ZlibOptions } from 'node:zlib'
import { replaceFile } from '../../core/files/atomic-file.ts'
import { lstatIfPresent } from './file-signature.ts'
import {
  FileChangedError,
  fromSource,
  objectHeader,
  objectId,
  objectPath,
  type ObjectType,
  SourceError,
} from './object-file.ts'
import { commitMessage, TREE_MODE, type TreeEntry } from './read.ts'
import { ObjectVerifier } from './verifier.ts'

/** Files up to this size are read whole; larger ones are streamed, and read twice. */
export const BUFFERED_BYTES = 4 * 1024 * 1024
/** Speed matters more than size. */
const COMPRESSED = 1
/** Git also reads zlib's uncompressed blocks. */
const STORED = 0
/** Smaller content is compressed without a trial. */
const TRIED_BYTES = 64 * 1024
const SAMPLE_BYTES = 8 * 1024
const SAMPLED_AT = [0.25, 0.5, 0.75]
const CHUNK_BYTES = 1024 * 1024
/** Below this, compressing takes less time than handing the work to another thread. */
const SMALL_CONTENT_BYTES = 8 * 1024
const MIN_CHUNK_BYTES = 1024
/** Git's own name for an object file that is being written. */
export const TEMPORARY_OBJECT_PREFIX = 'tmp_obj_'
export const TEMPORARY_PREFIX = 'tmp_'
const AUTHOR = 'Brivalto <checkpoints@brivalto.invalid>'

const deflate = promisify<Uint8Array, ZlibOptions, Buffer>(deflateWithCallback)

/** The id that these bytes have as a blob. */
export function blobId(content: Uint8Array): string {
  return objectId(objectHeader('blob', content.length), content)
}

/** The id of a file's content as a blob, which is not stored. */
export async function fileBlobId(file: string, size: number): Promise<string> {
  if (size <= BUFFERED_BYTES) return blobId(await fromSource(readFile(file)))
  const hash = createHash('sha1').update(objectHeader('blob', size))
  for await (const chunk of fileContent(file, size)) hash.update(chunk)
  return hash.digest('hex')
}

/** Exactly `size` bytes of a file, so that what is stored matches its header even when the file grows. */
async function* fileContent(file: string, size: number): AsyncGenerator<Buffer> {
  let length = 0
  try {
    for await (const chunk of createReadStream(file, { end: size - 1, highWaterMark: CHUNK_BYTES })) {
      length += (chunk as Buffer).length
      yield chunk as Buffer
    }
  } catch (error) {
    throw new SourceError(error)
  }
  if (length < size) throw new FileChangedError(file)
}

/** Stores content that the store doesn't hold yet. */
export async function writeObject(
  store: string,
  type: ObjectType,
  content: Uint8Array,
  verifier = new ObjectVerifier(),
): Promise<string> {
  const header = objectHeader(type, content.length)
  const oid = objectId(header, content)
  if (await verifier.has(store, oid, type)) return oid
  const compressed = await compress(Buffer.concat([header, content]))
  await storeObject(
    objectPath(store, oid),
    (temporary) => writeFile(temporary, compressed, { flag: 'wx' }),
    () => verifier.has(store, oid, type),
  )
  return oid
}

/**
 * The synchronous form, for worker threads that store many objects: async calls there cost several times the work
 * itself.
 */
export async function writeObjectAtOnce(
  store: string,
  type: ObjectType,
  content: Uint8Array,
  verifier: ObjectVerifier,
): Promise<string> {
  const header = objectHeader(type, content.length)
  const oid = objectId(header, content)
  const path = objectPath(store, oid)
  if (lstatIfPresent(path) && (await verifier.has(store, oid, type))) return oid
  const temporary = join(dirname(path), `${TEMPORARY_OBJECT_PREFIX}${randomUUID()}`)
  const object = Buffer.concat([header, content])
  const compressed = deflateSync(object, compressionOf(object))
  try {
    makeObjectFolder(dirname(path))
    writeFileSync(temporary, compressed, { flag: 'wx' })
    try {
      renameSync(temporary, path)
    } catch {
      await replaceFile(temporary, path) // waits until a virus scanner on Windows lets go of it
    }
  } catch (error) {
    rmSync(temporary, { force: true })
    throw error
  }
  return oid
}

/** Not recursive: the store of a removed project must not be recreated. */
function makeObjectFolder(folder: string) {
  if (lstatIfPresent(folder)) return
  try {
    mkdirSync(folder)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error // another write made it just now
  }
}

async function compress(object: Buffer): Promise<Buffer> {
  const options = compressionOf(object)
  return object.length <= SMALL_CONTENT_BYTES ? deflateSync(object, options) : await deflate(object, options)
}

/** One output chunk: with the default size, a large object would make dozens of trips through the thread pool. */
function compressionOf(object: Uint8Array): ZlibOptions {
  const chunkSize = object.length + MIN_CHUNK_BYTES
  if (object.length < TRIED_BYTES) return { level: COMPRESSED, chunkSize }
  const samples = samplesOf(object.length).map((start) => object.subarray(start, start + SAMPLE_BYTES))
  return { level: levelFor(samples), chunkSize }
}

/** Pictures, films and songs are compressed already, and trying again would take most of a snapshot's time. */
function levelFor(samples: Uint8Array[]): number {
  const shrinks = (sample: Uint8Array) =>
    deflateSync(sample, { level: COMPRESSED }).length < sample.length * 0.95
  return samples.some(shrinks) ? COMPRESSED : STORED
}

function samplesOf(size: number): number[] {
  return SAMPLED_AT.map((part) => Math.floor(size * part))
}

/** Stores a workspace file; `size` is what `lstat` said. */
export async function writeFileBlob(
  store: string,
  file: string,
  size: number,
  verifier = new ObjectVerifier(),
): Promise<string> {
  if (size <= BUFFERED_BYTES) {
    return await writeObject(store, 'blob', await fromSource(readFile(file)), verifier)
  }
  const oid = await fileBlobId(file, size)
  if (await verifier.has(store, oid, 'blob')) return oid
  await storeObject(
    objectPath(store, oid),
    (temporary) => streamObject(file, size, oid, temporary),
    () => verifier.has(store, oid, 'blob'),
  )
  return oid
}

async function streamObject(file: string, size: number, oid: string, temporary: string): Promise<void> {
  const hash = createHash('sha1')
  async function* object() {
    const header = objectHeader('blob', size)
    hash.update(header)
    yield header
    for await (const chunk of fileContent(file, size)) {
      hash.update(chunk)
      yield chunk
    }
  }
  const compression = createDeflate({
    level: levelFor(await readSamples(file, size)),
    chunkSize: CHUNK_BYTES,
  })
  await pipeline(object, compression, createWriteStream(temporary, { flags: 'wx' }))
  if (hash.digest('hex') !== oid) throw new FileChangedError(file)
}

async function readSamples(file: string, size: number): Promise<Uint8Array[]> {
  await using handle = await fromSource(open(file))
  const read = async (start: number) => {
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(SAMPLE_BYTES), 0, SAMPLE_BYTES, start)
    return buffer.subarray(0, bytesRead)
  }
  return await fromSource(Promise.all(samplesOf(size).map(read)))
}

/** Stores a file that keeps changing while it is read, from a copy. */
export async function writeFileCopyBlob(
  store: string,
  file: string,
  verifier = new ObjectVerifier(),
): Promise<string> {
  const copy = join(store, `${TEMPORARY_PREFIX}${randomUUID()}`)
  try {
    await fromSource(copyFile(file, copy))
    return await writeFileBlob(store, copy, (await lstat(copy)).size, verifier)
  } finally {
    await rm(copy, { force: true })
  }
}

/** Stores the entries of one folder, whatever their order. */
export async function writeTree(
  store: string,
  entries: TreeEntry[],
  verifier?: ObjectVerifier,
): Promise<string> {
  return await writeObject(store, 'tree', treeContent(entries), verifier)
}

export function treeContent(entries: TreeEntry[]): Buffer {
  const sorted = entries
    .map(({ mode, name, oid }) => ({ mode, oid, name: Buffer.from(mode === TREE_MODE ? `${name}/` : name) }))
    .sort((a, b) => Buffer.compare(a.name, b.name))
  const parts = sorted.flatMap(({ mode, name, oid }) => [
    Buffer.from(`${mode} `),
    mode === TREE_MODE ? name.subarray(0, -1) : name,
    Buffer.of(0),
    Buffer.from(oid, 'hex'),
  ])
  return Buffer.concat(parts)
}

export async function writeCommit(
  store: string,
  tree: string,
  parent: string | undefined,
  unreadable: string[],
  verifier?: ObjectVerifier,
): Promise<string> {
  const signature = `${AUTHOR} ${Math.floor(Date.now() / 1000)} +0000`
  const lines = [
    `tree ${tree}`,
    ...(parent === undefined ? [] : [`parent ${parent}`]),
    `author ${signature}`,
    `committer ${signature}`,
    '',
    commitMessage(unreadable),
  ]
  return await writeObject(store, 'commit', Buffer.from(lines.join('\n')), verifier)
}

/** Flushes an object to disk; writes don't do that by themselves. */
export async function syncObject(store: string, oid: string): Promise<void> {
  // Windows can only sync a file that is open for writing.
  await using file = await open(objectPath(store, oid), process.platform === 'win32' ? 'r+' : 'r')
  await file.sync()
}

/** The newest write of each object in this process. */
const writing = new Map<string, Promise<void>>()

/** Renames an object into place. Writes of the same object are serialized, so it is written once. */
async function storeObject(
  path: string,
  write: (temporary: string) => Promise<void>,
  isStored: () => Promise<boolean>,
): Promise<void> {
  const folder = dirname(path)
  const earlier = writing.get(path)
  const { promise, resolve } = Promise.withResolvers<void>()
  writing.set(path, promise)
  const temporary = join(folder, `${TEMPORARY_OBJECT_PREFIX}${randomUUID()}`)
  try {
    if (earlier) {
      await earlier
      if (await isStored()) return
    }
    makeObjectFolder(folder)
    await write(temporary)
    await replaceFile(temporary, path)
  } catch (error) {
    await rm(temporary, { force: true })
    // Another process may have stored the same object meanwhile.
    if (error instanceof FileChangedError || !(await isStored())) throw error
  } finally {
    resolve()
    if (writing.get(path) === promise) writing.delete(path)
  }
}
