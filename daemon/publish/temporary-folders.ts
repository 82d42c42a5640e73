import { mkdtemp, readdir } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { removeFolder } from '../core/files/remove-folder.ts'

const PREFIXES = ['brivalto-publish-build-', 'brivalto-publish-media-', 'brivalto-local-publish-'] as const
const FOLDER_NAME = new RegExp(`^(?:${PREFIXES.join('|')})(\\d+)-[a-zA-Z0-9]{6}$`)

/** A new folder in the system's temporary folder. Its name has this process's id, for `clearAbandonedFolders`. */
export function makeTemporaryFolder(prefix: (typeof PREFIXES)[number]): Promise<string> {
  return mkdtemp(join(tmpdir(), `${prefix}${process.pid}-`))
}

/** Removes the temporary folders of services that were killed. Those of a running service stay. */
export async function clearAbandonedFolders(parent = tmpdir()): Promise<void> {
  for (const entry of await readdir(parent, { withFileTypes: true })) {
    const pid = FOLDER_NAME.exec(entry.name)?.[1]
    if (pid && entry.isDirectory() && isGone(Number(pid))) await removeFolder(join(parent, entry.name))
  }
}

function isGone(pid: number) {
  try {
    process.kill(pid, 0)
    return false
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ESRCH'
  }
}
