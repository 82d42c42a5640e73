import { checkOutputBytes, totalBytes, type MediaOutput } from './media-limits.ts'

/** One ZIP archive in memory, with an entry for each output. */
export async function zipMediaOutputs(outputs: readonly MediaOutput[]): Promise<Buffer> {
  checkOutputBytes(totalBytes(outputs))
  const { ZipFile } = await import('yazl')
  const zip = new ZipFile()
  for (const { name, bytes } of outputs) zip.addBuffer(bytes, name)
  zip.end()

  const chunks: Buffer[] = []
  let length = 0
  for await (const chunk of zip.outputStream as AsyncIterable<Buffer>) {
    length += chunk.length
    checkOutputBytes(length)
    chunks.push(chunk)
  }
  return Buffer.concat(chunks, length)
}
