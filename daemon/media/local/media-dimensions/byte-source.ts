import { closeSync, open, read } from 'node:fs'
import { promisify } from 'node:util'

/** One system call covers the headers of most files, and many chunks of a PNG. */
const WINDOW_BYTES = 256 * 1024
/** The window of the last file for the next one: new memory of this size costs more than reading into it. */
let spareWindow: Buffer | undefined

// Plain descriptors: for a few reads a `FileHandle` costs more than the reads do.
const openFile = promisify(open)
const readAt = promisify(read)

export interface ByteSource {
  size: number
  /** Gives fewer bytes at the end. They are valid until the next call. */
  read(position: number, length: number): Buffer | Promise<Buffer>
}

export function bufferSource(bytes: Buffer): ByteSource {
  return { size: bytes.length, read: (position, length) => bytes.subarray(position, position + length) }
}

export async function openFileSource(path: string, size: number): Promise<ByteSource & Disposable> {
  const descriptor = await openFile(path, 'r')
  let start = 0
  let cached: Buffer = Buffer.alloc(0)
  let window = spareWindow ?? Buffer.allocUnsafeSlow(WINDOW_BYTES)
  spareWindow = undefined
  const readWindow = async (position: number, length: number) => {
    if (length > window.length) window = Buffer.allocUnsafeSlow(length)
    const { bytesRead } = await readAt(descriptor, window, 0, window.length, position)
    start = position
    cached = window.subarray(0, bytesRead)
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
    [Symbol.dispose]() {
      closeSync(descriptor)
      spareWindow = window
    },
  }
}
