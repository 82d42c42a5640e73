/*
 * Turns a JSON or JSON Lines answer that carries encoded audio into one buffer and its merged
 * metadata. An adapter's description is validated first, as one of two shapes that differ by the
 * eventField key. The reader then limits the body and feeds it, whole or line by line, to a
 * collector that checks each object's status or event before it decodes any audio. The collector
 * must be finished last, because only then is it known whether the stream reached its end and held
 * audio.
 */
import { isOneOf } from '#shared/core/outside-values.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { isRecord, ownEntry } from '#shared/core/record.ts'
import { decodeAudioBase64, MAX_AUDIO_BYTES } from '../../../media/audio/audio-media.ts'
import { AudioGenerationError } from '../../../media/media-error.ts'
import { eachLine, upTo } from '../../../media/requests/body-lines.ts'

/**
 * Room for the JSON around the audio, on top of the encoded audio itself.
 */
const ENVELOPE_BYTES = 8 * 1024 * 1024
const METADATA_BYTES = 8 * 1024
const ERROR_MAX_CHARACTERS = 1000

/** A name, or up to four names from the top object down. */
type FieldPath = string | string[]

interface CommonEncoding {
  /** "json": the answer is one object. "jsonl": one object in each line. */
  format: 'json' | 'jsonl'
  encoding?: 'base64' | 'hex'
  audioField: FieldPath
  messageField?: FieldPath
}

/** For answers with a numeric status. */
interface StatusEncoding extends CommonEncoding {
  statusField: FieldPath
  successCodes: number[]
  /** A missing status counts as success. */
  statusOnlyOnError?: true
}

/** For streams whose lines name their kind. */
interface EventEncoding extends CommonEncoding {
  eventField: FieldPath
  audioEvent: string
  errorEvent: string
  /** When it is given, the stream must reach it. */
  finalEvent?: string
}

export type AudioResponseEncoding = StatusEncoding | EventEncoding

export interface EncodedAudio {
  bytes: Buffer
  /** The answer's objects without their audio, merged. */
  metadata: Record<string, unknown>
}

const COMMON_FIELDS = ['format', 'encoding', 'audioField', 'messageField']
const STATUS_FIELDS = [...COMMON_FIELDS, 'statusField', 'successCodes', 'statusOnlyOnError']
const EVENT_FIELDS = [...COMMON_FIELDS, 'eventField', 'audioEvent', 'errorEvent', 'finalEvent']

/** Checks how an adapter describes an answer that carries audio inside JSON. */
export function audioResponseEncoding(value: unknown): AudioResponseEncoding {
  // The mere presence of eventField picks the event rules, even when its value is undefined; the
  // path check then refuses it.
  if (isRecord(value) && ('eventField' in value ? isEventEncoding(value) : isStatusEncoding(value)))
    return value as unknown as AudioResponseEncoding
  throw new Error('Invalid audio response encoding')
}

/**
 * Unknown keys are refused, so a description that mixes status and event fields fits neither list.
 */
function isCommon(value: Record<string, unknown>, fields: string[]) {
  return (
    Object.keys(value).every((key) => fields.includes(key)) &&
    isOneOf(['json', 'jsonl'], value.format) &&
    isOneOf([undefined, 'base64', 'hex'], value.encoding) &&
    isPath(value.audioField) &&
    (value.messageField === undefined || isPath(value.messageField))
  )
}

function isStatusEncoding(value: Record<string, unknown>) {
  const { format, audioField, statusField, successCodes: codes, statusOnlyOnError } = value
  // Leaving out the status is allowed only for a single JSON object with the status at its top
  // level. The flag is either true or absent; false is refused.
  const isOptional = statusOnlyOnError === true && format === 'json' && namesOf(statusField).length === 1
  return (
    isCommon(value, STATUS_FIELDS) &&
    isPath(statusField) &&
    !overlap(audioField, statusField) &&
    (statusOnlyOnError === undefined || isOptional) &&
    Array.isArray(codes) &&
    codes.length >= 1 &&
    codes.length <= 8 &&
    codes.every(Number.isSafeInteger)
  )
}

function isEventEncoding(value: Record<string, unknown>) {
  const { format, audioField, eventField, audioEvent, errorEvent, finalEvent } = value
  // The names must differ, because the reader tells audio, error and end apart by name alone. The
  // final event joins the comparison only when it is given.
  const events = [audioEvent, errorEvent, ...(finalEvent === undefined ? [] : [finalEvent])]
  return (
    isCommon(value, EVENT_FIELDS) &&
    format === 'jsonl' &&
    isPath(eventField) &&
    !overlap(audioField, eventField) &&
    events.every((name) => typeof name === 'string' && /^[A-Za-z][\w.-]{0,63}$/.test(name)) &&
    new Set(events).size === events.length
  )
}

function isPath(value: unknown): value is FieldPath {
  const isName = (name: unknown) => typeof name === 'string' && /^[A-Za-z]\w{0,63}$/.test(name)
  if (!Array.isArray(value)) return isName(value)
  const isSafe = (name: unknown) => isName(name) && !isOneOf(['constructor', 'prototype', '__proto__'], name)
  return value.length >= 1 && value.length <= 4 && value.every(isSafe)
}

function namesOf(path: unknown): unknown[] {
  return Array.isArray(path) ? path : [path]
}

/**
 * True when the paths are equal or one leads into the other: "data" overlaps with data/audio, but
 * data/code does not. Overlapping paths would need one value to be both the audio text and an
 * object around the status or event.
 */
function overlap(one: unknown, other: unknown) {
  const [names, others] = [namesOf(one), namesOf(other)]
  return names.slice(0, others.length).every((name, index) => name === others[index])
}

/** Decodes the audio while the answer streams in. Every failure says why. */
export async function readEncodedAudio(
  { headers, body }: Response,
  encoding: AudioResponseEncoding,
  maxBytes = MAX_AUDIO_BYTES,
): Promise<EncodedAudio> {
  // Hex takes two characters for a byte, base64 four for each three bytes begun: a maximum of 10
  // bytes allows 20 or 16 characters.
  const encodedSize = encoding.encoding === 'hex' ? maxBytes * 2 : Math.ceil(maxBytes / 3) * 4
  const limit = encodedSize + ENVELOPE_BYTES
  // An early way out when the header admits the size. A missing header counts as 0 and an
  // unreadable one as NaN, so both go on to the limit on the body itself.
  if (Number(headers.get('content-length')) > limit) {
    await body?.cancel()
    throw tooLarge()
  }
  if (!body) throw failure('Empty encoded audio response')

  const audio = new AudioLines(encoding, maxBytes)
  const chunks = upTo(limit, body, tooLarge)
  if (encoding.format === 'jsonl') await eachLine(chunks, (line) => audio.add(line))
  else {
    // The chunks are joined before they become text, so a character split between two of them
    // stays whole. A blank body adds nothing, and finishing then reports that there is no audio.
    const text = Buffer.concat(await Array.fromAsync(chunks))
      .toString()
      .trim()
    if (text) audio.add(text)
  }
  return audio.finish()
}

/**
 * Collects the decoded chunks, their total size and the merged metadata of one answer. Each object
 * goes in through add, in order, and finish is called once at the end.
 */
class AudioLines {
  #encoding: AudioResponseEncoding
  #maxBytes: number
  #chunks: Buffer[] = []
  #size = 0
  #metadata: Record<string, unknown> = {}
  #isFinished = false

  constructor(encoding: AudioResponseEncoding, maxBytes: number) {
    this.#encoding = encoding
    this.#maxBytes = maxBytes
  }

  add(line: string) {
    const value = parseJson(line)
    if (value === undefined) throw failure('Invalid encoded audio JSON')
    const { audioField } = this.#encoding
    // The status or event is judged first, so an error answer throws its own message before its
    // audio field is looked at.
    if (this.#carriesAudio(value)) this.#addAudio(valueAt(value, audioField))
    if (!isRecord(value)) return
    // The merge is shallow and later lines win: after {"data":{"x":1}}, a line with
    // {"data":{"y":2}} leaves only y. The size limit applies to the merged result, not to a single
    // line.
    this.#metadata = { ...this.#metadata, ...without(value, namesOf(audioField) as string[]) }
    if (Buffer.byteLength(JSON.stringify(this.#metadata)) > METADATA_BYTES)
      throw failure('Encoded audio metadata is too large')
  }

  finish(): EncodedAudio {
    const needsEnd = 'eventField' in this.#encoding && this.#encoding.finalEvent !== undefined
    if (needsEnd && !this.#isFinished) throw failure('Audio response ended before it finished')
    if (this.#size === 0) throw failure('Encoded audio response contains no audio')
    // A single chunk is returned without copying it.
    const [first, ...further] = this.#chunks
    return { bytes: further.length === 0 ? first! : Buffer.concat(this.#chunks), metadata: this.#metadata }
  }

  /**
   * Says whether this object's audio should be taken, throws when the object reports a failure,
   * and notes the final event on the way. Objects with other events still add to the metadata.
   */
  #carriesAudio(value: unknown): boolean {
    const encoding = this.#encoding
    if ('eventField' in encoding) {
      const event = valueAt(value, encoding.eventField)
      if (typeof event !== 'string') throw failure('Encoded audio response has no valid event')
      if (event === encoding.errorEvent) throw failure(`Audio response failed${this.#detail(value)}`)
      if (event === encoding.finalEvent) this.#isFinished = true
      return event === encoding.audioEvent
    }
    const status = valueAt(value, encoding.statusField)
    // Only a status that is absent counts as success here; a null one is refused by the next
    // check.
    if (isRecord(value) && status === undefined && encoding.statusOnlyOnError) return true
    if (!Number.isSafeInteger(status)) throw failure('Encoded audio response has no valid status')
    if (encoding.successCodes.includes(status as number)) return true
    throw failure(`Audio response failed with code ${String(status)}${this.#detail(value)}`)
  }

  #detail(value: unknown) {
    const detail = valueAt(value, this.#encoding.messageField ?? 'message')
    // The message comes from the provider, so its length is capped before it goes into an error.
    return typeof detail === 'string' && detail ? `: ${detail.slice(0, ERROR_MAX_CHARACTERS)}` : ''
  }

  #addAudio(text: unknown) {
    const { format, encoding } = this.#encoding
    // A line may lack audio, for example one with progress only. Null is tolerated in streams, but
    // in a single JSON answer it is an invalid field.
    if (text === undefined || text === '' || (text === null && format === 'jsonl')) return
    if (typeof text !== 'string') throw failure('Invalid encoded audio field')
    const chunk = encoding === 'hex' ? decodeHex(text) : decodeAudioBase64(text)
    // The total is checked before the chunk is kept, so the collected audio never exceeds the
    // maximum.
    this.#size += chunk.length
    if (this.#size > this.#maxBytes) throw failure('Decoded audio response is too large')
    this.#chunks.push(chunk)
  }
}

/** Node's decoder stops at the first character that it doesn't know. */
function decodeHex(text: string) {
  const bytes = Buffer.from(text, 'hex')
  // "abzz" and "abc" both decode to one byte, which stands for two characters, so the lengths
  // differ and the text is refused.
  if (bytes.length * 2 !== text.length) throw failure('Invalid hexadecimal audio field')
  return bytes
}

/**
 * Follows the names down through own properties; a missing name or a value that isn't an object
 * gives undefined instead of throwing.
 */
function valueAt(value: unknown, path: FieldPath): unknown {
  return (namesOf(path) as string[]).reduce(
    (found: unknown, name) => (isRecord(found) ? ownEntry(found, name) : undefined),
    value,
  )
}

/** The object without the field at the path; the objects on the way are copied. */
function without(value: Record<string, unknown>, [name, ...rest]: string[]): Record<string, unknown> {
  // An absent field returns the same object. With the path data/audio,
  // {"id":1,"data":{"audio":"…","ms":5}} becomes {"id":1,"data":{"ms":5}}, and the input stays as
  // it was.
  if (!Object.hasOwn(value, name!)) return value
  const { [name!]: field, ...others } = value
  if (rest.length === 0) return others
  return isRecord(field) ? { ...value, [name!]: without(field, rest) } : value
}

function tooLarge() {
  return failure('Encoded audio response is too large')
}

function failure(message: string) {
  return new AudioGenerationError(message)
}
