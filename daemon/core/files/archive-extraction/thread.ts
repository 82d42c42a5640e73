import { closeSync, openSync } from 'node:fs'
import { serveThread } from '../../threads.ts'
import {
  EntryCounter,
  EntryWriter,
  ExtractionRefusal,
  safeEntryPath,
  withoutCurrentFolder,
  writeAll,
  type ExtractionFailure,
  type ExtractionLimits,
} from './entry-writer.ts'
import { tarEntries } from './tar-entries.ts'
import { openZip, unpackEntry, zipEntries } from './zip-entries.ts'

export interface ArchiveRequest extends ExtractionLimits {
  archive: string
}
export type Refusable<T> = { result: T } | { refused: ExtractionFailure }

const FILE_TYPE = 0o170000
const SYMBOLIC_LINK = 0o120000

const work = {
  /** The path and size of every entry of a ZIP file. Throws if it breaks the limits or path rules. */
  readEntries: (request: ArchiveRequest) =>
    withArchive(request, async (file) => {
      const entries: { path: string; size: number }[] = []
      for await (const { path, size } of zipEntries(await openZip(file), request))
        entries.push({ path, size })
      return entries
    }),

  /** Extracts the entries with these indexes. */
  writeEntries: (request: ArchiveRequest & { folder: string; chosen: Set<number> }) =>
    withArchive(request, async (file) => {
      const zip = await openZip(file)
      const writer = new EntryWriter(request.folder)
      let number = 0
      for await (const entry of zipEntries(zip, request)) {
        if (!request.chosen.has(number++)) continue
        const { path, mode } = entry
        if ((mode & FILE_TYPE) === SYMBOLIC_LINK) throw new ExtractionRefusal('symbolic-link')
        if (path.endsWith('/')) writer.addFolder(path)
        else await writer.addFile(path, mode, (target) => unpackEntry(zip, file, entry, target))
      }
    }),

  writeTarball: (request: ArchiveRequest & { folder: string }) =>
    withArchive(request, async (file) => {
      const counter = new EntryCounter(request)
      const writer = new EntryWriter(request.folder)
      for (const { name, mode, isFolder, data } of tarEntries(file, request)) {
        counter.add(data.length)
        const plainName = withoutCurrentFolder(name)
        if (isFolder && (plainName === '' || plainName === '.')) continue // the folder that was packed
        const path = safeEntryPath(plainName)
        if (isFolder || path.endsWith('/')) writer.addFolder(path)
        else await writer.addFile(path, mode, (target) => writeAll(target, data))
      }
    }),
}

export type ExtractionWork = typeof work

async function withArchive<T>(
  { archive }: ArchiveRequest,
  operation: (file: number) => Promise<T>,
): Promise<Refusable<T>> {
  const file = openSync(archive, 'r')
  try {
    return { result: await operation(file) }
  } catch (error) {
    if (error instanceof ExtractionRefusal) return { refused: error.reason }
    throw error
  } finally {
    closeSync(file)
  }
}

serveThread(work)
