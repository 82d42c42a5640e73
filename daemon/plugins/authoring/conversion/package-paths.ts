import type { Dirent } from 'node:fs'
import { copyFile, lstat, mkdir, readdir } from 'node:fs/promises'
import { join, relative, resolve, sep } from 'node:path'
import { isInside } from '../../../core/files/contained-path.ts'
import { entryStatus } from '../../../core/files/real-folder.ts'

/** What the source does wrong, in a sentence for the person. */
export class PluginConversionError extends Error {}

/** Hidden files and installed dependencies are never part of a Skill. */
export function isSkipped(name: string): boolean {
  return name.startsWith('.') || name === 'node_modules'
}

/** The full path of what a manifest or a Skill names. It may not exist. */
export async function packagePath(root: string, path: string): Promise<string> {
  const full = resolve(root, path)
  if (!isInside(full, root)) throw new PluginConversionError(`${path} is outside the package`)
  const parts = relative(root, full).split(sep).filter(Boolean)
  if (parts.some(isSkipped)) throw new PluginConversionError(`${path} is hidden or installed dependencies`)
  let reached = root
  for (const part of parts) {
    reached = join(reached, part)
    const status = await entryStatus(reached)
    if (!status) break
    if (status.isSymbolicLink()) throw new PluginConversionError(`${path} is a link`)
  }
  return full
}

/** A folder's entries, without those that are never part of a Skill. A link fails the conversion. */
export async function packageEntries(folder: string): Promise<Dirent[]> {
  const entries = (await readdir(folder, { withFileTypes: true })).filter(({ name }) => !isSkipped(name))
  const link = entries.find((entry) => entry.isSymbolicLink())
  if (link) throw new PluginConversionError(`${link.name} is a link`)
  return entries
}

/** Copies a file or a folder, without what `accepts` refuses. `accepts` is asked before each copy. */
export async function copyEntry(
  from: string,
  to: string,
  accepts: (path: string, size: number) => boolean,
): Promise<void> {
  const status = await lstat(from)
  if (!accepts(from, status.isFile() ? status.size : 0)) return
  if (status.isFile()) return copyFile(from, to)
  await mkdir(to, { recursive: true })
  for (const entry of await packageEntries(from)) {
    if (entry.isFile() || entry.isDirectory())
      await copyEntry(join(from, entry.name), join(to, entry.name), accepts)
  }
}
