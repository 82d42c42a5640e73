/*
 * Turns what audio vendors send back into checked bytes, JSON objects or errors with a fitting
 * status. Successful answers go through readAudioJson, decodeAudioBase64 and inspectAudio, each of
 * which limits or verifies its input before passing it on. Failed answers go through
 * audioHttpError, which reads only the start of the body and weighs the HTTP status, the vendor's
 * code and the wording. Each function works on its arguments alone, so no state is shared between
 * calls.
 */
import type { Input } from 'mediabunny'
import { errorMessage } from '#shared/core/error-message.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { isRecord } from '#shared/core/record.ts'
import type { AudioOutputFormat } from '#shared/media/audio/audio.ts'
import { AudioGenerationError } from '../media-error.ts'
import { AnswerTooLargeError, readAnswer } from '../requests/bounded-answer.ts'
import { withRefusalCode } from '../requests/provider-refusal.ts'

/**
 * Applies to decoded bytes. Both limits for encoded text below are derived from it.
 */
export const MAX_AUDIO_BYTES = 64 * 1024 * 1024
/** For one vendor request, with the reading of its answer. */
export const AUDIO_REQUEST_TIMEOUT_MS = 10 * 60_000

/**
 * Base64 turns each group of three bytes into four characters, and a last partial group still
 * takes four. 64 MiB is 67,108,864 bytes, so 22,369,622 groups and 89,478,488 characters.
 */
const MAX_BASE64_LENGTH = Math.ceil(MAX_AUDIO_BYTES / 3) * 4
/** The largest audio as base64, and room for the rest of the answer. */
const MAX_JSON_BYTES = Math.ceil((MAX_AUDIO_BYTES * 4) / 3) + 8 * 1024 * 1024
/**
 * Enough for a vendor's message. A longer JSON body is cut off, no longer parses, and is then
 * quoted as plain text.
 */
const MAX_ERROR_BYTES = 2048

export interface AudioInspection {
  durationMs: number
  sampleRate: number
  channels: number
  codec: string
  /** The container's media type. */
  mime: string
}

/** Accepts canonical base64 only. Node's decoder skips what it doesn't know, so the proof is to encode again. */
export function decodeAudioBase64(text: string): Buffer {
  const compact = text.replace(/\s/g, '')
  // Text over the limit never reaches the decoder, so no buffer of that size is made. It ends in
  // the refusal below.
  const bytes = Buffer.from(compact.length <= MAX_BASE64_LENGTH ? compact : '', 'base64')
  // The length limit counts whole groups and lets up to 67,108,866 bytes through, two too many, so
  // the bytes are measured as well.
  if (bytes.length === 0 || bytes.length > MAX_AUDIO_BYTES || bytes.toString('base64') !== compact)
    throw new AudioGenerationError('Provider returned invalid audio data', 502)
  return bytes
}

/** The real format and length, by demuxing: a vendor's file name, media type and reported length aren't trusted. */
export async function inspectAudio(
  bytes: Uint8Array,
  expected?: AudioOutputFormat,
  failureStatus = 400,
): Promise<AudioInspection> {
  // Loaded at the first inspection. The import at the top is of a type only, so loading this
  // module doesn't load the demuxer.
  const { ALL_FORMATS, BufferSource, Input } = await import('mediabunny')
  try {
    using input = new Input({ source: new BufferSource(bytes), formats: ALL_FORMATS })
    // Without `await`, the input would be disposed of while still being read, and a failure would
    // escape the catch.
    return await describeAudio(input, expected)
  } catch (cause) {
    const message = `Invalid ${expected ?? 'reference'} audio: ${errorMessage(cause)}`
    throw new AudioGenerationError(message, failureStatus, { cause })
  }
}

async function describeAudio(
  input: Input,
  expected: AudioOutputFormat | undefined,
): Promise<AudioInspection> {
  const track = await input.getPrimaryAudioTrack()
  // Any video track rules the file out, even if it has sound too.
  if (!track || (await input.getVideoTracks()).length > 0) throw new Error('Expected an audio-only file')

  const codec = (await track.getCodec()) ?? 'unknown'
  const mime = await input.getMimeType()
  // MP3 is told by its codec and WAV by its container, whatever codec is inside. Ogg can hold
  // several codecs, so ogg_opus needs both to match.
  const isFormat = {
    mp3: codec === 'mp3',
    wav: mime.includes('wav'),
    ogg_opus: mime.includes('ogg') && codec === 'opus',
  }
  if (expected && !isFormat[expected]) throw new Error(`Expected ${expected} audio`)

  const seconds = await track.computeDuration()
  // One packet is enough to tell a file with sound from one that has only headers, so there is no
  // need to go through them all.
  const { packetCount } = await track.computePacketStats(1)
  if (!Number.isFinite(seconds) || seconds <= 0 || packetCount === 0)
    throw new Error('Audio contains no playable samples')
  return {
    durationMs: Math.round(seconds * 1000),
    sampleRate: await track.getSampleRate(),
    channels: await track.getNumberOfChannels(),
    codec,
    mime,
  }
}

export async function readAudioJson(response: Response): Promise<Record<string, unknown>> {
  // Stands outside the try, so this message doesn't get the "Could not read audio response"
  // prefix.
  if (!response.body) throw new AudioGenerationError('Provider returned an empty response', 502)
  try {
    const value: unknown = JSON.parse((await readAnswer(response, MAX_JSON_BYTES)).toString())
    // Thrown inside the try on purpose: the catch adds the prefix and the 502.
    if (!isRecord(value)) throw new Error('Expected a JSON object')
    return value
  } catch (cause) {
    const reason = cause instanceof AnswerTooLargeError ? 'Audio response is too large' : errorMessage(cause)
    throw new AudioGenerationError(`Could not read audio response: ${reason}`, 502, { cause })
  }
}

/** Doubao's codes begin with 4 for a bad request and 5 for its own failure; quota and access show only in the text. */
export function doubaoErrorStatus(code: number, message = ''): number {
  // The wording is checked before the code, because a code beginning with 4 would turn a used-up
  // quota into a 400.
  if (/quota exceeded|concurrency/i.test(message)) return 429
  if (/permission denied|access denied|resource ID is mismatched|requested grant not found/i.test(message))
    return 503
  // 45000000 gives 400 and 55000000 gives 502, as does a code with any other first digit.
  return String(code).startsWith('4') ? 400 : 502
}

/** The error to throw for a vendor's failed answer. */
export async function audioHttpError(
  response: Response,
  providerName: string,
): Promise<AudioGenerationError> {
  const text = await errorText(response)
  const json = parseJson(text)
  const { message, code } = isRecord(json) ? json : {}
  // Without a usable `message` the body itself is the reason, so a plain-text or HTML error still
  // says something.
  const reason = typeof message === 'string' ? message : text
  const failure = new AudioGenerationError(
    `${providerName}: ${reason || `request failed (${response.status})`}`,
    errorStatus(response.status, code, reason),
  )
  return withRefusalCode(failure, text, response.status)
}

function errorStatus(httpStatus: number, code: unknown, reason: string) {
  // These statuses are clear by themselves, so the vendor's code and text are consulted only after
  // them. A refused key becomes 503, the status also used when a provider isn't connected.
  if (httpStatus === 401 || httpStatus === 403) return 503
  if (httpStatus === 429) return 429
  // Zero, negative, fractional and textual codes are passed over, and the HTTP status decides.
  if (typeof code === 'number' && Number.isInteger(code) && code > 0) return doubaoErrorStatus(code, reason)
  return httpStatus >= 500 ? 502 : 400
}

async function errorText({ body }: Response) {
  let start = Buffer.alloc(0)
  for await (const chunk of body ?? []) {
    // Each chunk is cut to the room that is left, so a first chunk of 1 MiB adds just 2048 bytes.
    // Leaving the loop then cancels the rest of the body.
    start = Buffer.concat([start, chunk.subarray(0, MAX_ERROR_BYTES - start.length)])
    if (start.length === MAX_ERROR_BYTES) break
  }
  return start.toString().trim()
}
