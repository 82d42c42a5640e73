/** What a tool may send without a line break, or as one event, before it is stopped. */
export const MAX_LINE_BYTES = 256 * 1024 * 1024

const UTF8 = new TextDecoder('utf-8', { ignoreBOM: true })

/**
 * Splits UTF-8 output into lines at LF, CR or CR LF. `node:readline` also splits at U+2028, which JSON allows inside a
 * string.
 */
export class LineReader {
  readonly #onLine: (line: string) => void
  /** The start of a character whose other bytes come with the next read. */
  #cutCharacter: Uint8Array = new Uint8Array()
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
    const decoded = this.#decode(bytes)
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
    const line = this.#pending + UTF8.decode(this.#cutCharacter)
    this.#cutCharacter = new Uint8Array()
    this.#pending = ''
    this.#pendingBytes = 0
    if (line) this.#onLine(line)
  }

  /** Whole reads through a `TextDecoder` that doesn't stream: five times as fast as `StringDecoder` on non-ASCII text. */
  #decode(read: Uint8Array): string {
    const bytes = this.#cutCharacter.length > 0 ? Buffer.concat([this.#cutCharacter, read]) : read
    const whole = wholeCharacters(bytes)
    this.#cutCharacter = Uint8Array.from(bytes.subarray(whole))
    return UTF8.decode(bytes.subarray(0, whole))
  }
}

/** The length of the bytes without a last character that is incomplete. */
function wholeCharacters(bytes: Uint8Array): number {
  for (let back = 1; back <= Math.min(3, bytes.length); back++) {
    const leadingOnes = Math.clz32(~(bytes[bytes.length - back]! << 24))
    // One leading 1 marks a continuation byte; more give the character's length.
    if (leadingOnes !== 1) return leadingOnes > back ? bytes.length - back : bytes.length
  }
  return bytes.length
}
