import { closeSync, existsSync, openSync, readSync, writeSync } from 'node:fs'
import { constants as zlib, crc32, deflateRawSync } from 'node:zlib'
import { withCode } from '#shared/core/known-errors.ts'
import { freeBuffer } from './free-buffer.ts'
import { READ_NO_LINK } from './read-no-link.ts'

export interface ZipEntry {
  /** With "/" between folders. */
  path: string
  mode: number
  compress: boolean
}

const BLOCK = 1024 * 1024
/** How far back deflate looks for repetitions. */
const WINDOW = 32 * 1024
const FORMAT_LIMIT = 0xffffffff
/** Deflating can make data a little longer; from here on an entry's sizes get room for 64 bits. */
const LARGE_ENTRY = 0xf0000000
const VERSION = 45
const MADE_ON_UNIX = 3 << 8
const UTF8_NAMES = 0x0800
const DEFLATED = 8
/** 2 January 1980 for every entry, so that the same files give the same archive. */
const ENTRY_DATE = (1 << 5) | 2

/**
 * Writes a ZIP file block by block, so that files of any size take the same little memory.
 * It reads and writes synchronously, which is far faster for many small files: use it in a thread.
 */
export class ZipWriter {
  #output: Output
  #directory: Buffer[] = []
  /** Holds the deflate window, the current block, and one extra byte to detect a file that grew. */
  #buffer = Buffer.allocUnsafe(WINDOW + BLOCK + 1)

  /** `check` is called with the archive's new length before each write, and throws to abort. */
  constructor(file: number, check: (length: number) => void = () => {}) {
    this.#output = new Output(file, check)
  }

  addText(entry: ZipEntry, text: string) {
    this.addBytes(entry, Buffer.from(text))
  }

  addBytes(entry: ZipEntry, data: Buffer) {
    this.#add(entry, data.length, (target, offset) => data.copy(target, 0, offset))
  }

  /** Adds a file that must still be a regular file of this size; a link in its place is not followed. */
  addFile(entry: ZipEntry, path: string, size: number) {
    if (!existsSync(path)) throw changedFile(entry.path)
    const file = openSync(path, READ_NO_LINK)
    try {
      this.#add(entry, size, (target, offset) => readSync(file, target, 0, target.length, offset))
    } finally {
      closeSync(file)
    }
  }

  end() {
    const start = this.#output.position
    for (const record of this.#directory) this.#output.append(record)
    this.#output.append(endRecords(this.#directory.length, start, this.#output.position))
    this.#output.flush()
  }

  #add(entry: ZipEntry, size: number, read: Read) {
    const output = this.#output
    const start = output.position
    const name = Buffer.from(entry.path)
    const isLarge = size >= LARGE_ENTRY
    // The header is filled in once the data is written and its sizes are known.
    output.append(Buffer.alloc(30 + name.length + (isLarge ? 20 : 0)))
    const dataStart = output.position
    const checksum = this.#addData(entry, size, read)
    const facts = { ...entry, name, size, checksum, isLarge, packedSize: output.position - dataStart }
    output.replace(start, localHeader(facts))
    this.#directory.push(directoryRecord(facts, start))
  }

  #addData({ path, compress }: ZipEntry, size: number, read: Read) {
    let checksum = 0
    let offset = 0
    do {
      const length = Math.min(BLOCK, size - offset)
      const isLast = offset + length === size
      const expected = isLast ? length : length + 1
      if (this.#fill(expected, offset, read) !== expected) throw changedFile(path)

      const block = this.#buffer.subarray(WINDOW, WINDOW + length)
      checksum = crc32(block, checksum)
      const dictionary = offset > 0 ? this.#buffer.subarray(0, WINDOW) : undefined
      const packed = compress ? deflate(block, isLast, dictionary) : block
      this.#output.append(packed)
      if (compress) freeBuffer(packed)
      this.#buffer.copy(this.#buffer, 0, length, length + WINDOW)
      offset += length
    } while (offset < size)
    return checksum
  }

  /** Reads what is expected, and one byte more where the file should end; returns the number of bytes. */
  #fill(expected: number, offset: number, read: Read) {
    const target = this.#buffer.subarray(WINDOW, WINDOW + expected + 1)
    let filled = 0
    let count: number
    do {
      count = read(target.subarray(filled), offset + filled)
      filled += count
    } while (filled < expected && count > 0)
    return filled
  }
}

/** A program writes the file, or has removed it since the files were listed. */
export function changedFile(path: string): Error {
  const message = `${path} changed while it was packed. Stop the game, or whatever writes this file, and try again.`
  return withCode('file_changed', new Error(message), { path })
}

type Read = (target: Buffer, offset: number) => number

/** Deflates one block with the end of the previous block as its dictionary, so the blocks form one stream. */
function deflate(block: Buffer, isLast: boolean, dictionary: Buffer | undefined) {
  return deflateRawSync(block, {
    chunkSize: block.length + 1024, // usually a single output chunk
    finishFlush: isLast ? zlib.Z_FINISH : zlib.Z_SYNC_FLUSH,
    ...(dictionary && { dictionary }),
  })
}

/** Buffers small writes, and can patch bytes that were already written. */
class Output {
  position = 0
  #file: number
  #check: (length: number) => void
  #buffer = Buffer.allocUnsafe(BLOCK)
  #buffered = 0

  constructor(file: number, check: (length: number) => void) {
    this.#file = file
    this.#check = check
  }

  append(data: Buffer) {
    this.#check(this.position + data.length)
    if (this.#buffered + data.length > BLOCK) this.flush()
    if (data.length > BLOCK) writeAll(this.#file, data, this.position)
    else this.#buffered += data.copy(this.#buffer, this.#buffered)
    this.position += data.length
  }

  replace(start: number, data: Buffer) {
    const bufferStart = this.position - this.#buffered
    if (start >= bufferStart) data.copy(this.#buffer, start - bufferStart)
    else writeAll(this.#file, data, start)
  }

  flush() {
    writeAll(this.#file, this.#buffer.subarray(0, this.#buffered), this.position - this.#buffered)
    this.#buffered = 0
  }
}

function writeAll(file: number, data: Buffer, position: number) {
  for (let written = 0; written < data.length;)
    written += writeSync(file, data, written, data.length - written, position + written)
}

interface EntryFacts extends ZipEntry {
  name: Buffer
  size: number
  packedSize: number
  checksum: number
  isLarge: boolean
}

function localHeader(entry: EntryFacts): Buffer {
  const header = Buffer.alloc(30 + entry.name.length + (entry.isLarge ? 20 : 0))
  header.writeUInt32LE(0x04034b50, 0)
  writeCommonFields(header, 4, entry, entry.isLarge)
  entry.name.copy(header, 30)
  if (entry.isLarge) {
    header.writeUInt16LE(20, 28)
    write64BitExtra(header, 30 + entry.name.length, [entry.size, entry.packedSize])
  }
  return header
}

function directoryRecord(entry: EntryFacts, start: number): Buffer {
  const needs64Bits = entry.isLarge || start >= FORMAT_LIMIT
  const record = Buffer.alloc(46 + entry.name.length + (needs64Bits ? 28 : 0))
  record.writeUInt32LE(0x02014b50, 0)
  record.writeUInt16LE(MADE_ON_UNIX | VERSION, 4)
  writeCommonFields(record, 6, entry, needs64Bits)
  record.writeUInt32LE((entry.mode << 16) >>> 0, 38)
  record.writeUInt32LE(needs64Bits ? FORMAT_LIMIT : start, 42)
  entry.name.copy(record, 46)
  if (needs64Bits) {
    record.writeUInt16LE(28, 30)
    write64BitExtra(record, 46 + entry.name.length, [entry.size, entry.packedSize, start])
  }
  return record
}

/** The fields shared by a local header and its central directory record, from the version on. */
function writeCommonFields(target: Buffer, at: number, entry: EntryFacts, elsewhere: boolean) {
  target.writeUInt16LE(elsewhere ? VERSION : 20, at)
  target.writeUInt16LE(UTF8_NAMES, at + 2)
  target.writeUInt16LE(entry.compress ? DEFLATED : 0, at + 4)
  target.writeUInt16LE(ENTRY_DATE, at + 8)
  target.writeUInt32LE(entry.checksum, at + 10)
  target.writeUInt32LE(elsewhere ? FORMAT_LIMIT : entry.packedSize, at + 14)
  target.writeUInt32LE(elsewhere ? FORMAT_LIMIT : entry.size, at + 18)
  target.writeUInt16LE(entry.name.length, at + 22)
}

function write64BitExtra(target: Buffer, at: number, values: number[]) {
  target.writeUInt16LE(1, at)
  target.writeUInt16LE(values.length * 8, at + 2)
  values.forEach((value, index) => target.writeBigUInt64LE(BigInt(value), at + 4 + index * 8))
}

function endRecords(entries: number, start: number, end: number): Buffer {
  const size = end - start
  const record = Buffer.alloc(22)
  record.writeUInt32LE(0x06054b50, 0)
  record.writeUInt16LE(Math.min(entries, 0xffff), 8)
  record.writeUInt16LE(Math.min(entries, 0xffff), 10)
  record.writeUInt32LE(Math.min(size, FORMAT_LIMIT), 12)
  record.writeUInt32LE(Math.min(start, FORMAT_LIMIT), 16)
  if (entries < 0xffff && end < FORMAT_LIMIT) return record

  const large = Buffer.alloc(56 + 20)
  large.writeUInt32LE(0x06064b50, 0)
  large.writeBigUInt64LE(44n, 4)
  large.writeUInt16LE(MADE_ON_UNIX | VERSION, 12)
  large.writeUInt16LE(VERSION, 14)
  const values = [entries, entries, size, start]
  values.forEach((value, index) => large.writeBigUInt64LE(BigInt(value), 24 + index * 8))
  large.writeUInt32LE(0x07064b50, 56)
  large.writeBigUInt64LE(BigInt(end), 64)
  large.writeUInt32LE(1, 72)
  return Buffer.concat([large, record])
}
