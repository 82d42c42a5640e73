import { join } from 'node:path'
import { crc32 } from 'node:zlib'
import { getFileNameLowLevel, openPromise, type Entry, type ZipFile } from 'yauzl'
import {
  EntryCounter,
  makeEntryFolder,
  safeEntryPath,
  writeEntryFile,
  type ExtractionLimits,
} from './entries.ts'

export type { ExtractionFailure, ExtractionLimits } from './entries.ts'
export { extractTarball } from './tarball.ts'

export interface ExtractionOptions extends ExtractionLimits {
  /** Chooses entries by their path; the others still count, and must be harmless too. */
  include?: (path: string, entry: Entry) => boolean
}

const FILE_TYPE = 0o170000
const SYMBOLIC_LINK = 0o120000

/** Unpacks a ZIP file into an empty folder. What a refused archive leaves there is the caller's to remove. */
export async function extractArchive(archive: string, folder: string, options: ExtractionOptions) {
  const { error, include = () => true } = options
  // Names and sizes are checked here, so that each fault gets its own reason.
  const zip = await openPromise(archive, {
    autoClose: false,
    decodeStrings: false,
    validateEntrySizes: false,
  }).catch((cause) => {
    throw unlessSystemError(cause, error('invalid-zip'))
  })
  const counter = new EntryCounter(options)
  try {
    for await (const entry of entriesOf(zip, options)) {
      counter.add(entry.uncompressedSize)
      const name = getFileNameLowLevel(
        entry.generalPurposeBitFlag,
        entry.fileNameRaw,
        entry.extraFields,
        true,
      )
      const path = safeEntryPath(name)
      if (path === undefined) throw error('invalid-path')
      if (!include(path, entry)) continue

      const mode = entry.externalFileAttributes >>> 16
      if ((mode & FILE_TYPE) === SYMBOLIC_LINK) throw error('symbolic-link')
      if (path.endsWith('/')) {
        await makeEntryFolder(join(folder, path), options)
        continue
      }
      await writeEntryFile(folder, { path, mode }, options, async (file) => {
        for await (const chunk of entryData(zip, entry, options)) await file.writeFile(chunk)
      })
    }
  } finally {
    zip.close()
  }
}

async function* entriesOf(zip: ZipFile, { error }: ExtractionLimits) {
  const entries = zip.eachEntry()
  while (true) {
    const next = await entries.next().catch((cause) => {
      throw unlessSystemError(cause, error('invalid-zip'))
    })
    if (next.done) return
    yield next.value
  }
}

/** An entry's data, which must be what its header states: as long, and with the same checksum. */
async function* entryData(zip: ZipFile, entry: Entry, { error }: ExtractionLimits) {
  let size = 0
  let checksum = 0
  try {
    for await (const chunk of (await zip.openReadStreamPromise(entry)) as AsyncIterable<Buffer>) {
      size += chunk.length
      if (size > entry.uncompressedSize) break
      checksum = crc32(chunk, checksum)
      yield chunk
    }
  } catch (cause) {
    throw unlessSystemError(cause, error('unreadable'))
  }
  if (size !== entry.uncompressedSize || checksum !== entry.crc32) throw error('unreadable')
}

/** A failing disk is no fault of the archive. */
function unlessSystemError(cause: unknown, refusal: Error) {
  return cause instanceof Error && 'syscall' in cause ? cause : refusal
}
