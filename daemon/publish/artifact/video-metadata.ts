import { constants } from 'node:fs'
import { copyFile, open, type FileHandle } from 'node:fs/promises'

interface Box {
  type: string
  typeAt: number
  /** Of its content. */
  start: number
  end: number
}

/** A box with the texts that cameras write, such as the place. */
const TEXT_BOXES = ['udta', 'meta']
/** Players skip a box of this type. */
const SKIPPED = 'free'

/**
 * Copies an MP4 or QuickTime video without its camera's texts, which keep their length, since the file holds the places
 * of its frames. Without any it makes no copy and returns false.
 */
export async function copyWithoutVideoMetadata(source: string, copy: string): Promise<boolean> {
  const video = await open(source)
  const found: Box[] = []
  try {
    const { size } = await video.stat()
    for await (const movie of boxes(video, 0, size)) {
      if (movie.type !== 'moov') continue
      for await (const box of boxes(video, movie.start, movie.end))
        if (TEXT_BOXES.includes(box.type)) found.push(box)
    }
  } finally {
    await video.close()
  }
  if (found.length === 0) return false

  await copyFile(source, copy, constants.COPYFILE_FICLONE)
  const stripped = await open(copy, 'r+')
  try {
    for (const { typeAt, start, end } of found) {
      await stripped.write(SKIPPED, typeAt)
      await stripped.write(Buffer.alloc(end - start), 0, end - start, start)
    }
  } finally {
    await stripped.close()
  }
  return true
}

/** Ends at a box that is cut off. */
async function* boxes(file: FileHandle, from: number, to: number): AsyncGenerator<Box> {
  const header = Buffer.alloc(16)
  for (let at = from; at + 8 <= to;) {
    await file.read(header, 0, 16, at)
    const short = header.readUInt32BE(0)
    const length = short === 1 ? Number(header.readBigUInt64BE(8)) : short || to - at
    const end = at + length
    if (length < 8 || end > to) return
    yield { type: header.toString('latin1', 4, 8), typeAt: at + 4, start: at + (short === 1 ? 16 : 8), end }
    at = end
  }
}
