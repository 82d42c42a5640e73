import { sniffImageType } from '#shared/core/image-type.ts'
import { readFileStart } from '../../core/files/file-start.ts'
import { loadSharp } from '../../core/image-library.ts'

const TILE_PIXELS = 320
/** An image this small that fits a tile is its own thumbnail. */
const SMALL_FILE = 32 * 1024
const PNG_PREFIX = 32 * 1024
const SIGNATURE = 12
const MAX_INPUT_PIXELS = 64 * 1024 * 1024

/** A small WebP picture for a file tile, or `undefined` when the file itself is to be shown. */
export async function workspaceImageThumbnail(
  path: string,
  contentType: string,
  size: number,
  signal: AbortSignal,
): Promise<Buffer | undefined> {
  if (!['image/jpeg', 'image/png', 'image/webp'].includes(contentType)) return undefined
  const isPng = contentType === 'image/png'
  const start = await readFileStart(path, isPng ? PNG_PREFIX : SIGNATURE)
  if (sniffImageType(start) !== contentType || (isPng && !isStaticPng(start))) return undefined
  signal.throwIfAborted()
  try {
    return await makeThumbnail(path, size, signal)
  } catch {
    signal.throwIfAborted()
    return undefined // the browser may still show what sharp can't read
  }
}

async function makeThumbnail(path: string, size: number, signal: AbortSignal) {
  const sharp = await loadSharp()
  const image = sharp(path, { limitInputPixels: MAX_INPUT_PIXELS })
  const { width, height, pages = 1 } = await image.metadata()
  if (pages > 1) return undefined
  const fits = width <= TILE_PIXELS && height <= TILE_PIXELS
  if (fits && size <= SMALL_FILE) return undefined

  signal.throwIfAborted()
  const thumbnail = await image
    .autoOrient()
    .resize(TILE_PIXELS, TILE_PIXELS, { fit: 'inside', withoutEnlargement: true })
    .webp({ quality: 80 })
    .toBuffer()
  return fits && thumbnail.length >= size ? undefined : thumbnail
}

/** Whether the image data comes before any animation chunk. False when the header is too long to tell. */
function isStaticPng(start: Buffer) {
  for (let chunk = 8; chunk + 8 <= start.length; chunk += 12 + start.readUInt32BE(chunk)) {
    const type = start.toString('latin1', chunk + 4, chunk + 8)
    if (type === 'acTL') return false
    if (type === 'IDAT') return true
  }
  return false
}
