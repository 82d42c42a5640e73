import type { Dirent } from 'node:fs'
import { copyFile, lstat, mkdir, readdir } from 'node:fs/promises'
import { dirname, join, relative, resolve, sep } from 'node:path'
import { isInside } from '../../../core/files/contained-path.ts'
import { entryStatus } from '../../../core/files/real-folder.ts'

/** What the source does wrong, in a sentence for the person. */
export class PluginConversionError extends Error {}

/** Hidden files and installed dependencies are never part of a Skill. */
export function isSkipped(name: string): boolean {
  return name.startsWith('.') || name === 'node_modules'
}

/**
 * The full path of what a manifest, a link or a Skill names. It may not exist. Hidden folders are allowed where they lead
 * to `from`, too: to a folder that was named itself, or to the Skill that names a path.
 */
export async function packagePath(root: string, path: string, from = root): Promise<string> {
  const full = resolve(root, path)
  if (!isInside(full, root)) throw new PluginConversionError(`${path} is outside the package`)
  let common = from
  while (!isInside(full, common)) common = dirname(common)
  if (relative(common, full).split(sep).some(isSkipped))
    throw new PluginConversionError(`${path} is hidden or installed dependencies`)
  let reached = root
  for (const part of relative(root, full).split(sep)) {
    reached = join(reached, part)
    const status = await entryStatus(reached)
    if (!status) break
    if (status.isSymbolicLink()) throw new PluginConversionError(`${path} is a link`)
  }
  return full
}

/** A folder's entries, without those that are never part of a Skill. No link is followed: its path joins `links`. */
export async function packageEntries(
  folder: string,
  links: Set<string>,
  skips = isSkipped,
): Promise<Dirent[]> {
  const entries = (await readdir(folder, { withFileTypes: true })).filter(({ name }) => !skips(name))
  for (const entry of entries) if (entry.isSymbolicLink()) links.add(join(folder, entry.name))
  return entries.filter((entry) => !entry.isSymbolicLink())
}

/** Copies a file or a folder, without links and what `accepts` refuses. `accepts` is asked before each copy. */
export async function copyEntry(
  from: string,
  to: string,
  links: Set<string>,
  accepts: (path: string, size: number) => boolean,
): Promise<void> {
  const status = await lstat(from)
  if (!accepts(from, status.isFile() ? status.size : 0)) return
  if (status.isFile()) return copyFile(from, to)
  await mkdir(to, { recursive: true })
  for (const entry of await packageEntries(from, links)) {
    if (entry.isFile() || entry.isDirectory())
      await copyEntry(join(from, entry.name), join(to, entry.name), links, accepts)
  }
}
