import { lstatSync, readdirSync, type Stats } from 'node:fs'
import { join } from 'node:path'

/** The recorded stats of some folders' entries, packed so that they are cheap to send to a thread. */
export interface ScanRequest {
  workspace: string
  folders: string[]
  /** Per folder its entries' names, joined with "/". */
  names: string[]
  /** Per entry `ENTRY_SIZE` numbers: its kind, inode, device, size, modification and status-change times. */
  entries: Float64Array
}

export const ENTRY_SIZE = 6
/** The type bits of a mode, which are an entry's kind. */
export const KIND_MASK = 0o170000
export const FOLDER_KIND = 0o040000
export const FILE_KIND = 0o100000
export const LINK_KIND = 0o120000
/** Stands in for a kind: the entry is excluded by its name alone. */
export const NOT_LOOKED_AT = 0
/** Stands in for a kind: the entry must be read again whatever its stats are. */
export const ALWAYS_CHANGED = -1

/** The folders that are no longer the same, each with the names of the entries that changed in it. */
export function scanEntries({ workspace, folders, names, entries }: ScanRequest): [string, string[]][] {
  const changed: [string, string[]][] = []
  let position = 0
  folders.forEach((folder, index) => {
    const path = join(workspace, folder)
    const listed = names[index]!
    const changedNames = (listed === '' ? [] : listed.split('/')).filter((name) => {
      const isSame = isUnchanged(`${path}/${name}`, entries, position)
      position += ENTRY_SIZE
      return !isSame
    })
    if (changedNames.length > 0 || listing(path) !== listed) changed.push([folder, changedNames])
  })
  return changed
}

function listing(path: string): string | undefined {
  try {
    return readdirSync(path).join('/')
  } catch {
    return undefined
  }
}

function isUnchanged(path: string, entries: Float64Array, at: number): boolean {
  const kind = entries[at]!
  if (kind === NOT_LOOKED_AT) return true
  if (kind === ALWAYS_CHANGED) return false
  let stats: Stats | undefined
  try {
    stats = lstatSync(path, { throwIfNoEntry: false })
  } catch {
    return false
  }
  if (!stats || (stats.mode & KIND_MASK) !== kind) return false
  if (entries[at + 1] === 0) return true // left out: only its kind matters
  if (stats.ino !== entries[at + 1] || stats.dev !== entries[at + 2]) return false
  if (kind === FOLDER_KIND) return true
  return (
    stats.size === entries[at + 3] && stats.mtimeMs === entries[at + 4] && stats.ctimeMs === entries[at + 5]
  )
}

/**
 * A signature of the store's object folders. While it is unchanged, no object was added, replaced or removed, so none
 * needs checking.
 */
export function objectFolders(store: string): string {
  const objects = join(store, 'objects')
  return readdirSync(objects)
    .map((name) => {
      const stats = lstatSync(join(objects, name), { throwIfNoEntry: false })
      return `${name} ${stats?.ino} ${stats?.mtimeMs} ${stats?.ctimeMs}`
    })
    .join('\n')
}
