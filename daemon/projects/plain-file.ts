import { randomUUID } from 'node:crypto'
import { fstatSync } from 'node:fs'
import { open, readFile, rm, writeFile } from 'node:fs/promises'
import { replaceFile } from '../core/files/atomic-file.ts'
import { ifMissing } from '../core/files/if-missing.ts'
import { READ_NO_LINK } from '../core/files/read-no-link.ts'

// Reads and writes our small files in folders that the person owns, where anything may edit, link or remove them at any
// time.

/**
 * The text of a regular file without hard links, so that reading or replacing it can't affect another file. `undefined`
 * when it is missing.
 */
export async function readPlainFile(path: string): Promise<string | undefined> {
  const file = await open(path, READ_NO_LINK).catch(ifMissing(undefined))
  if (!file) return undefined
  try {
    const status = fstatSync(file.fd) // answered from memory, where a promise would take ten times as long
    if (!status.isFile() || status.nlink !== 1) throw new Error(`${path} is not a plain file`)
    return await file.readFile('utf8')
  } finally {
    await file.close()
  }
}

/**
 * Replaces a file only if its text is still `expected` (`undefined`: if it doesn't exist). Returns false when it has
 * changed.
 */
export async function replaceUnchanged(
  path: string,
  text: string,
  expected: string | undefined,
): Promise<boolean> {
  const temporary = `${path}.${process.pid}.${randomUUID()}.tmp`
  try {
    await writeFile(temporary, text, { flag: 'wx', flush: true })
    const current = await readFile(path, 'utf8').catch(ifMissing(undefined))
    if (current !== expected) return false
    await replaceFile(temporary, path)
    return true
  } finally {
    await rm(temporary, { force: true })
  }
}
