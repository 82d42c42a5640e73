import { open, stat, type FileHandle } from 'node:fs/promises'
import { HEAD_BYTES, mayHoldUsage, readLine, type Reading } from './session-lines.ts'

/** Small enough that the lines of one read don't hold up the service. */
const CHUNK_BYTES = 1024 * 1024
const TAIL_BYTES = 64
const NEWLINE = 0x0a

/** How far a session file has been read, so that the next read covers only what was appended. */
export interface FileState extends Reading {
  inode: number
  mtimeMs: number
  size: number
  /** Just after the last whole line. */
  offset: number
  /** The bytes before the offset, which tell whether a grown file is still the same. */
  tail: Buffer
}

/** `undefined` for a file that is gone; the state that is known when nothing changed. */
export async function readSessionFile(
  path: string,
  known: FileState | undefined,
): Promise<FileState | undefined> {
  const status = await stat(path).catch(() => undefined)
  if (!status) return undefined
  const { ino: inode, mtimeMs, size } = status
  if (known?.inode === inode && known.mtimeMs === mtimeMs && known.size === size) return known
  const file = await open(path).catch(() => undefined)
  if (!file) return known
  try {
    const hasGrown = known?.inode === inode && size > known.size && known.offset > 0
    const goesOn =
      hasGrown &&
      (await readBytes(file, known.offset - known.tail.length, known.tail.length)).equals(known.tail)
    const state: FileState = goesOn
      ? { ...known, records: [...known.records], openTurn: known.openTurn && { ...known.openTurn } }
      : { inode, mtimeMs, size, offset: 0, tail: Buffer.alloc(0), records: [] }
    Object.assign(state, { mtimeMs, size })
    await readLines(file, state)
    return state
  } finally {
    await file.close()
  }
}

async function readLines(file: FileHandle, state: FileState) {
  const start = state.offset
  let position = start
  let spanning: SpanningLine | undefined
  while (position < state.size) {
    const chunk = await readBytes(file, position, Math.min(CHUNK_BYTES, state.size - position))
    if (chunk.length === 0) break
    let lineStart = 0
    for (let end = chunk.indexOf(NEWLINE); end !== -1; end = chunk.indexOf(NEWLINE, lineStart)) {
      const bytes = chunk.subarray(lineStart, end)
      if (spanning) {
        spanning.add(bytes)
        readLine(state, spanning.head(), spanning.line())
        spanning = undefined
      } else {
        const head = bytes.toString('utf8', 0, HEAD_BYTES)
        readLine(state, head, mayHoldUsage(head) ? bytes.toString() : undefined)
      }
      lineStart = end + 1
      state.offset = position + lineStart
    }
    if (lineStart < chunk.length) {
      spanning ??= new SpanningLine()
      spanning.add(chunk.subarray(lineStart))
    }
    position += chunk.length
  }
  if (state.offset === start) return
  const tailLength = Math.min(TAIL_BYTES, state.offset)
  state.tail = await readBytes(file, state.offset - tailLength, tailLength)
}

async function readBytes(file: FileHandle, position: number, length: number): Promise<Buffer> {
  const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(length), 0, length, position)
  return buffer.subarray(0, bytesRead)
}

/** A line that spans several reads. Only its first bytes are kept when they show that it holds no usage. */
class SpanningLine {
  #pieces: Buffer[] = []
  #length = 0
  #isWanted: boolean | undefined

  add(piece: Buffer) {
    if (this.#isWanted === false) return
    this.#pieces.push(piece)
    this.#length += piece.length
    if (this.#isWanted !== undefined || this.#length < HEAD_BYTES) return
    this.#isWanted = mayHoldUsage(this.head())
    if (!this.#isWanted) this.#pieces = [Buffer.concat(this.#pieces, HEAD_BYTES)]
  }

  head(): string {
    return Buffer.concat(this.#pieces).toString('utf8', 0, HEAD_BYTES)
  }

  line(): string | undefined {
    return (this.#isWanted ?? mayHoldUsage(this.head())) ? Buffer.concat(this.#pieces).toString() : undefined
  }
}
