import { randomUUID } from 'node:crypto'
import { lstat, mkdir, readdir, readFile, rm, rmdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { replaceFile } from '../../core/files/atomic-file.ts'
import { isMissing } from '../../core/files/if-missing.ts'
import { changedMs, lstatIfPresent } from './file-signature.ts'
import { objectPath } from './object-file.ts'
import { TEMPORARY_OBJECT_PREFIX, TEMPORARY_PREFIX } from './write.ts'

const BRANCH = 'refs/heads/checkpoints'
const CONFIG = '[core]\n\trepositoryformatversion = 0\n\tfilemode = true\n\tbare = true\n'

/** One object file of a store. */
export interface LooseObject {
  oid: string
  /** Compressed, as it lies on disk. */
  size: number
  changedMs: number
}

/**
 * Makes a project's store: a bare git repository of loose objects. Only the store's own folder is made, so that a
 * project that was removed doesn't get its folder back.
 */
export async function initialize(store: string): Promise<void> {
  if (lstatIfPresent(join(store, 'HEAD'))) return
  await mkdir(store).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'EEXIST') throw error
  })
  await mkdir(join(store, 'objects'), { recursive: true })
  await mkdir(join(store, 'refs/heads'), { recursive: true })
  await writeAtomically(store, join(store, 'config'), CONFIG)
  // Last, so that its presence means that the store is complete.
  await writeAtomically(store, join(store, 'HEAD'), `ref: ${BRANCH}\n`)
}

/** The newest snapshot. */
export async function readHead(store: string): Promise<string | undefined> {
  try {
    const commit = (await readFile(join(store, BRANCH), 'utf8')).trim()
    return /^[0-9a-f]{40}$/.test(commit) ? commit : undefined
  } catch {
    return undefined // a snapshot without a parent is better than none
  }
}

export async function writeHead(store: string, commit: string): Promise<void> {
  await writeAtomically(store, join(store, BRANCH), `${commit}\n`)
}

/** Replaces a small file atomically through a temporary file in `folder`, which must be on the same file system. */
export async function writeAtomically(
  folder: string,
  target: string,
  content: string | Uint8Array | Iterable<string>,
): Promise<void> {
  const temporary = join(folder, `${TEMPORARY_PREFIX}${randomUUID()}`)
  try {
    await writeFile(temporary, content, { flag: 'wx' })
    await replaceFile(temporary, target)
  } catch (error) {
    await rm(temporary, { force: true })
    throw error
  }
}

/** Lists a store's objects, and removes temporary files of interrupted writes older than `before`. */
export async function listObjects(store: string, before: number): Promise<LooseObject[]> {
  const objects = join(store, 'objects')
  await removeCutOff(store, before)
  const found: LooseObject[] = []
  for (const prefix of await readdir(objects)) {
    if (!/^[0-9a-f]{2}$/.test(prefix)) continue
    const folder = join(objects, prefix)
    const names = await readdir(folder)
    const listed = await Promise.all(names.map((name) => examine(folder, prefix, name, before)))
    found.push(...listed.filter((object) => object !== undefined))
  }
  return found
}

/** A copy of a large file that a stopped process left would otherwise stay for good. */
async function removeCutOff(store: string, before: number): Promise<void> {
  for (const name of await readdir(store)) {
    if (!name.startsWith(TEMPORARY_PREFIX)) continue
    const stats = lstatIfPresent(join(store, name))
    if (stats && changedMs(stats) < before) await rm(join(store, name), { force: true })
  }
}

async function examine(
  folder: string,
  prefix: string,
  name: string,
  before: number,
): Promise<LooseObject | undefined> {
  const isTemporary = name.startsWith(TEMPORARY_OBJECT_PREFIX)
  if (!isTemporary && !/^[0-9a-f]{38}$/.test(name)) return undefined
  const path = join(folder, name)
  try {
    const stats = await lstat(path)
    const changed = changedMs(stats)
    if (!isTemporary) {
      return stats.isFile() ? { oid: prefix + name, size: stats.size, changedMs: changed } : undefined
    }
    if (changed < before) await rm(path, { force: true })
  } catch (error) {
    if (!isMissing(error)) throw error // a write under way has moved it into place
  }
  return undefined
}

export async function removeObject(store: string, oid: string): Promise<void> {
  const path = objectPath(store, oid)
  await rm(path, { force: true })
  await rmdir(join(path, '..')).catch(() => {}) // other objects are in it
}

/** Whether the object's file exists, intact or not. */
export function hasObjectFile(store: string, oid: string): boolean {
  return lstatIfPresent(objectPath(store, oid)) !== undefined
}
