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
  /** The path, size and kind of every entry of a ZIP file. Throws if it breaks the limits or path rules. */
  readEntries: (request: ArchiveRequest) =>
    withArchive(request, async (file) => {
      const entries: { path: string; size: number; isLink: boolean }[] = []
      for await (const { path, size, mode } of zipEntries(await openZip(file), request))
        entries.push({ path, size, isLink: (mode & FILE_TYPE) === SYMBOLIC_LINK })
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

  /** Returns the paths of the links, which are left out if the caller `omitsLinks`. */
  writeTarball: (request: ArchiveRequest & { folder: string; omitsLinks: boolean }) =>
    withArchive(request, async (file) => {
      const links: string[] = []
      const counter = new EntryCounter(request)
      const writer = new EntryWriter(request.folder)
      for (const { name, mode, isFolder, isLink, data } of tarEntries(file, request)) {
        counter.add(data.length)
        const plainName = withoutCurrentFolder(name)
        if (isFolder && (plainName === '' || plainName === '.')) continue // the folder that was packed
        const path = safeEntryPath(plainName)
        if (isLink && !request.omitsLinks) throw new ExtractionRefusal('symbolic-link')
        if (isLink) links.push(path)
        else if (isFolder || path.endsWith('/')) writer.addFolder(path)
        else await writer.addFile(path, mode, (target) => writeAll(target, data))
      }
      return links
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
