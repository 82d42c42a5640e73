import { mkdir, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { entryStatus, isRealFolder } from '../../core/files/real-folder.ts'

const ARCHIVE_NAME = /^brivalto-[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}\.zip$/

/** Creates the folder for archives that are in use, and returns it. */
export async function gameArchiveFolder(dataDirectory: string): Promise<string> {
  const levels = cacheLevels(dataDirectory)
  for (const folder of levels) {
    if (!(await entryStatus(folder))) await mkdir(folder, { recursive: true, mode: 0o700 })
    await assertRealFolder(folder)
  }
  return levels[1]
}

/** Removes the archives that a crash left behind. Call it before the first request, with the profile locked. */
export async function clearStaleGameArchives(dataDirectory: string): Promise<void> {
  const levels = cacheLevels(dataDirectory)
  for (const folder of levels) {
    if (!(await entryStatus(folder))) return
    await assertRealFolder(folder)
  }
  const entries = await readdir(levels[1], { withFileTypes: true })
  const stale = entries.filter((entry) => entry.isFile() && ARCHIVE_NAME.test(entry.name))
  await Promise.all(stale.map(({ name }) => rm(join(levels[1], name), { force: true })))
}

function cacheLevels(dataDirectory: string) {
  return [join(dataDirectory, 'cache'), join(dataDirectory, 'cache', 'game-archives')] as const
}

async function assertRealFolder(folder: string) {
  if (!(await isRealFolder(folder))) throw new Error(`Invalid game archive cache directory: ${folder}`)
}
