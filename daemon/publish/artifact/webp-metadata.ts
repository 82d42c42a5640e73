import { sniffImageType } from '#shared/core/image-type.ts'
import { rotationOnly } from './exif.ts'

const HEADER_BYTES = 12
const EXIF_FLAG = 0x08
const XMP_FLAG = 0x04

/** The WebP without Exif and XMP, but with its rotation. Returns `webp` itself when it is damaged or has none. */
export function stripPublishWebpMetadata(webp: Buffer): Buffer {
  if (sniffImageType(webp) !== 'image/webp') return webp
  const kept: Buffer[] = []
  let rotation: Buffer | undefined
  let hasMetadata = false
  for (let start = HEADER_BYTES; start < webp.length;) {
    if (start + 8 > webp.length) return webp
    const type = webp.toString('latin1', start, start + 4)
    const length = webp.readUInt32LE(start + 4)
    const end = start + 8 + length + (length % 2)
    if (end > webp.length) return webp
    if (type === 'EXIF') rotation = rotationOnly(withoutPrefix(webp.subarray(start + 8, start + 8 + length)))
    if (type === 'EXIF' || type === 'XMP ') hasMetadata = true
    else kept.push(Buffer.from(webp.subarray(start, end)))
    start = end
  }
  if (!hasMetadata) return webp

  const [extended] = kept
  if (extended?.toString('latin1', 0, 4) === 'VP8X')
    extended[8] = (extended[8]! & ~(EXIF_FLAG | XMP_FLAG)) | (rotation ? EXIF_FLAG : 0)
  if (rotation) kept.push(Buffer.from('EXIF'), uint32(rotation.length), rotation)
  const body = Buffer.concat([Buffer.from('WEBP'), ...kept])
  return Buffer.concat([Buffer.from('RIFF'), uint32(body.length), body])
}

/** Some programs write the data as it stands in a JPEG. */
function withoutPrefix(exif: Buffer) {
  return exif.toString('latin1', 0, 6) === 'Exif\0\0' ? exif.subarray(6) : exif
}

function uint32(value: number) {
  const bytes = Buffer.alloc(4)
  bytes.writeUInt32LE(value)
  return bytes
}
