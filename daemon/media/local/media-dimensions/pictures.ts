/*
 * Reads picture sizes straight from the bytes of PNG, GIF, WebP and JPEG, without decoding pixels.
 * GIF and WebP need only the header they are given, while PNG and JPEG walk their chunks or
 * segments through a `ByteSource`. Those two also look for an EXIF orientation, which
 * `exifOrientation` parses and `oriented` applies, so their result is the size as displayed.
 */
import type { Size } from '../image-input.ts'
import type { ByteSource } from './byte-source.ts'

/** A chunk's length, type and checksum. */
const PNG_FRAMING = 12
const JPEG_APP1 = 0xe1
/** Markers of tables, which lie in the range of the start-of-frame markers. */
const JPEG_TABLE_MARKERS = [0xc4, 0xc8, 0xcc]
const EXIF_ORIENTATION_TAG = 0x0112
const EXIF_SHORT = 3
const EXIF_ENTRY_BYTES = 12

/** Walks to the end, since `eXIf` may follow the image data and a truncated file has no size. */
export async function pngSize(source: ByteSource, header: Buffer): Promise<Size | undefined> {
  // The signature takes 8 bytes, and the first chunk's length and type another 8, so the width
  // starts at 16.
  const size = { width: header.readUInt32BE(16), height: header.readUInt32BE(20) }
  for (let at = 8; at + PNG_FRAMING <= source.size;) {
    const chunk = await source.read(at, 8)
    const length = chunk.readUInt32BE(0)
    const type = chunk.toString('latin1', 4, 8)
    // Checked before the type, so that even an `IEND` or `eXIf` must fit into the file whole.
    if (at + PNG_FRAMING + length > source.size) return undefined
    if (type === 'eXIf') return oriented(size, await exifOrientation(source, at + 8, length))
    if (type === 'IEND') return size
    at += PNG_FRAMING + length
  }
  return undefined
}

export function gifSize(header: Buffer): Size {
  return { width: header.readUInt16LE(6), height: header.readUInt16LE(8) }
}

export function webpSize(header: Buffer): Size | undefined {
  switch (header.toString('latin1', 12, 16)) {
    case 'VP8 ':
      // The low 14 bits hold the length; the two above them are a scaling hint.
      return { width: header.readUInt16LE(26) & 0x3fff, height: header.readUInt16LE(28) & 0x3fff }
    case 'VP8L': {
      const bits = header.readUInt32LE(21)
      // Both sides are stored less one in 14 bits each, so a stored 99 means 100.
      return { width: (bits & 0x3fff) + 1, height: ((bits >>> 14) & 0x3fff) + 1 }
    }
    case 'VP8X':
      return { width: header.readUIntLE(24, 3) + 1, height: header.readUIntLE(27, 3) + 1 }
    default:
      return undefined
  }
}

export async function jpegSize(source: ByteSource): Promise<Size | undefined> {
  let orientation: number | undefined
  // Starts after the two-byte start marker. Nine bytes reach just to the end of the width in a
  // frame header.
  for (let at = 2; at + 9 <= source.size;) {
    const segment = await source.read(at, 10)
    if (segment[0] !== 0xff) return undefined
    const marker = segment.readUInt8(1)
    if (marker === 0xff) {
      at += 1 // a fill byte
      continue
    }
    // The length counts its own two bytes but not the marker, hence the 2 added at each step.
    const length = segment.readUInt16BE(2)
    if (length < 2 || at + 2 + length > source.size) return undefined
    if (marker === JPEG_APP1 && length >= 8 && segment.toString('latin1', 4) === 'Exif\0\0') {
      // The 8 bytes left out are the length field and `Exif\0\0`. A later block without a valid
      // orientation keeps the earlier one.
      orientation = (await exifOrientation(source, at + 10, length - 8)) ?? orientation
    }
    if (marker >= 0xc0 && marker <= 0xcf && !JPEG_TABLE_MARKERS.includes(marker)) {
      return oriented({ width: segment.readUInt16BE(7), height: segment.readUInt16BE(5) }, orientation)
    }
    at += 2 + length
  }
  return undefined
}

/** Reads only the TIFF header and the first directory, however large the EXIF block is. */
async function exifOrientation(source: ByteSource, start: number, length: number) {
  if (length < 8) return undefined
  const header = await source.read(start, 8)
  const order = header.toString('latin1', 0, 2)
  if (order !== 'II' && order !== 'MM') return undefined
  const number = (bytes: Buffer, at: number, size: number) =>
    order === 'II' ? bytes.readUIntLE(at, size) : bytes.readUIntBE(at, size)

  const directory = number(header, 4, 4)
  // Offsets count from the TIFF header, whose 8 bytes the directory can't overlap.
  if (number(header, 2, 2) !== 42 || directory < 8 || directory + 2 > length) return undefined
  const entriesLength = number(await source.read(start + directory, 2), 0, 2) * EXIF_ENTRY_BYTES
  if (directory + 2 + entriesLength > length) return undefined

  const entries = await source.read(start + directory + 2, entriesLength)
  for (let at = 0; at < entriesLength; at += EXIF_ENTRY_BYTES) {
    const isOrientation =
      number(entries, at, 2) === EXIF_ORIENTATION_TAG &&
      number(entries, at + 2, 2) === EXIF_SHORT &&
      number(entries, at + 4, 4) === 1
    if (!isOrientation) continue
    // A short fills the first two bytes of the four-byte value field in either byte order.
    const orientation = number(entries, at + 8, 2)
    return orientation >= 1 && orientation <= 8 ? orientation : undefined
  }
  return undefined
}

/** Orientations 5 to 8 include a quarter turn. */
function oriented(size: Size, orientation = 1): Size {
  return orientation >= 5 ? { width: size.height, height: size.width } : size
}
