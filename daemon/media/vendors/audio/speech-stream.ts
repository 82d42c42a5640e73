import { parseJson } from '#shared/core/parse-json.ts'
import { asRecord, isRecord } from '#shared/core/record.ts'
import { decodeAudioBase64, MAX_AUDIO_BYTES } from '../../audio/audio-media.ts'
import { AudioGenerationError } from '../../media-error.ts'
import { requireSuccess } from './doubao-api.ts'

const MAX_LINE_BYTES = 2 * MAX_AUDIO_BYTES
const LINE_FEED = 0x0a

/** The audio of a stream of JSON lines. The closing event doesn't end it: only the end of the body does. */
export async function parseChunkedResponse({
  body,
}: Response): Promise<{ bytes: Buffer; usageCharacters?: number }> {
  if (!body) throw new AudioGenerationError('Doubao Speech returned an empty streaming response')
  const pieces: Buffer[] = []
  let size = 0
  let usageCharacters: number | undefined

  await eachLine(body, (line) => {
    const { data, usage } = readEvent(line)
    if (typeof data === 'string' && data) {
      const piece = decodeAudioBase64(data)
      size += piece.length
      if (size > MAX_AUDIO_BYTES) throw new AudioGenerationError('Speech audio is too large')
      pieces.push(piece)
    }
    const { text_words: words } = asRecord(usage)
    if (typeof words === 'number' && Number.isFinite(words)) usageCharacters = words
  }).catch((cause: unknown) => {
    throw cause instanceof AudioGenerationError
      ? cause
      : new AudioGenerationError('Could not read the speech stream', 502, { cause })
  })
  return { bytes: pieces.length === 1 ? pieces[0]! : Buffer.concat(pieces, size), usageCharacters }
}

/**
 * Splits the bytes and decodes whole lines, so a character between two chunks stays whole and each byte is searched
 * once, however long its line. Blank lines are skipped.
 */
async function eachLine(body: ReadableStream<Uint8Array>, handle: (line: string) => void) {
  let pending: Buffer[] = []
  let size = 0
  const endLine = () => {
    const line = (pending.length === 1 ? pending[0]! : Buffer.concat(pending, size)).toString().trim()
    pending = []
    size = 0
    if (line) handle(line)
  }
  for await (const { buffer, byteOffset, length } of body) {
    let rest = Buffer.from(buffer, byteOffset, length)
    while (rest.length > 0) {
      const end = rest.indexOf(LINE_FEED)
      const part = end < 0 ? rest : rest.subarray(0, end)
      pending.push(part)
      size += part.length
      if (size > MAX_LINE_BYTES) throw new AudioGenerationError('Speech response line is too large')
      if (end < 0) break
      endLine()
      rest = rest.subarray(end + 1)
    }
  }
  endLine()
}

function readEvent(line: string) {
  const event = parseJson(line)
  if (event === undefined)
    throw new AudioGenerationError('Doubao Speech returned an invalid streaming response')
  if (!isRecord(event)) throw new AudioGenerationError('Invalid speech stream event')
  requireSuccess(event, 'Doubao Speech failed')
  return event
}
