import { closeSync, open, read } from 'node:fs'
import { promisify } from 'node:util'

/** One system call covers the headers of most files, and many chunks of a PNG. */
const WINDOW_BYTES = 64 * 1024

// Plain descriptors: for a few reads a `FileHandle` costs more than the reads do.
const openFile = promisify(open)
const readAt = promisify(read)

export interface ByteSource {
  size: number
  /** Gives fewer bytes at the end. */
  read(position: number, length: number): Buffer | Promise<Buffer>
}

export function bufferSource(bytes: Buffer): ByteSource {
  return { size: bytes.length, read: (position, length) => bytes.subarray(position, position + length) }
}

export async function openFileSource(path: string, size: number): Promise<ByteSource & Disposable> {
  const descriptor = await openFile(path, 'r')
  let start = 0
  let cached: Buffer = Buffer.alloc(0)
  const readWindow = async (position: number, length: number) => {
    const buffer = Buffer.allocUnsafe(Math.max(length, Math.min(WINDOW_BYTES, size - position)))
    const { bytesRead } = await readAt(descriptor, buffer, 0, buffer.length, position)
    start = position
    cached = buffer.subarray(0, bytesRead)
    return cached.subarray(0, length)
  }
  return {
    size,
    read(position, length) {
      const isCached = position >= start && position + length <= start + cached.length
      return isCached
        ? cached.subarray(position - start, position - start + length)
        : readWindow(position, length)
    },
    // Closing a read-only file doesn't wait for the disk; a trip through the thread pool would cost more.
    [Symbol.dispose]: () => closeSync(descriptor),
  }
}
