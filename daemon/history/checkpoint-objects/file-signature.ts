import { lstatSync, type Stats } from 'node:fs'
import { isMissing } from '../../core/files/if-missing.ts'

/** A file's identity, size and times. If any of them differs, the content may have changed. */
export interface FileSignature {
  size: number
  mtimeMs: number
  ctimeMs: number
  ino: number
  dev: number
}

/**
 * `lstat`, or `undefined` when the path is missing. The synchronous call blocks the event loop for less time than
 * scheduling an asynchronous one.
 */
export function lstatIfPresent(path: string): Stats | undefined {
  try {
    return lstatSync(path, { throwIfNoEntry: false })
  } catch (error) {
    if (isMissing(error)) return undefined
    throw error
  }
}

export function signatureOf({ size, mtimeMs, ctimeMs, ino, dev }: FileSignature): FileSignature {
  return { size, mtimeMs, ctimeMs, ino, dev }
}

export function sameFile(a: FileSignature, b: FileSignature): boolean {
  return (
    a.ino === b.ino &&
    a.size === b.size &&
    a.mtimeMs === b.mtimeMs &&
    a.ctimeMs === b.ctimeMs &&
    a.dev === b.dev
  )
}

/** When a file or its name last changed. */
export function changedMs({ mtimeMs, ctimeMs }: Pick<FileSignature, 'mtimeMs' | 'ctimeMs'>): number {
  return Math.max(mtimeMs, ctimeMs)
}

/** Whether only its owner may read a file. Windows says so of none. */
export function isPrivate({ mode }: Pick<Stats, 'mode'>): boolean {
  return (mode & 0o044) === 0
}
