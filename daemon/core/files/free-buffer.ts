/**
 * Returns a large buffer's memory now, where the garbage collector would let tens of megabytes pile up first. The
 * buffer, and every other view of its memory, is empty afterwards.
 */
export function freeBuffer({ buffer }: Buffer) {
  // Small buffers share Node's pool with others.
  if (buffer instanceof ArrayBuffer && buffer.byteLength > Buffer.poolSize) buffer.transfer(0)
}
