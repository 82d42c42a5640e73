import { constants, fstatSync } from 'node:fs'
import { open } from 'node:fs/promises'

export class FileTooLargeError extends Error {}
/** The path names a folder, a pipe or a device. */
export class NotAFileError extends Error {}

const MAX_TEXT_BYTES = 64 * 1024 * 1024

/** The text of a file in a project's folder, where anything may lie: a link to a device would have no end. */
export async function readProjectText(path: string): Promise<string> {
  return (await readFileBounded(path, MAX_TEXT_BYTES)).toString()
}

/** Reads a regular file of at most `maxBytes`; the size is bounded while reading too, since a file can grow meanwhile. */
export async function readFileBounded(
  path: string,
  maxBytes: number,
  { followLinks = true } = {},
): Promise<Buffer> {
  const flags =
    constants.O_RDONLY | (constants.O_NONBLOCK ?? 0) | (followLinks ? 0 : (constants.O_NOFOLLOW ?? 0))
  const file = await open(path, flags)
  try {
    const status = fstatSync(file.fd) // answered from memory, where a promise would take ten times as long
    if (!status.isFile()) throw new NotAFileError(`${path} is not a file`)
    if (status.size > maxBytes) throw new FileTooLargeError(`${path} is larger than ${maxBytes} bytes`)
    const chunks: Buffer[] = []
    let length = 0
    while (length <= maxBytes) {
      // Sized for the file: a megabyte for every small read keeps the garbage collector busy.
      const wanted = Math.min(maxBytes + 1 - length, Math.max(status.size - length + 1, 16 * 1024), 1 << 20)
      const { bytesRead, buffer } = await file.read(Buffer.allocUnsafe(wanted))
      if (bytesRead > 0) chunks.push(buffer.subarray(0, bytesRead))
      length += bytesRead
      // A short read at the known size is the end, which spares small files a second read. Files of /proc have no size.
      const isEnd = bytesRead === 0 || (bytesRead < wanted && length >= status.size && status.size > 0)
      if (isEnd) return chunks.length === 1 ? chunks[0]! : Buffer.concat(chunks, length)
    }
    throw new FileTooLargeError(`${path} is larger than ${maxBytes} bytes`)
  } finally {
    await file.close()
  }
}
