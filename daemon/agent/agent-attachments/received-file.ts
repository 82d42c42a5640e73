/*
 * Streams an upload to disk while counting its bytes and keeping the first few for type detection.
 * A failure rejects the call and can leave a partial file behind, which the caller has to delete.
 */
import { createWriteStream } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { dirname } from 'node:path'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { MAX_ATTACHMENT_BYTES } from '#shared/core/file-transfer.ts'
import { sizeText } from '#shared/core/limit-text.ts'
import { AgentAttachmentError } from './attachment-error.ts'

/** Enough to tell a file's type. */
export const START_BYTES = 16

/** Writes an upload to a new file, and stops it once it is too large. */
export async function receiveFile(
  contents: Buffer | Readable,
  path: string,
): Promise<{ size: number; start: Buffer }> {
  await mkdir(dirname(path), { recursive: true })
  let size = 0
  let start = Buffer.alloc(0)
  // The array makes the buffer arrive as a single chunk.
  const source = Buffer.isBuffer(contents) ? Readable.from([contents]) : contents
  await pipeline(
    source,
    async function* (chunks: AsyncIterable<Buffer>) {
      for await (const chunk of chunks) {
        size += chunk.length
        if (size > MAX_ATTACHMENT_BYTES)
          throw new AgentAttachmentError(`An attachment cannot exceed ${sizeText(MAX_ATTACHMENT_BYTES)}`, 413)
        // Chunks may be shorter than 16 bytes: after one of 10, the next gives 6.
        if (start.length < START_BYTES)
          start = Buffer.concat([start, chunk.subarray(0, START_BYTES - start.length)])
        yield chunk
      }
    },
    createWriteStream(path, { flags: 'wx' }),
  )
  // Known only once the stream has ended.
  if (size === 0) throw new AgentAttachmentError('Attachment is empty')
  return { size, start }
}
