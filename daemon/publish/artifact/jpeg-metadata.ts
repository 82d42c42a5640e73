const START_OF_IMAGE = 0xffd8
const START_OF_SCAN = 0xda
const APP1 = 0xe1
const APP13 = 0xed
const ORIENTATION_TAG = 0x0112
const UPRIGHT = 1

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
  let orientation = UPRIGHT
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
    if (metadata === EXIF) orientation = exifOrientation(payload.subarray(EXIF.prefix.length)) ?? orientation
    if (metadata) hasMetadata = true
    else kept.push(jpeg.subarray(start, end))
    start = end
  }
  if (!hasMetadata) return jpeg
  if (orientation !== UPRIGHT) kept.unshift(orientationSegment(orientation))
  return Buffer.concat([jpeg.subarray(0, 2), ...kept, jpeg.subarray(start)])
}

/** Reads the first image directory of the TIFF data. */
function exifOrientation(tiff: Buffer): number | undefined {
  const byteOrder = tiff.toString('latin1', 0, 2)
  if (byteOrder !== 'II' && byteOrder !== 'MM') return undefined
  const isLittleEndian = byteOrder === 'II'
  const view = new DataView(tiff.buffer, tiff.byteOffset, tiff.length)
  try {
    const directory = view.getUint32(4, isLittleEndian)
    const count = view.getUint16(directory, isLittleEndian)
    for (let index = 0; index < count; index++) {
      const entry = directory + 2 + index * 12
      if (view.getUint16(entry, isLittleEndian) !== ORIENTATION_TAG) continue
      const value = view.getUint16(entry + 8, isLittleEndian)
      return value >= 1 && value <= 8 ? value : undefined
    }
    return undefined
  } catch {
    return undefined // the directory is cut off
  }
}

/** An Exif segment with the orientation as its only entry. */
function orientationSegment(orientation: number): Buffer {
  const segment = Buffer.alloc(36)
  segment.set([0xff, APP1])
  segment.writeUInt16BE(34, 2) // the length after the marker
  segment.write(`${EXIF.prefix}MM\0*`, 4, 'latin1')
  segment.writeUInt32BE(8, 14) // the directory follows the header
  segment.writeUInt16BE(1, 18) // one entry
  segment.writeUInt16BE(ORIENTATION_TAG, 20)
  segment.writeUInt16BE(3, 22) // of the type SHORT
  segment.writeUInt32BE(1, 24) // with one value
  segment.writeUInt16BE(orientation, 28)
  return segment
}
