import { buffer } from 'node:stream/consumers'
import type { Options } from 'yazl'

interface BufferEntry extends Partial<Options> {
  /** With "/" between folders. */
  name: string
  bytes: Buffer
}

/** A small ZIP archive in memory. `ZipWriter` writes large ones to a file. */
export async function zipBuffers(entries: Iterable<BufferEntry>): Promise<Buffer> {
  const { ZipFile } = await import('yazl')
  const zip = new ZipFile()
  for (const { name, bytes, ...options } of entries) zip.addBuffer(bytes, name, options)
  zip.end()
  return await buffer(zip.outputStream)
}
