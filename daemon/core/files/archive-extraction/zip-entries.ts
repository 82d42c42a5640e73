import { isUtf8 } from 'node:buffer'
import { fstatSync, readSync } from 'node:fs'
import { Readable } from 'node:stream'
import { crc32, inflateRawSync } from 'node:zlib'
import {
  fromRandomAccessReaderPromise,
  getFileNameLowLevel,
  RandomAccessReader,
  type Entry,
  type ZipFile,
} from 'yauzl'
import {
  EntryCounter,
  ExtractionRefusal,
  safeEntryPath,
  withoutCurrentFolder,
  writeAll,
  type ExtractionLimits,
} from './entry-writer.ts'

export interface ZipEntry {
  path: string
  size: number
  /** Unix file type and permission bits. */
  mode: number
  entry: Entry
}

const DEFLATED = 8
/** The flag of an entry whose name is in UTF-8. */
const UTF8_NAME = 0x800
/** The bytes of a name that a Chinese Windows wrote. In the format's own encoding they would be lines and Greek letters. */
const CHINESE_NAME = /^(?:\p{ASCII}|[\xa1-\xf7][\xa1-\xfe])*$/u
/** Entries up to this size are inflated in one call, which is far quicker than a stream. */
const SMALL_ENTRY = 4 * 1024 * 1024
const BLOCK = 256 * 1024

/** Opens a ZIP file. Names and sizes are checked here, so that each fault gets its own reason. */
export async function openZip(file: number): Promise<ZipFile> {
  const options = { autoClose: false, decodeStrings: false, validateEntrySizes: false }
  return fromRandomAccessReaderPromise(new FileReader(file), fstatSync(file).size, options).catch((cause) => {
    throw unlessSystemError(cause, 'invalid-zip')
  })
}

export async function* zipEntries(zip: ZipFile, limits: ExtractionLimits): AsyncGenerator<ZipEntry> {
  const counter = new EntryCounter(limits)
  const entries = zip.eachEntry()
  while (true) {
    const next = await entries.next().catch((cause) => {
      throw unlessSystemError(cause, 'invalid-zip')
    })
    if (next.done) return
    const entry = next.value
    const size = entry.uncompressedSize
    counter.add(size)
    const name = entryName(entry)
    const plainName = withoutCurrentFolder(name)
    if (name && !plainName) continue // the folder that was packed
    yield { path: safeEntryPath(plainName), size, mode: entry.externalFileAttributes >>> 16, entry }
  }
}

/** Info-ZIP and macOS write UTF-8 without saying so; PowerShell writes backslashes, which are read as slashes. */
function entryName({ generalPurposeBitFlag: flags, fileNameRaw, extraFields }: Entry) {
  const isChinese = !isUtf8(fileNameRaw) && CHINESE_NAME.test(fileNameRaw.toString('latin1'))
  const name = isChinese ? Buffer.from(new TextDecoder('gbk').decode(fileNameRaw)) : fileNameRaw
  return getFileNameLowLevel(isUtf8(name) ? flags | UTF8_NAME : flags, name, extraFields, false)
}

/** Unpacks an entry's data, which must be what its header states: as long, and with the same checksum. */
export async function unpackEntry(zip: ZipFile, source: number, { entry, size }: ZipEntry, target: number) {
  let length = 0
  let checksum = 0
  const take = (chunk: Buffer) => {
    length += chunk.length
    if (length > size) throw new ExtractionRefusal('unreadable')
    checksum = crc32(chunk, checksum)
    writeAll(target, chunk)
  }
  try {
    const isSmall = Math.max(size, entry.compressedSize) <= SMALL_ENTRY && !entry.isEncrypted()
    if (isSmall && [0, DEFLATED].includes(entry.compressionMethod)) {
      const { fileDataStart } = await zip.readLocalFileHeaderPromise(entry, { minimal: true })
      const packed = Buffer.allocUnsafe(entry.compressedSize)
      if (readSync(source, packed, 0, packed.length, fileDataStart) < packed.length)
        throw new ExtractionRefusal('unreadable')
      const isDeflated = entry.compressionMethod === DEFLATED
      take(isDeflated ? inflateRawSync(packed, { maxOutputLength: size + 1 }) : packed)
    } else for await (const chunk of await zip.openReadStreamPromise(entry)) take(chunk as Buffer)
  } catch (cause) {
    throw unlessSystemError(cause, 'unreadable')
  }
  if (length !== size || checksum !== entry.crc32) throw new ExtractionRefusal('unreadable')
}

/** A system error (a failing disk) is passed on, not blamed on the archive. */
function unlessSystemError(cause: unknown, reason: ExtractionRefusal['reason']) {
  return cause instanceof Error && 'syscall' in cause ? cause : new ExtractionRefusal(reason)
}

/** Buffers reads, because an archive's central directory is read in many small pieces. */
class FileReader extends RandomAccessReader {
  #file: number
  #window = Buffer.alloc(64 * 1024)
  #start = 0
  #length = 0

  constructor(file: number) {
    super()
    this.#file = file
  }

  override read(
    target: Buffer,
    offset: number,
    length: number,
    position: number,
    done: (error: Error | null) => void,
  ) {
    try {
      if (length > this.#window.length) readSync(this.#file, target, offset, length, position)
      else {
        if (position < this.#start || position + length > this.#start + this.#length) {
          this.#start = position
          this.#length = readSync(this.#file, this.#window, 0, this.#window.length, position)
        }
        const from = position - this.#start
        if (from + length > this.#length) throw new Error('Unexpected end of the archive')
        this.#window.copy(target, offset, from, from + length)
      }
    } catch (error) {
      return done(error as Error)
    }
    done(null)
  }

  override _readStreamForRange(start: number, end: number): Readable {
    return Readable.from(readBlocks(this.#file, start, end))
  }
}

/** Not `createReadStream`, which would close the file descriptor when it ends. */
function* readBlocks(file: number, start: number, end: number) {
  for (let position = start; position < end;) {
    const block = Buffer.allocUnsafe(Math.min(BLOCK, end - position))
    const length = readSync(file, block, 0, block.length, position)
    if (length === 0) return
    yield block.subarray(0, length)
    position += length
  }
}
