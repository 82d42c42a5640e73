import { readFile, rm, writeFile } from 'node:fs/promises'
import { ifMissing } from './if-missing.ts'

/**
 * Writes a person's file in place, which keeps its permissions and links. A full disk would cut it off half-way: then
 * it gets its old content back, for which the failed write has made room.
 */
export async function overwriteFile(path: string, content: string) {
  const before = await readFile(path).catch(ifMissing(undefined))
  try {
    await writeFile(path, content)
  } catch (error) {
    if (before) await writeFile(path, before)
    else await rm(path, { force: true })
    throw error
  }
}
