import { createHash, type Hash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { lstat, readdir, readlink } from 'node:fs/promises'
import { join, relative, sep } from 'node:path'

const EXECUTE_BITS = 0o111

/** Changes with any file's path, bytes or execute bit, and with any link. Empty folders don't count. */
export async function folderHash(folder: string): Promise<string> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true })
  const paths = entries
    .filter((entry) => entry.isFile() || entry.isSymbolicLink())
    .map((entry) => relative(folder, join(entry.parentPath, entry.name)).split(sep).join('/'))
  const hash = createHash('sha256')
  // By code units: the order of a language would differ between computers.
  for (const path of paths.toSorted()) hash.update(`${path}\0${await entryLine(join(folder, path))}\n`)
  return hash.digest('hex')
}

async function entryLine(path: string) {
  const status = await lstat(path)
  if (status.isSymbolicLink()) return `link\0${await readlink(path)}`
  return `${status.mode & EXECUTE_BITS ? 'x' : '-'}\0${(await fileHash(path)).digest('hex')}`
}

async function fileHash(path: string): Promise<Hash> {
  const hash = createHash('sha256')
  for await (const chunk of createReadStream(path)) hash.update(chunk as Buffer)
  return hash
}
