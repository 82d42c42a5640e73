import { lstat, realpath } from 'node:fs/promises'
import { isAbsolute, join, relative, resolve, sep } from 'node:path'
import { isMissing } from './if-missing.ts'

/** Whether a path is the folder or lies below it. Compares strings only; links are not resolved. */
export function isInside(path: string, folder: string): boolean {
  const inner = relative(folder, path)
  return inner === '' || (inner !== '..' && !inner.startsWith(`..${sep}`) && !isAbsolute(inner))
}

/**
 * The real path of an existing file or folder inside `folder`, or `undefined` when it is missing or any link on the way
 * leads out.
 */
export async function containedPath(folder: string, relativePath: string): Promise<string | undefined> {
  const path = resolve(folder, relativePath)
  if (!isInside(path, folder)) return undefined
  try {
    const [root, real] = await Promise.all([realpath(folder), realpath(path)])
    return isInside(real, root) ? real : undefined
  } catch (error) {
    if (isMissing(error)) return undefined
    throw error
  }
}

/** Whether every folder that exists on the way from `folder` to `relativePath` is a real folder, not a link. */
export async function realFolders(folder: string, relativePath: string): Promise<boolean> {
  let path = folder
  for (const name of relativePath.split(/[\\/]/).filter(Boolean)) {
    path = join(path, name)
    try {
      if (!(await lstat(path)).isDirectory()) return false
    } catch (error) {
      if (isMissing(error)) return true
      throw error
    }
  }
  return true
}
