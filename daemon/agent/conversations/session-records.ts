import type { FileHandle } from 'node:fs/promises'
import type { FileEntry } from '@earendil-works/pi-coding-agent'
import { isSoundEntry } from './sound-entries.ts'

/** Parsing one chunk blocks the event loop for about a millisecond. */
const CHUNK_BYTES = 256 * 1024
const NEWLINE = 10
const CLOSING_BRACE = 125

/**
 * Calls `take` for every line between two offsets and returns the offset after the last complete one. A line of tens of
 * megabytes is concatenated once, when its end is found.
 */
export async function readRecords(
  file: FileHandle,
  start: number,
  end: number,
  take: (record: Buffer) => boolean,
  afterChunk: () => Promise<void>,
): Promise<number> {
  let offset = start
  let pieces: Buffer[] = []
  const chunk = Buffer.allocUnsafeSlow(Math.min(CHUNK_BYTES, end - start))
  for (let position = start; position < end;) {
    const { bytesRead } = await file.read(chunk, 0, Math.min(chunk.length, end - position), position)
    if (bytesRead === 0) break
    position += bytesRead
    let lineStart = 0
    for (;;) {
      const newline = chunk.subarray(0, bytesRead).indexOf(NEWLINE, lineStart)
      if (newline === -1) break
      pieces.push(chunk.subarray(lineStart, newline))
      const record = pieces.length === 1 ? pieces[0]! : Buffer.concat(pieces)
      pieces = []
      take(record)
      offset += record.length + 1
      lineStart = newline + 1
    }
    // Copied, because the next read reuses the buffer.
    if (lineStart < bytesRead) pieces.push(Buffer.from(chunk.subarray(lineStart, bytesRead)))
    await afterChunk()
  }
  const rest = Buffer.concat(pieces)
  return rest.length > 0 && take(rest) ? offset + rest.length : offset
}

/** `undefined` for a damaged line: the rest of the conversation is still worth showing. */
export function parseEntry(record: Buffer): FileEntry | undefined {
  try {
    const entry: unknown = JSON.parse(record.toString('utf8'))
    return isSoundEntry(entry) ? entry : undefined
  } catch {
    return undefined
  }
}

const TOOL_RESULT = Buffer.from('"message":{"role":"toolResult"')
/** The `message` member starts within this many bytes, after the ids and the timestamp. */
const ENTRY_START = 256

/** Recognizes a tool result without parsing it: they make up most of a file. */
export function isToolResult(record: Buffer): boolean {
  return record.subarray(0, ENTRY_START).includes(TOOL_RESULT) && record.at(-1) === CLOSING_BRACE
}
