import { readFileSync } from 'node:fs'
import { gunzipSync } from 'node:zlib'
import { ExtractionRefusal, type ExtractionLimits } from './entry-writer.ts'

const TAR_BLOCK = 512
/** Long names take blocks of their own beside an entry's header. */
const HEADER_BLOCKS = 8

interface TarEntry {
  name: string
  mode: number
  isFolder: boolean
  /** A hard link counts as one, too. */
  isLink: boolean
  data: Buffer
}

/** The files, folders and links of a gzip-compressed tar file. */
export function* tarEntries(file: number, limits: ExtractionLimits): Generator<TarEntry> {
  const tar = decompress(file, limits)
  let longName: string | undefined
  for (let position = 0; position + TAR_BLOCK <= tar.length;) {
    const header = tar.subarray(position, position + TAR_BLOCK)
    if (header.every((byte) => byte === 0)) return
    if (octal(header, 148, 8) !== checksum(header)) throw new ExtractionRefusal('invalid-tar')
    if (header[124]! & 0x80) throw new ExtractionRefusal('too-large') // a size in base 256 is above 8 GiB

    const size = octal(header, 124, 12)
    const start = position + TAR_BLOCK
    if (size === undefined || start + size > tar.length) throw new ExtractionRefusal('invalid-tar')
    const data = tar.subarray(start, start + size)
    position = start + Math.ceil(size / TAR_BLOCK) * TAR_BLOCK

    const type = String.fromCharCode(header[156]!)
    switch (type) {
      case 'g':
        continue
      case 'x': {
        const records = paxRecords(data)
        if (!records) throw new ExtractionRefusal('invalid-tar')
        longName = records.get('path') ?? longName
        continue
      }
      case 'L':
        longName = text(data, 0, data.length)
        continue
      case '1':
      case '2':
      case '0':
      case '\0':
      case '7':
      case '5': {
        const mode = octal(header, 100, 8)
        if (mode === undefined) throw new ExtractionRefusal('invalid-tar')
        const name = longName ?? headerName(header)
        yield { name, mode, isFolder: type === '5', isLink: type === '1' || type === '2', data }
        longName = undefined
        continue
      }
      default:
        throw new ExtractionRefusal('invalid-tar')
    }
  }
}

function decompress(file: number, { maxBytes, maxEntries }: ExtractionLimits) {
  const maxOutputLength = maxBytes + (maxEntries + 1) * TAR_BLOCK * HEADER_BLOCKS
  try {
    return gunzipSync(readFileSync(file), { maxOutputLength })
  } catch (error) {
    const { code, syscall } = error as NodeJS.ErrnoException
    if (syscall !== undefined) throw error
    throw new ExtractionRefusal(code === 'ERR_BUFFER_TOO_LARGE' ? 'too-large' : 'invalid-tar')
  }
}

function headerName(header: Buffer) {
  const prefix = text(header, 257, 5) === 'ustar' ? text(header, 345, 155) : ''
  const name = text(header, 0, 100)
  return prefix ? `${prefix}/${name}` : name
}

/** The key and value of each record; `undefined` when one of them is malformed. */
function paxRecords(data: Buffer): Map<string, string> | undefined {
  const records = new Map<string, string>()
  for (let position = 0; position < data.length;) {
    const blank = data.indexOf(' ', position)
    const digits = blank === -1 ? '' : data.toString('latin1', position, blank)
    const end = position + Number(digits)
    if (!/^\d+$/.test(digits) || end <= blank + 1 || end > data.length || data[end - 1] !== 0x0a)
      return undefined
    const record = data.toString('utf8', blank + 1, end - 1)
    const equals = record.indexOf('=')
    if (equals === -1) return undefined
    records.set(record.slice(0, equals), record.slice(equals + 1))
    position = end
  }
  return records
}

/** The sum of a header's bytes, where its own checksum counts as blanks. */
function checksum(header: Buffer) {
  return header.reduce((sum, byte, index) => sum + (index >= 148 && index < 156 ? 0x20 : byte), 0)
}

function octal(header: Buffer, start: number, length: number): number | undefined {
  const digits = text(header, start, length).trim()
  return /^[0-7]*$/.test(digits) ? Number.parseInt(digits || '0', 8) : undefined
}

function text(bytes: Buffer, start: number, length: number) {
  const field = bytes.subarray(start, start + length)
  const end = field.indexOf(0)
  return field.toString('utf8', 0, end === -1 ? field.length : end)
}
