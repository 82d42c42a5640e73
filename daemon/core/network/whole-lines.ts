/** A picture as base64 fits into one line. */
const MAX_LINE_BYTES = 32 * 1024 * 1024
const [LINE_FEED, RETURN] = [10, 13]

/**
 * Passes a text stream on in whole lines, each changed by `change`. The providers' clients copy the line that they have
 * so far with every chunk, which blocks the event loop for a long one, and they would keep an endless one in memory.
 */
export function wholeLines(change: (lines: Buffer) => Uint8Array): TransformStream<Uint8Array, Uint8Array> {
  let begun: Uint8Array[] = []
  let length = 0
  return new TransformStream({
    transform(chunk, stream) {
      const end = Math.max(chunk.lastIndexOf(LINE_FEED), chunk.lastIndexOf(RETURN)) + 1
      if (end > 0) {
        stream.enqueue(change(Buffer.concat([...begun, chunk.subarray(0, end)])))
        begun = []
        length = 0
      }
      begun.push(chunk.subarray(end))
      length += chunk.length - end
      if (length > MAX_LINE_BYTES) stream.error(new Error('The provider sent a line of over 32 MiB'))
    },
    flush(stream) {
      if (length > 0) stream.enqueue(change(Buffer.concat(begun)))
    },
  })
}
