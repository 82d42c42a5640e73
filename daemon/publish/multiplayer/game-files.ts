import { lstat } from 'node:fs/promises'
import { join, posix } from 'node:path'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { readFileBounded } from '../../core/files/bounded-read.ts'
import { realFolders } from '../../core/files/contained-path.ts'
import { ifMissing } from '../../core/files/if-missing.ts'

const MAX_FILE_BYTES = 16 * 1024 * 1024

/** A file of a game, or `undefined` when it is missing. A link on the way is refused. */
export async function readGameFile(root: string, path: string): Promise<string | undefined> {
  if (!(await plainFile(root, path))) return undefined
  return (await readFileBounded(join(root, path), MAX_FILE_BYTES, { followLinks: false })).toString()
}

/** Writes a file whole or not at all, never through a link. One that holds the text already is left as it is. */
export async function writeGameFile(root: string, path: string, text: string): Promise<void> {
  const old = await plainFile(root, path)
  // Every write reloads the preview.
  if (old?.size === Buffer.byteLength(text) && (await readGameFile(root, path)) === text) return
  await writeFileAtomic(join(root, path), text, { mode: old ? old.mode & 0o777 : 0o666 })
}

export function writeGameJson(root: string, path: string, value: object): Promise<void> {
  return writeGameFile(root, path, `${JSON.stringify(value, null, 2)}\n`)
}

/** A game may come from anyone, and a link in it could lead to any file of the person's. */
async function plainFile(root: string, path: string) {
  const folder = posix.dirname(path)
  if (!(await realFolders(root, folder)))
    throw new Error(`${folder} must be a folder of the game, not a link or a file.`)
  const status = await lstat(join(root, path)).catch(ifMissing(undefined))
  if (status && !status.isFile())
    throw new Error(`${path} must be a file of the game, not a link or a folder.`)
  return status
}
