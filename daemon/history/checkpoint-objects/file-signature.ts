import { lstatSync, type Stats } from 'node:fs'
import { isMissing } from '../../core/files/if-missing.ts'

/** What a file looked like; another file, mount, size or time means that it may hold something else. */
export interface FileSignature {
  size: number
  mtimeMs: number
  ctimeMs: number
  ino: number
  dev: number
}

/**
 * What lies at a path itself, links not followed; nothing when there is nothing. Asking at once holds the event loop up
 * for less time than asking for an answer later.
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
