import { constants } from 'node:fs'
import { chmod, copyFile, open, type FileHandle } from 'node:fs/promises'

/** A part of the file that players are told to skip. */
interface Blank {
  /** Where `header` goes: what tells players to skip the rest. */
  at: number
  header: Buffer
  /** The content, to be filled with zeros. */
  start: number
  end: number
}

/** MP4 boxes with what cameras and editors write, such as the place. */
const TEXT_BOXES = ['udta', 'meta', 'uuid']
const SKIPPED_BOX = Buffer.from('free')

export const WEBM_START = 0x1a45dfa3
const WEBM_SEGMENT = 0x18538067
const WEBM_TAGS = 0x1254c367
const WEBM_SKIPPED = 0xec

/**
 * Copies a video without its camera's texts, which keep their length, since the file holds the places of its frames.
 * Without any it makes no copy and returns false.
 */
export async function copyWithoutVideoMetadata(source: string, copy: string): Promise<boolean> {
  const video = await open(source)
  let blanks: Blank[]
  try {
    const { size } = await video.stat()
    const start = (await video.read(Buffer.alloc(4), 0, 4, 0)).buffer.readUInt32BE()
    blanks = await Array.fromAsync(start === WEBM_START ? webmTags(video, 0, size) : mp4Texts(video, 0, size))
  } finally {
    await video.close()
  }
  if (blanks.length === 0) return false

  await copyFile(source, copy, constants.COPYFILE_FICLONE)
  await chmod(copy, 0o600) // the game's own file may be read-only
  const stripped = await open(copy, 'r+')
  try {
    for (const { at, header, start, end } of blanks) {
      await stripped.write(header, 0, header.length, at)
      await stripped.write(Buffer.alloc(end - start), 0, end - start, start)
    }
  } finally {
    await stripped.close()
  }
  return true
}

/** Ends at a box that is cut off. */
async function* mp4Texts(file: FileHandle, from: number, to: number): AsyncGenerator<Blank> {
  const header = Buffer.alloc(16)
  for (let at = from; at + 8 <= to;) {
    await file.read(header, 0, 16, at)
    const short = header.readUInt32BE(0)
    const length = short === 1 ? Number(header.readBigUInt64BE(8)) : short || to - at
    const end = at + length
    if (length < 8 || end > to) return
    const type = header.toString('latin1', 4, 8)
    const start = at + (short === 1 ? 16 : 8)
    if (TEXT_BOXES.includes(type)) yield { at: at + 4, header: SKIPPED_BOX, start, end }
    if (type === 'moov') yield* mp4Texts(file, start, end)
    at = end
  }
}

/** Ends at an element that is cut off, or whose length was unknown when it was written. */
async function* webmTags(file: FileHandle, from: number, to: number): AsyncGenerator<Blank> {
  const bytes = Buffer.alloc(12)
  for (let at = from; at + 2 <= to;) {
    await file.read(bytes.fill(0), 0, 12, at)
    const idLength = Math.clz32(bytes[0]!) - 23
    const sizeLength = Math.clz32(bytes[idLength]!) - 23
    if (idLength > 4 || sizeLength > 8) return
    const id = bytes.readUIntBE(0, idLength)
    const size = bytes.subarray(idLength, idLength + sizeLength)
    size[0]! &= 0xff >> sizeLength
    const start = at + idLength + sizeLength
    const length = Number(`0x${size.toString('hex')}`)
    const end = length === 2 ** (7 * sizeLength) - 1 ? Infinity : start + length
    if (id === WEBM_SEGMENT) yield* webmTags(file, start, Math.min(end, to))
    if (end > to) return
    if (id === WEBM_TAGS && end - at > 9)
      yield { at, header: skippedElement(end - at - 9), start: at + 9, end }
    at = end
  }
}

function skippedElement(length: number) {
  const header = Buffer.alloc(9)
  header.writeBigUInt64BE((1n << 56n) | BigInt(length), 1)
  header[0] = WEBM_SKIPPED
  return header
}
