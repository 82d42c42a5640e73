import { zipBuffers } from '../../core/files/zip-buffers.ts'
import { checkOutputBytes, totalBytes, type MediaOutput } from './media-limits.ts'

/** One ZIP archive in memory, with an entry for each output. */
export async function zipMediaOutputs(outputs: readonly MediaOutput[]): Promise<Buffer> {
  checkOutputBytes(totalBytes(outputs))
  const archive = await zipBuffers(outputs.map(({ name, bytes }) => ({ name, bytes })))
  checkOutputBytes(archive.length)
  return archive
}
