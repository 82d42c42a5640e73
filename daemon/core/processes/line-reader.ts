import { StringDecoder } from 'node:string_decoder'

/** What a tool may send without a line break, or as one event, before it is stopped. */
export const MAX_LINE_BYTES = 256 * 1024 * 1024

/**
 * Splits UTF-8 output into lines at LF, CR or CR LF. `node:readline` also splits at U+2028, which JSON allows inside a
 * string.
 */
export class LineReader {
  readonly #onLine: (line: string) => void
  // Decoding whole reads is several times faster than decoding each line.
  readonly #decoder = new StringDecoder()
  #pending = ''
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
    const decoded = this.#decoder.write(bytes)
    const text = this.#endedWithCr && decoded.startsWith('\n') ? decoded.slice(1) : decoded
    this.#endedWithCr = decoded.endsWith('\r')
    const lines = text.split(text.includes('\r') ? /\r\n?|\n/ : '\n')
    const rest = lines.pop()!
    if (lines.length === 0) {
      this.#pending += rest
      this.#pendingBytes += bytes.length
      return
    }
    lines[0] = this.#pending + lines[0]!
    this.#pending = rest
    this.#pendingBytes = Buffer.byteLength(rest)
    for (const line of lines) this.#onLine(line)
  }

  /** Passes on a last line that has no break. */
  end() {
    const line = this.#pending + this.#decoder.end()
    this.#pending = ''
    this.#pendingBytes = 0
    if (line) this.#onLine(line)
  }
}
