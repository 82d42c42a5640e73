import type { Stats } from 'node:fs'
import { lstat, mkdir } from 'node:fs/promises'
import { ifMissing } from './if-missing.ts'

/** `lstat`, or `undefined` when the path is missing. */
export async function entryStatus(path: string): Promise<Stats | undefined> {
  return lstat(path).catch(ifMissing(undefined))
}

/** Whether a path is a folder itself, not a link to one. */
export async function isRealFolder(path: string): Promise<boolean> {
  return (await entryStatus(path))?.isDirectory() ?? false
}

/** Makes one folder when it is missing. False when a file or a link has its place. */
export async function makeRealFolder(path: string): Promise<boolean> {
  await mkdir(path).catch((error) => {
    if (error.code !== 'EEXIST') throw error
  })
  return isRealFolder(path)
}
