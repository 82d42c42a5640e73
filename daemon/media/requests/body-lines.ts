const LINE_FEED = 0x0a

/**
 * Splits a body into lines as it streams in. Whole lines are decoded, so a character between two chunks stays whole,
 * and each byte is searched once, however long its line. Blank lines are skipped.
 */
export async function eachLine(chunks: AsyncIterable<Uint8Array>, handle: (line: string) => void) {
  let pending: Buffer[] = []
  const endLine = () => {
    const line = (pending.length === 1 ? pending[0]! : Buffer.concat(pending)).toString().trim()
    pending = []
    if (line) handle(line)
  }
  for await (const { buffer, byteOffset, length } of chunks) {
    let rest = Buffer.from(buffer, byteOffset, length)
    while (rest.length > 0) {
      const end = rest.indexOf(LINE_FEED)
      pending.push(end < 0 ? rest : rest.subarray(0, end))
      if (end < 0) break
      endLine()
      rest = rest.subarray(end + 1)
    }
  }
  endLine()
}

/** The chunks of a body, up to a size. Throws `tooLarge` beyond it, which cancels the rest. */
export async function* upTo(maxBytes: number, chunks: AsyncIterable<Uint8Array>, tooLarge: () => Error) {
  let size = 0
  for await (const chunk of chunks) {
    size += chunk.length
    if (size > maxBytes) throw tooLarge()
    yield chunk
  }
}
