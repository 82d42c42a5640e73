import { pipeline } from 'node:stream/promises'
import { crc32, createDeflate, createInflate } from 'node:zlib'
import { sniffImageType } from '#shared/core/image-type.ts'
import { freeBuffer } from '../../core/files/free-buffer.ts'
import { rotationOnly } from './exif.ts'

/** The largest PNG file that is recompressed, and the most that its image data may inflate to. */
export const MAX_IMAGE_BYTES = 64 * 1024 * 1024
const SIGNATURE_BYTES = 8
/** A chunk's length, type and CRC. */
const FRAME_BYTES = 12
/** Texts include XMP, and what some programs write in place of Exif. */
const METADATA = ['eXIf', 'iTXt', 'tEXt', 'zTXt']
const STREAM_BLOCK = 128 * 1024

interface Chunk {
  type: string
  /** With its frame. */
  bytes: Buffer
}

/** The same image with its data deflated at the best level. Returns `png` itself when it is damaged or no larger. */
export async function compressPublishPng(png: Buffer): Promise<Buffer> {
  const chunks = sniffImageType(png) === 'image/png' ? readChunks(png) : undefined
  if (chunks?.at(-1)?.type !== 'IEND') return png
  const imageChunks = chunks.filter(({ type }) => type === 'IDAT')
  if (imageChunks.length === 0) return png

  const data = await deflateAgain(imageChunks.map(({ bytes }) => bytes.subarray(8, -4))).catch(
    () => undefined,
  )
  if (!data) return png
  const parts = chunks.flatMap((chunk) => {
    if (chunk.type !== 'IDAT') return [chunk.bytes]
    return chunk === imageChunks[0] ? framed('IDAT', data) : []
  })
  const isShorter = SIGNATURE_BYTES + totalLength(parts) < png.length
  const result = isShorter ? Buffer.concat([png.subarray(0, SIGNATURE_BYTES), ...parts]) : png
  data.forEach(freeBuffer)
  return result
}

/** The PNG without Exif and texts, but with its rotation. Returns `png` itself when it is damaged or has none. */
export function stripPublishPngMetadata(png: Buffer): Buffer {
  const chunks = sniffImageType(png) === 'image/png' ? readChunks(png) : undefined
  if (!chunks?.some(({ type }) => METADATA.includes(type))) return png
  const kept = chunks.flatMap(({ type, bytes }) => {
    if (!METADATA.includes(type)) return [bytes]
    const rotation = type === 'eXIf' ? rotationOnly(bytes.subarray(8, -4)) : undefined
    return rotation ? framed('eXIf', [rotation]) : []
  })
  return Buffer.concat([png.subarray(0, SIGNATURE_BYTES), ...kept])
}

/** `undefined` when a chunk is cut off or fails its CRC. */
function readChunks(png: Buffer): Chunk[] | undefined {
  const chunks: Chunk[] = []
  for (let start = SIGNATURE_BYTES; start < png.length;) {
    if (start + FRAME_BYTES > png.length) return undefined
    const end = start + FRAME_BYTES + png.readUInt32BE(start)
    if (end > png.length || crc32(png.subarray(start + 4, end - 4)) !== png.readUInt32BE(end - 4))
      return undefined
    chunks.push({ type: png.toString('latin1', start + 4, start + 8), bytes: png.subarray(start, end) })
    start = end
  }
  return chunks
}

/** Streams, so that the inflated pixels are never in memory at once. zlib does the work off the event loop. */
async function deflateAgain(data: Buffer[]): Promise<Buffer[]> {
  return pipeline(
    data,
    createInflate({ chunkSize: STREAM_BLOCK }),
    async function* (blocks: AsyncIterable<Buffer>) {
      let inflated = 0
      for await (const block of blocks) {
        inflated += block.length
        if (inflated > MAX_IMAGE_BYTES) throw new RangeError('The image data is too large')
        yield block
      }
    },
    createDeflate({ level: 9, chunkSize: STREAM_BLOCK }),
    (blocks: AsyncIterable<Buffer>) => Array.fromAsync(blocks),
  )
}

function framed(name: string, data: Buffer[]): Buffer[] {
  const type = Buffer.from(name)
  const checksum = data.reduce((value, block) => crc32(block, value), crc32(type))
  return [uint32(totalLength(data)), type, ...data, uint32(checksum)]
}

function uint32(value: number) {
  const bytes = Buffer.alloc(4)
  bytes.writeUInt32BE(value)
  return bytes
}

function totalLength(parts: Buffer[]) {
  return parts.reduce((sum, { length }) => sum + length, 0)
}
