/*
 * Asks a plugin's hook for a picture and turns the file it writes into a checked JPEG with
 * measurements. `captureThrough` owns a temporary folder for the length of one capture and passes
 * the hook a path inside it. `readCapture` then bounds the file's size, format and pixels before
 * it scales, encodes and analyzes the picture. A failure at any step rejects the whole capture,
 * and the folder is removed either way.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { errorMessage } from '#shared/core/error-message.ts'
import { textStart } from '#shared/core/text-start.ts'
import { analyzeBitmap } from '#shared/game/capture-analysis.ts'
import type { GameUseCapture } from '#shared/game/playtest.ts'
import { FileTooLargeError, NotAFileError, readFileBounded } from '../../core/files/bounded-read.ts'
import { isMissing } from '../../core/files/if-missing.ts'
import { loadSharp } from '../../core/image-library.ts'

const MAX_CAPTURE_BYTES = 32 * 1024 * 1024
const MAX_CAPTURE_PIXELS = 8192 * 8192
/** Models scale larger pictures down anyway. */
const CAPTURE_MAX_EDGE = 1568
const CAPTURE_JPEG_QUALITY = 80
const MAX_NOTES = 2000

type Hook = (input: { output: string; frame?: number }) => Promise<Record<string, unknown>>

/** Has the plugin write a picture: of the session as it is, or of `frame` in a fresh run of the game. */
export async function captureThrough(hook: Hook, sessionId: string, frame?: number): Promise<GameUseCapture> {
  const folder = await mkdtemp(join(tmpdir(), 'brivalto-capture-'))
  try {
    const output = join(folder, 'capture.image')
    const { frame: reached, notes: said } = await hook({ output, ...(frame && { frame }) })
    // A reported frame counts only as a positive whole number; otherwise the requested one is
    // named below.
    const isFrame = typeof reached === 'number' && Number.isInteger(reached) && reached > 0
    const notes = typeof said === 'string' && textStart(said.trim(), MAX_NOTES)
    // The file is read while this object is being built, so `finally` removes the folder only
    // after that.
    return {
      sessionId,
      ...(await readCapture(output)),
      ...(frame && { source: 'fresh-run', frame: isFrame ? reached : frame }),
      ...(notes && { notes }),
    }
  } finally {
    await rm(folder, { recursive: true, force: true }).catch(() => {})
  }
}

async function readCapture(path: string): Promise<Omit<GameUseCapture, 'sessionId'>> {
  // With `followLinks: false`, a link at this path is refused even if it leads to a readable file.
  const bytes = await readFileBounded(path, MAX_CAPTURE_BYTES, { followLinks: false }).catch(unreadable)
  if (bytes.length === 0) throw new Error('The capture is empty')

  const sharp = await loadSharp()
  const image = sharp(bytes, { limitInputPixels: MAX_CAPTURE_PIXELS, failOn: 'error' })
  // Metadata that can't be read ends in the same error as a wrong format.
  const source = await image.metadata().catch(() => undefined)
  if (source?.format !== 'png' && source?.format !== 'jpeg')
    throw new Error('The capture is not a PNG or JPEG image')

  // The clones below inherit this resize: 2000 by 1000 becomes 1568 by 784, while 800 by 400 stays
  // as it is.
  image.resize(CAPTURE_MAX_EDGE, CAPTURE_MAX_EDGE, { fit: 'inside', withoutEnlargement: true })
  // The analysis gets raw RGBA with its transparency, but JPEG has no alpha, so that copy is laid
  // on black.
  const [pixels, jpeg] = await Promise.all([
    image.clone().toColourspace('srgb').ensureAlpha().raw().toBuffer({ resolveWithObject: true }),
    image.clone().flatten({ background: '#000000' }).jpeg({ quality: CAPTURE_JPEG_QUALITY }).toBuffer(),
  ]).catch((cause: unknown) => {
    throw new Error('The capture could not be decoded', { cause })
  })
  const { width, height } = pixels.info
  const isScaled = width < source.width || height < source.height
  return {
    mediaType: 'image/jpeg',
    data: jpeg.toString('base64'),
    width,
    height,
    ...(isScaled && { sourceWidth: source.width, sourceHeight: source.height }),
    analysis: analyzeBitmap(pixels.data, width, height, 'rgba'),
  }
}

function unreadable(error: NodeJS.ErrnoException): never {
  if (isMissing(error)) throw new Error('The plugin did not write the capture')
  if (error instanceof NotAFileError) throw new Error('The capture is not a file')
  if (error instanceof FileTooLargeError)
    throw new Error(`The capture is larger than ${MAX_CAPTURE_BYTES / 2 ** 20} MB`)
  throw new Error(`The capture could not be read: ${error.code ?? errorMessage(error)}`)
}
