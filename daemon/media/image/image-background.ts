/*
 * Prepares a picture for background removal and merges the provider's answer back into it.
 * prepareBackgroundImage must come first: its raw pixels and size are what applyBackgroundAlpha
 * checks the answer against and takes the colours from. Cheap checks on size, chunks and signature
 * run before any decoding. Faults in the source carry a 4xx status, faults in the answer the
 * default of ImageGenerationError. assertTransparentImage stands apart and only judges a finished
 * picture.
 */
import { sniffImageType } from '#shared/core/image-type.ts'
import { sizeText } from '#shared/core/limit-text.ts'
import { MAX_MEDIA_TOTAL_PIXELS } from '#shared/media/media-tools.ts'
import { loadSharp } from '../../core/image-library.ts'
import { ImageGenerationError } from '../media-error.ts'
import { imageRefusal } from '../requests/result-checks.ts'

export const BACKGROUND_IMAGE_MAX_BYTES = 20 * 1024 * 1024

const PNG_SIGNATURE_BYTES = 8
/** A chunk's length, type and checksum. */
const CHUNK_FRAME_BYTES = 12
const NOT_STILL = 'Background removal takes a single still image'

/** One upright still in 8-bit sRGB with alpha: `png` is for the provider, `pixels` for the result. */
export interface PreparedBackgroundImage {
  png: Buffer
  /**
   * Four bytes a pixel, row by row, so the alpha values are at 3, 7, 11 and so on.
   */
  pixels: Buffer
  width: number
  height: number
}

export async function prepareBackgroundImage(bytes: Buffer): Promise<PreparedBackgroundImage> {
  if (bytes.length === 0 || bytes.length > BACKGROUND_IMAGE_MAX_BYTES)
    throw new ImageGenerationError(
      `Background removal takes an image of at most ${sizeText(BACKGROUND_IMAGE_MAX_BYTES)}`,
      413,
    )
  if (animatedPng(bytes)) throw new ImageGenerationError(NOT_STILL, 400)
  if (!sniffImageType(bytes)) throw new ImageGenerationError('Choose a PNG, JPEG or WebP image', 400)
  // normalize throws its own errors for several pages, full transparency and size. ifUndecodable
  // lets those through and rewords only the decoder's.
  return normalize(bytes).catch(ifUndecodable('The source image could not be decoded', 400))
}

/** Takes only the alpha channel from the provider's answer, so the result keeps the source's colours and size. */
export async function applyBackgroundAlpha(source: PreparedBackgroundImage, answer: Buffer): Promise<Buffer> {
  if (animatedPng(answer)) throw new ImageGenerationError('Background removal must return a single still PNG')
  if (sniffImageType(answer) !== 'image/png')
    throw new ImageGenerationError('Background removal must return a transparent PNG')
  return cutOut(source, answer).catch(ifUndecodable('The background removal result could not be decoded'))
}

/** For a picture that was asked for with a transparent background: one pixel that isn't opaque is enough. */
export async function assertTransparentImage(bytes: Buffer): Promise<void> {
  // A picture that can't be decoded is treated like one without an alpha channel: both end in the
  // same refusal.
  const alpha = await alphaChannel(bytes).catch(() => undefined)
  if (!alpha) throw imageRefusal('The image model did not return a transparent image', bytes)
  if (isOpaque(alpha))
    throw imageRefusal('The image model returned an opaque background instead of transparency', bytes)
}

async function alphaChannel(bytes: Buffer) {
  const image = await decoder(bytes)
  if (!(await image.metadata()).hasAlpha) return undefined
  return image.toColourspace('srgb').extractChannel('alpha').raw().toBuffer()
}

async function normalize(bytes: Buffer) {
  const image = await decoder(bytes)
  // Catches formats whose frames the decoder does report, such as an animated WebP; animatedPng
  // has already dealt with PNG.
  if (((await image.metadata()).pages ?? 1) > 1) throw new ImageGenerationError(NOT_STILL, 400)
  // rotate without an angle applies the EXIF orientation, which the raw pixels couldn't carry.
  // ensureAlpha adds an opaque channel where there is none, so the code below can rely on four
  // channels.
  const upright = image.rotate().toColourspace('srgb').ensureAlpha()
  const { data: pixels, info } = await upright.raw().toBuffer({ resolveWithObject: true })
  if (isInvisible(pixels)) throw new ImageGenerationError('The source image is fully transparent', 400)
  // The size must come from the output: after a quarter turn, width and height are swapped
  // compared with the metadata.
  const { width, height } = info
  const png = await encodePng(pixels, { width, height })
  // The limit is checked again because a small JPEG can grow well past it as a lossless PNG.
  if (png.length > BACKGROUND_IMAGE_MAX_BYTES)
    throw new ImageGenerationError(
      `Without loss this picture takes more than ${sizeText(BACKGROUND_IMAGE_MAX_BYTES)}. Make it smaller, for example half as wide, and try again.`,
      413,
    )
  return { png, pixels, width, height }
}

async function cutOut(source: PreparedBackgroundImage, answer: Buffer) {
  const image = await decoder(answer)
  const { pages = 1, hasAlpha, width, height } = await image.metadata()
  // The mask is applied pixel by pixel without scaling, so another size would put the alpha in the
  // wrong places or run past the end.
  if (pages > 1 || !hasAlpha || width !== source.width || height !== source.height)
    throw new ImageGenerationError('Background removal must preserve image dimensions and include alpha')
  const mask = await image.toColourspace('srgb').extractChannel('alpha').raw().toBuffer()
  // A copy, so that the prepared source isn't changed and can be used again.
  const pixels = Buffer.from(source.pixels)
  // The mask has one byte a pixel and the picture four, hence the two counters. Multiplying keeps
  // what was already transparent in the source: 128 in both gives 64, and 0 stays 0.
  for (let index = 0, alpha = 3; index < mask.length; index++, alpha += 4)
    pixels[alpha] = Math.round((pixels[alpha]! * mask[index]!) / 255)
  // Emptiness is judged on the merged pixels, but opacity on the mask alone: a source with
  // transparency of its own doesn't excuse an answer that removed nothing.
  if (isInvisible(pixels) || isOpaque(mask))
    throw new ImageGenerationError('Background removal returned an empty image or no transparent background')
  return encodePng(pixels, source)
}

/** Only the chunk list tells: the decoder reads an animated PNG as its default frame. */
function animatedPng(bytes: Buffer) {
  if (sniffImageType(bytes) !== 'image/png') return false
  // Walks from chunk to chunk by their lengths. The step is at least 12 bytes, so the loop ends;
  // IHDR with 13 bytes of data moves it from 8 to 33.
  for (let start = PNG_SIGNATURE_BYTES; start + CHUNK_FRAME_BYTES <= bytes.length;) {
    const type = bytes.toString('latin1', start + 4, start + 8)
    start += bytes.readUInt32BE(start) + CHUNK_FRAME_BYTES
    // A chunk that reaches past the end of the data isn't counted, and the decoder is left to
    // report the damage.
    if (start > bytes.length || type === 'IEND') return false
    if (type === 'acTL') return true
  }
  return false
}

function isOpaque(alpha: Buffer) {
  return alpha.equals(Buffer.alloc(alpha.length, 255))
}

/**
 * One pixel with any alpha above 0 makes the picture visible, and the search stops there.
 */
function isInvisible(rgba: Buffer) {
  for (let alpha = 3; alpha < rgba.length; alpha += 4) if (rgba[alpha] !== 0) return false
  return true
}

async function decoder(bytes: Buffer) {
  const sharp = await loadSharp()
  // sharp refuses an input with more pixels than this, so a small file that claims a huge size
  // can't use up the memory.
  return sharp(bytes, { limitInputPixels: MAX_MEDIA_TOTAL_PIXELS })
}

async function encodePng(pixels: Buffer, { width, height }: { width: number; height: number }) {
  const sharp = await loadSharp()
  // Raw pixels carry no header, so sharp must be told their size and channel count.
  return sharp(pixels, { raw: { width, height, channels: 4 } })
    .png()
    .toBuffer()
}

/**
 * Makes a handler for catch. Without a status, the error class's own default applies, as it does
 * for the provider's answers.
 */
function ifUndecodable(message: string, status?: number) {
  return (cause: unknown): never => {
    throw cause instanceof ImageGenerationError ? cause : new ImageGenerationError(message, status, { cause })
  }
}
