import { pageCanRead } from '#shared/plugins/pages/page-rights.ts'
import { PROJECT_FILE_NAME } from '#shared/projects/project-file.ts'
import { workspaceEntryName } from '../../../../projects/entry-names.ts'
import { PluginFileError } from './file-error.ts'

/** The normalised form of a path that a page may read. */
export function readablePath(value: string): string {
  const path = value.replaceAll('\\', '/')
  for (const name of path.split('/')) {
    // Windows drops a trailing space, so such a name could stand for a protected one.
    if (workspaceEntryName(name) !== name) throw new PluginFileError('Invalid file or folder name')
    if (name.startsWith('.') && !pageCanRead(path))
      throw new PluginFileError("Pages can't use hidden files and folders", 403)
    // An 8.3 name on Windows can alias a hidden or protected entry.
    if (/~\d/.test(name)) throw new PluginFileError("Pages can't use short file names", 403)
  }
  return path
}

/** The normalised form of a path that a page may change. */
export function writablePath(value: string): string {
  const path = readablePath(value)
  const names = path.toLowerCase().split('/')
  if (path.startsWith('.')) throw new PluginFileError("Pages can't change hidden files and folders", 403)
  if (names[0] === 'canvas') throw new PluginFileError('Manage Canvas documents and boards in Design', 403)
  if (path.toLowerCase() === PROJECT_FILE_NAME)
    throw new PluginFileError("Pages can't change the project file", 403)
  if (isAgentInstructions(names.at(-1)!))
    throw new PluginFileError("Pages can't change an agent's instructions", 403)
  return path
}

/** AGENTS.md and its like, with variants such as CLAUDE.local.md. */
export function isAgentInstructions(name: string): boolean {
  return /^(agents|claude|gemini)(\.[^.]+)*\.md$/iu.test(name)
}
