import { constants, type Stats } from 'node:fs'
import { access, lstat, readdir } from 'node:fs/promises'
import { join, relative, sep } from 'node:path'
import { entryStatus } from '../../../../core/files/real-folder.ts'
import { joinPath, parents } from '../../../../core/files/slash-path.ts'
import { checkpointCoverage } from '../../../../history/checkpoint-store/coverage.ts'
import { resolveWorkspaceEntry } from '../../../../projects/workspace/resolve.ts'
import { ifNotFound, PluginFileError } from './file-error.ts'
import { isAgentInstructions } from './paths.ts'
import { LIST_MAX_ENTRIES } from './reading.ts'

export const NOT_KEPT =
  "Undo can't bring this back, as the project's snapshots leave it out (a .gitignore, node_modules or build output), so a page can't change it"
/** ".gitignore" isn't harmless: removing one changes what the snapshots record. */
const HARMLESS_HIDDEN = new Set(['.ds_store', '.gitkeep', '.keep'])

/** Whether the project's snapshots record a path. */
export type Covers = (path: string, isFolder: boolean) => Promise<boolean>

export interface ChangeableEntry {
  absolutePath: string
  stats: Stats
  /** What a folder holds, by the path inside it, each folder before its contents. */
  inside: { path: string; isFolder: boolean }[]
}

/** Use one for a whole operation: it caches the ignore rules. `root` is the snapshot root or a folder inside it. */
export function coverage(root: string, snapshotRoot = root): Covers {
  const covers = checkpointCoverage(snapshotRoot)
  const place = relative(snapshotRoot, root).split(sep).join('/')
  return (path, isFolder) => covers(joinPath(place, path), isFolder)
}

/** Refuses a change of `path` that Undo couldn't take back. `undefined` when nothing is there yet. */
export async function assertChangeable(
  root: string,
  path: string,
  covers: Covers,
): Promise<ChangeableEntry | undefined> {
  await assertListed(root, path)
  const resolved = await resolveWorkspaceEntry(root, path).catch(ifNotFound)
  // A dangling link resolves to nothing, and a write would replace it.
  const absolutePath = resolved?.absolutePath ?? join(root, path)
  const stats = await entryStatus(absolutePath)
  if (stats) await assertKept(absolutePath, path, stats)
  if (!(await covers(path, stats?.isDirectory() ?? false))) throw refusal(NOT_KEPT)
  if (!stats) return undefined
  return {
    absolutePath,
    stats,
    inside: stats.isDirectory() ? await checkedContents(absolutePath, path, covers) : [],
  }
}

/** A snapshot holds nothing of a folder that it can't list. Folders that don't exist yet pass. */
export async function assertListed(root: string, path: string): Promise<void> {
  for (const folder of ['', ...parents(path)]) {
    // Refuses a link on the way, also where the path itself doesn't exist behind it.
    if (folder && !(await resolveWorkspaceEntry(root, folder).catch(ifNotFound))) return
    if (await isAccessible(join(root, folder), constants.R_OK | constants.X_OK)) continue
    throw refusal(
      `${folder || 'The project folder'} can't be listed, so Undo couldn't bring back what is in it`,
    )
  }
}

async function assertKept(absolutePath: string, shown: string, stats: Stats) {
  if (!stats.isFile() && !stats.isDirectory())
    throw refusal(`${shown} is a link or not a plain file, so a page can't change it`)
  if (stats.isFile() && stats.nlink > 1) throw refusal(`${shown} has other names, so a page can't change it`)
  if (!(await isAccessible(absolutePath, constants.R_OK | (stats.isDirectory() ? constants.X_OK : 0))))
    throw refusal(`${shown} can't be read, so Undo couldn't bring it back`)
}

async function checkedContents(absoluteFolder: string, folder: string, covers: Covers) {
  const inside: ChangeableEntry['inside'] = []

  async function visit(parent: string) {
    for (const name of await readdir(join(absoluteFolder, parent))) {
      if (inside.length >= LIST_MAX_ENTRIES)
        throw new PluginFileError('This folder holds too much to change from a page', 413)
      const path = joinPath(parent, name)
      const isFolder = (await check(name.toLowerCase(), path)).isDirectory()
      inside.push({ path, isFolder })
      if (isFolder) await visit(path)
    }
  }

  async function check(name: string, path: string) {
    if (name.startsWith('.') && !HARMLESS_HIDDEN.has(name))
      throw refusal(`${folder} holds hidden files, so a page can't change it`)
    if (isAgentInstructions(name))
      throw refusal(`${folder} holds an agent's instructions, so a page can't change it`)
    const shown = `${folder}/${path}`
    const stats = await lstat(join(absoluteFolder, path))
    if (isFinderFile(name)) {
      if (stats.isFile()) return stats
      throw refusal(`${shown} is a link or not a plain file, so a page can't change this folder`)
    }
    await assertKept(join(absoluteFolder, path), shown, stats)
    if (!(await covers(shown, stats.isDirectory()))) throw refusal(`${shown}: ${NOT_KEPT}`)
    return stats
  }

  await visit('')
  return inside
}

/** macOS makes these by itself, so Undo needn't bring one back. */
export function isFinderFile(path: string): boolean {
  return /(^|\/)\.ds_store$/i.test(path)
}

function isAccessible(path: string, mode: number) {
  return access(path, mode).then(
    () => true,
    () => false,
  )
}

export function refusal(message: string): PluginFileError {
  return new PluginFileError(message, 403)
}
