import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { readFileBounded } from '../../core/files/bounded-read.ts'

// The framework reads a project's files synchronously and follows every link. A link to a device or to the root of the
// disk would block the service for good.

/** In the framework's order: the first that exists counts. */
const CONTEXT_FILES = ['AGENTS.override.md', 'AGENTS.md', 'AGENTS.MD', 'CLAUDE.md', 'CLAUDE.MD']
const IGNORE_FILES = ['.gitignore', '.ignore', '.fdignore']
const MAX_FILE_BYTES = 1024 * 1024
/** Collections of over a thousand skills exist. The framework lists this many entries in half a second. */
const MAX_SKILL_ENTRIES = 20_000

/** Instructions for agents in the agent folder and the project. Those in the folders above aren't this game's. */
export async function projectContextFiles(workspace: string, agentDir: string) {
  const found = await Promise.all([agentDir, workspace].map(contextFile))
  return found.filter((file) => file !== undefined)
}

async function contextFile(folder: string) {
  for (const name of CONTEXT_FILES) {
    const path = join(folder, name)
    const bytes = await readFileBounded(path, MAX_FILE_BYTES).catch(() => undefined)
    if (bytes) return { path, content: new TextDecoder().decode(bytes) }
  }
}

/** Whether the framework can list the skills in a folder: few enough entries, and text only in small regular files. */
export async function canListSkills(root: string): Promise<boolean> {
  const folders = [root]
  let count = 0
  let hasIgnoreFile = false
  for (const folder of folders) {
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
    count += entries.length
    if (count > MAX_SKILL_ENTRIES) return false
    hasIgnoreFile ||= entries.some(({ name }) => IGNORE_FILES.includes(name))
    // The framework looks no further below a skill, unless an ignore file hides that skill.
    const isSearched = hasIgnoreFile || !entries.some(({ name }) => name === 'SKILL.md')
    for (const entry of entries) {
      const isRead = isText(entry.name, folder === root)
      if (entry.isFile() && !isRead) continue
      const path = join(folder, entry.name)
      const status = await stat(path).catch(() => undefined)
      if (status?.isDirectory()) {
        if (isSearched && !entry.name.startsWith('.') && entry.name !== 'node_modules') folders.push(path)
      } else if (status && isRead && !(status.isFile() && status.size <= MAX_FILE_BYTES)) return false
    }
  }
  return true
}

function isText(name: string, isInRoot: boolean) {
  return name === 'SKILL.md' || IGNORE_FILES.includes(name) || (isInRoot && name.endsWith('.md'))
}
