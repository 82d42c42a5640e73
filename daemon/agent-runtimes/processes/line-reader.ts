const LF = 10
const CR = 13

/** What a tool may send without a line break, or as one event, before it is stopped. */
export const MAX_LINE_BYTES = 256 * 1024 * 1024

/**
 * Splits UTF-8 output into lines at LF, CR or CR LF. `node:readline` also splits at U+2028, which JSON allows inside a
 * string.
 */
export class LineReader {
  readonly #onLine: (line: string) => void
  #pending: Uint8Array[] = []
  #pendingBytes = 0
  #endedWithCr = false

  constructor(onLine: (line: string) => void) {
    this.#onLine = onLine
  }

  /** The size of the unfinished line. */
  get pendingBytes(): number {
    return this.#pendingBytes
  }

  push(bytes: Uint8Array) {
    const chunk = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length)
    let start = this.#endedWithCr && chunk[0] === LF ? 1 : 0
    this.#endedWithCr = chunk.at(-1) === CR
    // Each kind of break is searched for again only once it is passed, so a chunk is scanned once.
    let [lf, cr] = [chunk.indexOf(LF, start), chunk.indexOf(CR, start)]
    while (lf >= 0 || cr >= 0) {
      const end = cr < 0 || (lf >= 0 && lf < cr) ? lf : cr
      const line =
        this.#pendingBytes > 0 ? this.#take(chunk.subarray(start, end)) : chunk.toString('utf8', start, end)
      start = end === cr && lf === cr + 1 ? end + 2 : end + 1
      if (lf >= 0 && lf < start) lf = chunk.indexOf(LF, start)
      if (cr >= 0 && cr < start) cr = chunk.indexOf(CR, start)
      this.#onLine(line)
    }
    if (start >= chunk.length) return
    this.#pending.push(chunk.subarray(start))
    this.#pendingBytes += chunk.length - start
  }

  /** Passes on a last line that has no break. */
  end() {
    if (this.#pendingBytes > 0) this.#onLine(this.#take(new Uint8Array()))
  }

  #take(rest: Uint8Array) {
    const line = Buffer.concat([...this.#pending, rest]).toString()
    this.#pending = []
    this.#pendingBytes = 0
    return line
  }
}
