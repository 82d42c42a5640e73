import type { PluginFileListing } from '#shared/plugins/pages/files-api.ts'
import { parentOf, parents, isUnder } from '../../../../core/files/slash-path.ts'
import { fileEntry, type ListOptions } from '../plugin-files/reading.ts'
import type { PendingOperation } from './stored-list.ts'

/** The operation that decides what a page finds at `path`: a write of it, or a delete of it or of a folder above it. */
export function newestConcerning(operations: PendingOperation[], path: string) {
  return operations.findLast((each) => (each.op === 'write' ? each.path === path : isUnder(path, each.path)))
}

/** Whether the order of two changes matters: they name one path, or a folder and something in it. */
export function overlap(a: string, b: string): boolean {
  return isUnder(a, b) || isUnder(b, a)
}

/** A listing of the disk as it will be once the operations have landed. */
export function withOperations(
  listing: PluginFileListing,
  operations: PendingOperation[],
  { folder = '', recursive = false }: ListOptions,
): PluginFileListing {
  const start = folder.replaceAll('\\', '/').replace(/\/+$/, '')
  const shows = (path: string) =>
    recursive ? !start || path.startsWith(`${start}/`) : parentOf(path) === start
  const entries = new Map(listing.entries.map((entry) => [entry.path, entry]))

  for (const operation of operations) {
    const { path, at } = operation
    if (operation.op === 'delete') {
      for (const listed of entries.keys()) if (isUnder(listed, path)) entries.delete(listed)
      continue
    }
    for (const parent of parents(path))
      if (shows(parent) && !entries.has(parent))
        entries.set(parent, { path: parent, kind: 'folder', modified: at })
    if (shows(path)) entries.set(path, fileEntry(path, operation.size, at))
  }
  return { entries: [...entries.values()], truncated: listing.truncated }
}
