import { randomUUID } from 'node:crypto'
import { constants, type Stats } from 'node:fs'
import { mkdir, open, readdir, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { writeFileAtomic } from '../../../core/files/atomic-file.ts'
import { entryStatus } from '../../../core/files/real-folder.ts'
import { refuseLinkedDirectory } from './record.ts'

/** For each file, and for all files of a receipt together. */
export const MEDIA_TASK_FILE_MAX_BYTES = 64 * 1024 * 1024

/** The receipt's fingerprint and the hash of the file's bytes. */
const TOKEN = /^[0-9a-f]{64}-[0-9a-f]{64}$/
const TEMPORARY_NAME = /^[0-9a-f]{64}-[0-9a-f]{64}\.[0-9a-f-]{36}\.tmp$/

/** Stores the answer of a paid step that is a file, and returns its token. Saves to one folder must not overlap. */
export async function saveOutputFile(
  folder: string,
  fingerprint: string,
  bytes: Uint8Array,
): Promise<string> {
  if (bytes.length === 0 || bytes.length > MEDIA_TASK_FILE_MAX_BYTES)
    throw new Error('Task output must be between 1 byte and 64 MB')
  const token = `${fingerprint}-${await hashBytes(bytes)}`
  if (!(await hasFolder(folder))) await mkdir(folder, { recursive: true, mode: 0o700 })

  const sizes = await storedSizes(folder)
  if (sizes.has(token)) {
    await readOutputFile(folder, fingerprint, token) // proves that the stored bytes still have this hash
    return token
  }
  if (sizes.values().reduce((sum, size) => sum + size, bytes.length) > MEDIA_TASK_FILE_MAX_BYTES)
    throw new Error('Task outputs exceed 64 MB')
  const path = join(folder, token)
  await writeFileAtomic(path, bytes, { temporary: `${path}.${randomUUID()}.tmp` })
  return token
}

export async function readOutputFile(folder: string, fingerprint: string, token: string): Promise<Buffer> {
  if (!TOKEN.test(token) || !token.startsWith(fingerprint)) throw new Error('Invalid task output reference')
  const path = join(folder, token)
  const status = (await hasFolder(folder)) ? await entryStatus(path) : undefined
  if (!isOutputFile(status) || status.size === 0) throw new Error('Invalid task output file')

  const bytes = await readUnchanged(path, status)
  if (!bytes || `${fingerprint}-${await hashBytes(bytes)}` !== token) throw new Error('Task output changed')
  return bytes
}

/** Throws for a folder that holds anything but our own files: a newer version's layout is left alone. */
export async function refuseForeignLayout(folder: string) {
  if (!(await hasFolder(folder))) return
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    const isOurName = TOKEN.test(entry.name) || TEMPORARY_NAME.test(entry.name)
    if (!isOurName || !(entry.isFile() || entry.isSymbolicLink()))
      throw new Error('Unsupported task output layout')
  }
}

async function hasFolder(folder: string) {
  await refuseLinkedDirectory(dirname(folder))
  const status = await entryStatus(folder)
  if (status && !status.isDirectory()) throw new Error('Invalid task files directory')
  return status !== undefined
}

/** The size of each file by its token. Removes the temporary files that a crash left. */
async function storedSizes(folder: string) {
  const sizes = new Map<string, number>()
  for (const name of await readdir(folder)) {
    const path = join(folder, name)
    const status = await entryStatus(path)
    if (TEMPORARY_NAME.test(name) && status?.isFile()) await rm(path)
    else if (TOKEN.test(name) && isOutputFile(status)) sizes.set(name, status.size)
    else throw new Error('Invalid task output file')
  }
  return sizes
}

function isOutputFile(status: Stats | undefined): status is Stats {
  return (
    status !== undefined && status.isFile() && status.nlink === 1 && status.size <= MEDIA_TASK_FILE_MAX_BYTES
  )
}

/** Returns `undefined` when the file was replaced, grew or shrank after `before` was taken. */
async function readUnchanged(path: string, before: Stats) {
  await using file = await open(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0))
  const opened = await file.stat()
  const isSame = opened.dev === before.dev && opened.ino === before.ino && opened.size === before.size
  if (!isSame || !isOutputFile(opened)) return undefined

  const bytes = Buffer.alloc(before.size + 1)
  let length = 0
  while (length < bytes.length) {
    const { bytesRead } = await file.read(bytes, length, bytes.length - length)
    if (bytesRead === 0) break
    length += bytesRead
  }
  return length === before.size ? bytes.subarray(0, length) : undefined
}

/** Web Crypto hashes off the event loop. */
async function hashBytes(bytes: Uint8Array) {
  return Buffer.from(await crypto.subtle.digest('SHA-256', bytes as Uint8Array<ArrayBuffer>)).toString('hex')
}
