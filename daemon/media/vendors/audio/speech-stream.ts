import { parseJson } from '#shared/core/parse-json.ts'
import { asRecord, isRecord } from '#shared/core/record.ts'
import { decodeAudioBase64, MAX_AUDIO_BYTES } from '../../audio/audio-media.ts'
import { AudioGenerationError } from '../../media-error.ts'
import { eachLine, upTo } from '../../requests/body-lines.ts'
import { requireSuccess } from './doubao-api.ts'

const MAX_BYTES = 2 * MAX_AUDIO_BYTES

/** The audio of a stream of JSON lines. The closing event doesn't end it: only the end of the body does. */
export async function parseChunkedResponse({
  body,
}: Response): Promise<{ bytes: Buffer; usageCharacters?: number }> {
  if (!body) throw new AudioGenerationError('Doubao Speech returned an empty streaming response')
  const pieces: Buffer[] = []
  let size = 0
  let usageCharacters: number | undefined

  const tooLarge = () => new AudioGenerationError('Speech response line is too large')
  await eachLine(upTo(MAX_BYTES, body, tooLarge), (line) => {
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

function readEvent(line: string) {
  const event = parseJson(line)
  if (event === undefined)
    throw new AudioGenerationError('Doubao Speech returned an invalid streaming response')
  if (!isRecord(event)) throw new AudioGenerationError('Invalid speech stream event')
  requireSuccess(event, 'Doubao Speech failed')
  return event
}
