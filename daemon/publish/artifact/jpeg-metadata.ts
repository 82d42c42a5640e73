import { rotationOnly } from './exif.ts'

const START_OF_IMAGE = 0xffd8
const START_OF_SCAN = 0xda
const APP1 = 0xe1
const APP13 = 0xed

const EXIF = { marker: APP1, prefix: 'Exif\0\0' }
/** The segments that can tell where, when and by whom a photo was taken. */
const JPEG_METADATA = [
  EXIF,
  { marker: APP1, prefix: 'http://ns.adobe.com/xap/1.0/' },
  { marker: APP1, prefix: 'http://ns.adobe.com/xmp/extension/' },
  { marker: APP13, prefix: 'Photoshop 3.0\0' },
]

/** The JPEG without Exif, XMP and IPTC, but with its rotation. Returns `jpeg` itself when it is damaged or has none. */
export function stripPublishJpegMetadata(jpeg: Buffer): Buffer {
  if (jpeg.length < 4 || jpeg.readUInt16BE(0) !== START_OF_IMAGE) return jpeg
  const kept: Buffer[] = []
  let rotation: Buffer | undefined
  let hasMetadata = false
  let start = 2
  for (;;) {
    while (jpeg[start] === 0xff && jpeg[start + 1] === 0xff) start++ // fill bytes
    if (start + 4 > jpeg.length || jpeg[start] !== 0xff) return jpeg
    const marker = jpeg[start + 1]
    if (marker === START_OF_SCAN) break

    const end = start + 2 + jpeg.readUInt16BE(start + 2)
    if (end > jpeg.length) return jpeg
    const payload = jpeg.subarray(start + 4, end)
    const metadata = JPEG_METADATA.find(
      (kind) => kind.marker === marker && payload.toString('latin1', 0, kind.prefix.length) === kind.prefix,
    )
    if (metadata === EXIF) rotation = rotationOnly(payload.subarray(EXIF.prefix.length)) ?? rotation
    if (metadata) hasMetadata = true
    else kept.push(jpeg.subarray(start, end))
    start = end
  }
  if (!hasMetadata) return jpeg
  if (rotation) kept.unshift(exifSegment(rotation))
  return Buffer.concat([jpeg.subarray(0, 2), ...kept, jpeg.subarray(start)])
}

function exifSegment(tiff: Buffer): Buffer {
  const head = Buffer.of(0xff, APP1, 0, 2 + EXIF.prefix.length + tiff.length)
  return Buffer.concat([head, Buffer.from(EXIF.prefix), tiff])
}
