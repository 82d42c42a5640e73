import { createHash } from 'node:crypto'
import { mkdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { ImageContent } from '@earendil-works/pi-ai'
import { sniffImageType } from '#shared/core/image-type.ts'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { ifMissing } from '../../core/files/if-missing.ts'
import { loadSharp } from '../../core/image-library.ts'

/** Shorter images aren't worth encoding again. */
const MAX_UNCHANGED_LENGTH = 256 * 1024
const QUALITY = 80
/** Part of the file names: another encoding takes another tag. */
const ENCODING = 'jpeg-80-v1:'

/**
 * A smaller JPEG of a large PNG, cached in a folder. Returns the image itself when it has transparency or the JPEG
 * saves nothing.
 */
export async function imagePreview(
  image: ImageContent,
  folder: string,
  mayLoseAlpha: boolean,
): Promise<ImageContent> {
  if (image.mimeType !== 'image/png' || image.data.length <= MAX_UNCHANGED_LENGTH) return image
  const png = Buffer.from(image.data, 'base64')
  if (!mayLoseAlpha && !isOpaquePng(png)) return image

  const name = createHash('sha256').update(ENCODING).update(image.data).digest('hex')
  const path = join(folder, `${name}.jpg`)
  const jpeg = (await readCached(path)) ?? (await encode(png, path))
  return jpeg ? { type: 'image', mimeType: 'image/jpeg', data: jpeg.toString('base64') } : image
}

async function readCached(path: string): Promise<Buffer | undefined> {
  return readFile(path).catch(ifMissing(undefined))
}

async function encode(png: Buffer, path: string): Promise<Buffer | undefined> {
  const sharp = await loadSharp()
  const jpeg = await sharp(png)
    .jpeg({ quality: QUALITY })
    .toBuffer()
    .catch(() => undefined)
  if (!jpeg || jpeg.length >= png.length) return undefined
  await mkdir(join(path, '..'), { recursive: true, mode: 0o700 })
  await writeFileAtomic(path, jpeg)
  return jpeg
}

const HEADER_LENGTH = 33
const SIGNATURE_LENGTH = 8
const COLOR_TYPE_AT = 25
/** Greyscale, truecolour and indexed; the others carry alpha. */
const OPAQUE_COLOR_TYPES = new Set([0, 2, 3])

/** Whether a PNG can become a JPEG without losing transparency. */
export function isOpaquePng(bytes: Buffer): boolean {
  if (bytes.length < HEADER_LENGTH || sniffImageType(bytes) !== 'image/png') return false
  if (chunkType(bytes, SIGNATURE_LENGTH) !== 'IHDR' || !OPAQUE_COLOR_TYPES.has(bytes[COLOR_TYPE_AT]!))
    return false
  for (let at = SIGNATURE_LENGTH; at + 12 <= bytes.length;) {
    const end = at + bytes.readUInt32BE(at) + 12
    const type = chunkType(bytes, at)
    if (end > bytes.length || type === 'tRNS') return false
    if (type === 'IDAT') return true
    at = end
  }
  return false
}

function chunkType(bytes: Buffer, chunk: number) {
  return bytes.toString('latin1', chunk + 4, chunk + 8)
}
