import { allFolders, type RecordedFolder } from './recorded-folder.ts'
import {
  ALWAYS_CHANGED,
  ENTRY_SIZE,
  FILE_KIND,
  FOLDER_KIND,
  LINK_KIND,
  type ScanRequest,
} from './scan-entries.ts'
import type { StoreThreads } from './thread.ts'

/** For each folder that is no longer as it was, the names of the entries that changed in it. */
export type ChangedEntries = Map<string, Set<string>>

/** Checking this many entries takes about as long as a round trip to another thread. */
const ENTRIES_PER_THREAD = 3_000

type Part = Omit<ScanRequest, 'workspace'>
/** Keyed by the root folder, so an unchanged workspace is packed only once. */
const packedParts = new WeakMap<RecordedFolder, Part[]>()
/** Cached per folder too, since a turn changes few of them. */
const packedFolders = new WeakMap<RecordedFolder, { names: string; entries: Float64Array }>()

/** Stats every entry of a workspace: the only work that a snapshot does for an unchanged file. */
export async function changedEntries(
  root: RecordedFolder,
  workspace: string,
  threads: StoreThreads,
): Promise<ChangedEntries> {
  const parts = packedParts.get(root) ?? pack(root, threads.count)
  packedParts.set(root, parts)
  const results = await Promise.all(parts.map((part) => threads.run('scanEntries', { ...part, workspace })))
  return new Map(results.flat().map(([folder, names]) => [folder, new Set(names)]))
}

function pack(root: RecordedFolder, threads: number): Part[] {
  const folders = [...allFolders(root)]
  const total = folders.reduce((sum, [, { names }]) => sum + names.length, 0)
  const size = Math.max(ENTRIES_PER_THREAD, Math.ceil(total / threads))
  const parts: Part[] = []
  let part: [string, RecordedFolder][] = []
  let entries = 0
  for (const folder of folders) {
    part.push(folder)
    entries += folder[1].names.length
    if (entries < size) continue
    parts.push(packFolders(part, entries))
    part = []
    entries = 0
  }
  return part.length > 0 ? [...parts, packFolders(part, entries)] : parts
}

function packFolders(folders: [string, RecordedFolder][], count: number): Part {
  const part = {
    folders: [] as string[],
    names: [] as string[],
    entries: new Float64Array(count * ENTRY_SIZE),
  }
  let position = 0
  for (const [path, folder] of folders) {
    const { names, entries } = packFolder(folder)
    part.folders.push(path)
    part.names.push(names)
    part.entries.set(entries, position)
    position += entries.length
  }
  return part
}

function packFolder(folder: RecordedFolder): { names: string; entries: Float64Array } {
  let packed = packedFolders.get(folder)
  if (!packed) {
    packed = { names: folder.names.join('/'), entries: new Float64Array(folder.names.length * ENTRY_SIZE) }
    for (const [index, name] of folder.names.entries()) {
      packEntry(folder, name, packed.entries, index * ENTRY_SIZE)
    }
    packedFolders.set(folder, packed)
  }
  return packed
}

function packEntry(folder: RecordedFolder, name: string, entries: Float64Array, at: number) {
  const file = folder.files.get(name)
  const inner = folder.folders.get(name)
  if (file?.unsettled) entries[at] = ALWAYS_CHANGED
  else if (file) {
    entries[at] = file.mode === '120000' ? LINK_KIND : FILE_KIND
    entries[at + 1] = file.signature.ino
    entries[at + 2] = file.signature.dev
    entries[at + 3] = file.signature.size
    entries[at + 4] = file.signature.mtimeMs
    entries[at + 5] = file.signature.ctimeMs
  } else if (inner) {
    entries[at] = FOLDER_KIND
    entries[at + 1] = inner.identity.ino
    entries[at + 2] = inner.identity.dev
  } else entries[at] = folder.leftOut.get(name) ?? ALWAYS_CHANGED // it could not be read, or was just changing
}
