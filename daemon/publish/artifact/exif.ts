const ORIENTATION_TAG = 0x0112
const UPRIGHT = 1

/** TIFF data that says how a picture is rotated and nothing else. `undefined` for an upright one. */
export function rotationOnly(tiff: Buffer): Buffer | undefined {
  const orientation = readOrientation(tiff)
  if (orientation === undefined || orientation === UPRIGHT) return undefined
  const rotation = Buffer.alloc(26)
  rotation.write('MM\0*', 'latin1')
  rotation.writeUInt32BE(8, 4) // the directory follows the header
  rotation.writeUInt16BE(1, 8) // one entry
  rotation.writeUInt16BE(ORIENTATION_TAG, 10)
  rotation.writeUInt16BE(3, 12) // of the type SHORT
  rotation.writeUInt32BE(1, 14) // with one value
  rotation.writeUInt16BE(orientation, 18)
  return rotation
}

/** Reads the first image directory. */
function readOrientation(tiff: Buffer): number | undefined {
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
