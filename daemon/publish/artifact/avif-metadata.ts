interface Box {
  type: string
  /** Of its content. */
  start: number
  end: number
}

/** An offset of 0 and an empty TIFF directory: some decoders refuse a picture whose Exif isn't valid. */
const EMPTY_EXIF = Buffer.from('\0\0\0\0MM\0*\0\0\0\x08\0\0\0\0\0\0', 'latin1')

/**
 * The AVIF with blanked Exif and XMP. They keep their length, since the file holds the places of all that follows.
 * Returns `avif` itself when it is damaged or has none.
 */
export function stripPublishAvifMetadata(avif: Buffer): Buffer {
  try {
    const meta = boxes(avif, 0, avif.length).find(({ type }) => type === 'meta')
    if (!meta) return avif
    const inner = boxes(avif, meta.start + 4, meta.end)
    const find = (wanted: string) => inner.find(({ type }) => type === wanted)
    const [items, places] = [find('iinf'), find('iloc')]
    const metadata = items ? metadataItems(avif, items) : new Map<number, string>()
    if (!places || metadata.size === 0) return avif

    const result = Buffer.from(avif)
    for (const { id, start, end } of extents(avif, places, find('idat')?.start ?? 0)) {
      if (!metadata.has(id)) continue
      if (end > avif.length) return avif
      result.fill(0, start, end)
      if (metadata.get(id) === 'Exif' && end - start >= EMPTY_EXIF.length) EMPTY_EXIF.copy(result, start)
    }
    return result
  } catch (error) {
    if (error instanceof RangeError) return avif // it is cut off
    throw error
  }
}

function boxes(file: Buffer, from: number, to: number): Box[] {
  const found: Box[] = []
  for (let at = from; at + 8 <= to;) {
    const short = file.readUInt32BE(at)
    const length = short === 1 ? Number(file.readBigUInt64BE(at + 8)) : short || to - at
    const end = at + length
    if (length < 8 || end > to) throw new RangeError('A box is cut off')
    found.push({ type: file.toString('latin1', at + 4, at + 8), start: at + (short === 1 ? 16 : 8), end })
    at = end
  }
  return found
}

/** The types of the items that are no pictures, by their ids. */
function metadataItems(file: Buffer, { start, end }: Box) {
  const entries = boxes(file, start + (file[start] === 0 ? 6 : 8), end)
  const items = entries.map((entry): [number, string] => {
    const idBytes = file[entry.start] === 2 ? 2 : 4
    const typeAt = entry.start + 4 + idBytes + 2
    return [file.readUIntBE(entry.start + 4, idBytes), file.toString('latin1', typeAt, typeAt + 4)]
  })
  return new Map(items.filter(([, type]) => type === 'Exif' || type === 'mime'))
}

/** Where the items' data lies in the file. */
function* extents(file: Buffer, { start }: Box, dataStart: number) {
  let at = start + 4
  const read = (bytes: number) => {
    const value = bytes === 8 ? Number(file.readBigUInt64BE(at)) : bytes ? file.readUIntBE(at, bytes) : 0
    at += bytes
    return value
  }
  const version = file[start]!
  const sizes = read(2)
  const [offsetBytes, lengthBytes, baseBytes] = [sizes >> 12, (sizes >> 8) & 15, (sizes >> 4) & 15]
  const indexBytes = version > 0 ? sizes & 15 : 0
  for (let left = read(version < 2 ? 2 : 4); left > 0; left--) {
    const id = read(version < 2 ? 2 : 4)
    const isInData = version > 0 && (read(2) & 15) === 1
    read(2) // the data reference
    const base = read(baseBytes) + (isInData ? dataStart : 0)
    for (let count = read(2); count > 0; count--) {
      read(indexBytes)
      const from = base + read(offsetBytes)
      yield { id, start: from, end: from + read(lengthBytes) }
    }
  }
}
