/*
 * Keeps one plugin's waiting operations on disk as a JSON list, with the bytes of each write in a
 * blob file beside it. A save writes the blob first, then the list that names it, and removes
 * dropped blobs last, so a stop between steps leaves at most an extra blob. Reading goes the other
 * way and checks each operation against its blob before returning it.
 */
import { randomUUID } from 'node:crypto'
import { readdir, readFile, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { asRecord } from '#shared/core/record.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { writeFileAtomic } from '../../../../core/files/atomic-file.ts'
import { ifMissing } from '../../../../core/files/if-missing.ts'
import { writablePath } from '../plugin-files/paths.ts'

const PENDING_FOLDER = 'plugin-pending'
const LIST_FILE = 'pending.json'

/**
 * Array order is landing order, so the newest operation comes last.
 */
export type PendingOperation =
  | { op: 'write'; path: string; blob: string; size: number; at: string }
  | { op: 'delete'; path: string; at: string }

export function pendingFolder(project: ProjectRecord, plugin: string): string {
  return join(project.storagePath, PENDING_FOLDER, plugin)
}

/** The ids of the plugins that have a folder in the project. */
export async function storedPlugins(project: ProjectRecord): Promise<string[]> {
  // A folder that can't be listed counts as empty. The empty name lists the pending folder itself,
  // and `a` holding `b` gives the id `a/b`.
  const names = (folder: string) => readdir(pendingFolder(project, folder)).catch(() => [])
  const ids: string[] = []
  for (const publisher of await names(''))
    ids.push(...(await names(publisher)).map((name) => `${publisher}/${name}`))
  return ids
}

/** Throws for a list that can't be trusted whole. */
export async function readList(folder: string): Promise<PendingOperation[]> {
  const text = await readFile(join(folder, LIST_FILE), 'utf8').catch(ifMissing(undefined))
  if (text === undefined) return []
  const { version, operations } = asRecord(JSON.parse(text))
  if (version !== 1 || !Array.isArray(operations))
    throw new Error(`${LIST_FILE} isn't one this version of Brivalto can read`)
  // One bad operation rejects the whole list, and the results keep the stored order.
  return await Promise.all(operations.map((operation) => checkedOperation(folder, operation)))
}

async function checkedOperation(folder: string, stored: unknown): Promise<PendingOperation> {
  const { op, path, blob, at } = asRecord(stored)
  if ((op !== 'write' && op !== 'delete') || typeof path !== 'string' || typeof at !== 'string')
    throw new Error(`${LIST_FILE} holds an operation this version of Brivalto can't run`)
  if (op === 'delete') return { op, path: writablePath(path), at }

  // The pattern admits no slash, so the joined path stays directly inside `folder`.
  const isBlobName = typeof blob === 'string' && /^[\da-f-]+\.bin$/.test(blob)
  const status = isBlobName ? await stat(join(folder, blob)) : undefined
  if (!isBlobName || !status?.isFile()) throw new Error(`${LIST_FILE} names a file it can't hold`)
  // The size comes from the blob on disk, whatever the list says.
  return { op, path: writablePath(path), blob, size: status.size, at }
}

/** Returns the blob's name. Write it before the list that names it. */
export async function writeBlob(folder: string, bytes: Uint8Array): Promise<string> {
  const blob = `${randomUUID()}.bin`
  await writeFileAtomic(join(folder, blob), bytes)
  return blob
}

export async function writeList(folder: string, operations: PendingOperation[]): Promise<void> {
  const file = join(folder, LIST_FILE)
  if (operations.length === 0) await rm(file, { force: true })
  else await writeFileAtomic(file, `${JSON.stringify({ version: 1, operations }, null, 2)}\n`)
}

/** Runs after `writeList`, so the stored list never names a missing blob. What can't be removed goes with a later list. */
export async function removeUnnamed(
  folder: string,
  previous: PendingOperation[],
  operations: PendingOperation[],
) {
  // Compares by object identity: a kept operation must be the same object as before, as a copy
  // would lose its blob.
  const kept = new Set(operations)
  const unnamed = previous.flatMap((each) =>
    each.op === 'write' && !kept.has(each) ? [join(folder, each.blob)] : [],
  )
  // An empty list takes the whole folder, along with blobs that earlier removals left behind.
  const paths = operations.length === 0 ? [folder] : unnamed
  await Promise.allSettled(paths.map((path) => rm(path, { recursive: true, force: true })))
}
