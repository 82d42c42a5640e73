import { constants } from 'node:fs'
import { lstat, mkdir, open, realpath } from 'node:fs/promises'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'

const LOCK_FILE = '.brivalto-owner-v1.sqlite'
const BUSY_WAIT = 1000
const SQLITE_BUSY = 5

/**
 * Locks these folders against other services until the returned function is called or the process ends, even by a
 * crash. It is an OS lock held through an empty SQLite database. Never delete that file or open it elsewhere in this
 * process: either drops the lock.
 */
export async function acquireProfileOwnership(folders: string[]): Promise<() => void> {
  const databases = new Map<string, DatabaseSync>()
  const release = () => {
    for (const database of databases.values()) if (database.isOpen) database.close()
  }
  try {
    for (const folder of folders) {
      await mkdir(folder, { recursive: true, mode: 0o700 })
      const canonical = await realpath(folder)
      if (!databases.has(canonical)) databases.set(canonical, await lockFolder(canonical))
    }
  } catch (error) {
    release()
    throw error
  }
  return release
}

async function lockFolder(folder: string): Promise<DatabaseSync> {
  const path = join(folder, LOCK_FILE)
  try {
    await (await open(path, constants.O_CREAT | constants.O_EXCL | constants.O_RDWR, 0o600)).close()
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
  }
  const status = await lstat(path)
  if (!status.isFile() || status.nlink !== 1 || status.size !== 0) {
    throw new Error(`Invalid profile ownership file; leave it intact and check the data directory: ${path}`)
  }

  const database = new DatabaseSync(path, { timeout: BUSY_WAIT })
  try {
    // No journal file: the transaction never writes anything.
    database.exec('PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE')
    return database
  } catch (error) {
    database.close()
    if ((error as { errcode?: number }).errcode !== SQLITE_BUSY) throw error
    throw new Error(
      `Brivalto data directory is already in use. Close the other instance before starting: ${folder}`,
    )
  }
}
