/*
 * Holds the limits and the result type that the media operations share. The checks return nothing
 * and throw when a value is out of bounds: `MediaLimitError` with a status code for sizes, a plain
 * `Error` for bad arguments. Outputs are built as `MediaOutput` values and pass a byte check,
 * alone through `boundedOutput` or as a growing list through `addOutput`.
 */
import { MAX_MEDIA_OUTPUT_BYTES, MAX_MEDIA_TOTAL_PIXELS } from '#shared/media/media-tools.ts'
import { MediaError } from '../media-error.ts'

export const OUTPUT_LIMIT = `${MAX_MEDIA_OUTPUT_BYTES / 2 ** 20} MiB`

/** What every local operation returns. The caller stores it. */
export interface MediaOutput {
  name: string
  bytes: Buffer
  /** A content type. */
  mediaType: string
}

export class MediaLimitError extends MediaError {
  /**
   * 413 suits input or output that is too large; the queue passes 429 when it is full.
   */
  constructor(message: string, statusCode = 413) {
    super(message, statusCode)
  }
}

export function checkPixelBudget(pixels: number): void {
  // The integer test also stops `NaN`, which no comparison with the maximum would catch.
  if (!Number.isInteger(pixels) || pixels > MAX_MEDIA_TOTAL_PIXELS) {
    throw new MediaLimitError('Media input exceeds the 64 megapixel processing limit')
  }
}

export function checkOutputBytes(bytes: number): void {
  if (bytes > MAX_MEDIA_OUTPUT_BYTES) throw new MediaLimitError(`Media output exceeds ${OUTPUT_LIMIT}`)
}

export function totalBytes(outputs: readonly MediaOutput[]): number {
  return outputs.reduce((sum, { bytes }) => sum + bytes.length, 0)
}

export function boundedOutput(output: MediaOutput): MediaOutput {
  checkOutputBytes(output.bytes.length)
  return output
}

/** Appends an output unless the list would outgrow the limit. */
export function addOutput(outputs: MediaOutput[], output: MediaOutput): void {
  // Throws before the push, so a refused output leaves the list as it was.
  checkOutputBytes(totalBytes(outputs) + output.bytes.length)
  outputs.push(output)
}

export function frameName(index: number, extension: string): string {
  // Index 7 gives `frame-0007.png`; the padding keeps names in frame order when sorted, up to
  // 9999.
  return `frame-${String(index).padStart(4, '0')}.${extension}`
}

export function manifestOutput(manifest: object): MediaOutput {
  // `JSON.stringify` leaves out properties that are `undefined`.
  const bytes = Buffer.from(JSON.stringify(manifest, null, 2))
  return { name: 'manifest.json', bytes, mediaType: 'application/json' }
}

type Range = readonly [minimum: number, maximum: number]

export function checkInteger(name: string, value: number, [minimum, maximum]: Range): void {
  // Both ends of the range are allowed.
  if (!Number.isInteger(value) || value < minimum || value > maximum) {
    throw new Error(`${name} must be an integer from ${minimum} to ${maximum}`)
  }
}

export function checkNumber(name: string, value: number, [minimum, maximum]: Range): void {
  if (!Number.isFinite(value) || value < minimum || value > maximum) {
    throw new Error(`${name} must be from ${minimum} to ${maximum}`)
  }
}

/** Whether a list names at least one of `count` frames, in strictly ascending order. */
export function isFrameSelection(indices: readonly number[], count: number): boolean {
  // The first index is compared with -1, so 0 may start a list. For a count of 4, `[0, 3]` passes,
  // while `[2, 2]` and `[4]` fail.
  return (
    indices.length > 0 &&
    indices.every((index, at) => Number.isInteger(index) && index > (indices[at - 1] ?? -1) && index < count)
  )
}
