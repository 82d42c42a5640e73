import { stat } from 'node:fs/promises'
import type { Size } from '../image-input.ts'
import { bufferSource, openFileSource, type ByteSource } from './byte-source.ts'
import { mp4Size } from './mp4.ts'
import { gifSize, jpegSize, pngSize, webpSize } from './pictures.ts'

const HEADER_BYTES = 64
const MP4_FIRST_BOXES = ['ftyp', 'moov', 'mdat', 'free', 'wide']

const cache = new Map<string, { key: string; dimensions: Size | undefined }>()

/** The display size of a picture or video, by its signature. Never throws: anything unreadable gives `undefined`. */
export async function readMediaDimensions(path: string): Promise<Size | undefined> {
  try {
    const status = await stat(path)
    if (!status.isFile()) return undefined // opening a pipe would block
    const key = `${status.size}:${status.mtimeMs}`
    const known = cache.get(path)
    if (known?.key === key) return known.dimensions

    using source = await openFileSource(path, status.size)
    const dimensions = await dimensionsOf(source)
    cache.set(path, { key, dimensions })
    return dimensions
  } catch {
    return undefined
  }
}

/** Like `readMediaDimensions`, for a file that is in memory. */
export function dimensionsOfBytes(bytes: Buffer): Promise<Size | undefined> {
  return dimensionsOf(bufferSource(bytes))
}

async function dimensionsOf(source: ByteSource) {
  try {
    const size = await sizeByFormat(source, await source.read(0, HEADER_BYTES))
    return size && size.width > 0 && size.height > 0 ? size : undefined
  } catch (error) {
    if (error instanceof RangeError) return undefined // a field lies past the end of a truncated file
    throw error
  }
}

function sizeByFormat(source: ByteSource, header: Buffer) {
  const text = header.toString('latin1')
  if (text.startsWith('\x89PNG\r\n\x1A\n') && text.startsWith('IHDR', 12)) return pngSize(source, header)
  if (text.startsWith('GIF')) return gifSize(header)
  if (text.startsWith('RIFF') && text.startsWith('WEBP', 8)) return webpSize(header)
  if (text.startsWith('\xFF\xD8')) return jpegSize(source)
  return MP4_FIRST_BOXES.includes(text.slice(4, 8)) ? mp4Size(source) : undefined
}
