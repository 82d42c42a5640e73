/*
 * Finds a movie's display size by walking its nested boxes, so that only headers are read. Each
 * span that `findBox` returns bounds the next search, from `moov` through `trak` to `tkhd`, until
 * `trackSize` yields a size that isn't zero.
 */
import type { Size } from '../image-input.ts'
import type { ByteSource } from './byte-source.ts'

/** 1 in 16.16 fixed point. */
const ONE = 65_536

interface Span {
  start: number
  end: number
}

/** The display size of the first track that has one; a sound track has none. */
export async function mp4Size(source: ByteSource): Promise<Size | undefined> {
  const movie = await findBox(source, 'moov', { start: 0, end: source.size })
  if (!movie) return undefined

  let track = await findBox(source, 'trak', movie)
  while (track) {
    const header = await findBox(source, 'tkhd', track)
    const size = header && (await trackSize(source, header))
    if (size) return size
    track = await findBox(source, 'trak', { start: track.end, end: movie.end })
  }
  return undefined
}

/** The body of the first box of a type among the siblings in `parent`. */
async function findBox(source: ByteSource, type: string, parent: Span): Promise<Span | undefined> {
  for (let at = parent.start; at + 8 <= parent.end;) {
    const header = await source.read(at, 16)
    const stated = header.readUInt32BE(0)
    const headerLength = stated === 1 ? 16 : 8
    // A stated size of 1 defers to the 64-bit field, and 0 means that the box runs to its parent's
    // end.
    const size = stated === 1 ? Number(header.readBigUInt64BE(8)) : stated || parent.end - at
    if (size < headerLength) return undefined
    if (header.toString('latin1', 4, 8) === type) {
      return { start: at + headerLength, end: Math.min(at + size, parent.end) }
    }
    at += size
  }
  return undefined
}

async function trackSize(source: ByteSource, { start }: Span) {
  const [version] = await source.read(start, 1)
  // Version 1 stores times and duration in 64 bits, which moves the matrix 12 bytes on.
  const matrix = await source.read(start + (version === 1 ? 52 : 40), 44)
  const width = Math.round(matrix.readUInt32BE(36) / ONE)
  const height = Math.round(matrix.readUInt32BE(40) / ONE)
  if (width === 0 || height === 0) return undefined
  // With 0 first and ±65,536 second, a stored 1920x1080 is shown as 1080x1920.
  const isQuarterTurn = matrix.readInt32BE(0) === 0 && Math.abs(matrix.readInt32BE(4)) === ONE
  return isQuarterTurn ? { width: height, height: width } : { width, height }
}
