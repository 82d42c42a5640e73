import { join } from 'node:path'
import { PROJECT_PLUGIN_ERRORS_DIRECTORY } from '#shared/projects/project-layout.ts'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { readFileBounded } from '../../core/files/bounded-read.ts'
import { entryStatus, makeRealFolder } from '../../core/files/real-folder.ts'

const ERROR_LOG_MAX_CHARS = 32 * 1024
const ERROR_MAX_CHARS = 4000

/** Where the project's agent reads the uncaught errors of a plugin that lies in the project. */
export function projectPluginErrorLog(id: string): string {
  return `${PROJECT_PLUGIN_ERRORS_DIRECTORY}/${id.replace('/', '__')}.log`
}

/** Appends an error and keeps the newest lines. Writes nothing through a link: a project may come from anywhere. */
export async function recordProjectPluginError(
  workspacePath: string,
  id: string,
  text: string,
): Promise<void> {
  let folder = workspacePath
  for (const name of PROJECT_PLUGIN_ERRORS_DIRECTORY.split('/')) {
    folder = join(folder, name)
    if (!(await makeRealFolder(folder))) return
  }
  const path = join(workspacePath, projectPluginErrorLog(id))
  if ((await entryStatus(path))?.isFile() === false) return

  const earlier = await readFileBounded(path, 4 * ERROR_LOG_MAX_CHARS, { followLinks: false }).catch(() => '')
  const log = `${earlier.toString()}${new Date().toISOString()} ${text.slice(0, ERROR_MAX_CHARS)}\n`
  const excess = log.length - ERROR_LOG_MAX_CHARS
  await writeFileAtomic(path, excess > 0 ? log.slice(log.indexOf('\n', excess) + 1) : log, { mode: 0o666 })
}
