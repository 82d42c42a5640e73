import { sniffImageType } from '#shared/core/image-type.ts'
import { ImageGenerationError, VideoGenerationError } from '../media-error.ts'

export const MAX_IMAGE_BYTES = 200 * 1024 * 1024
/** An answer that carries a picture as base64. */
export const MAX_IMAGE_ANSWER_BYTES = Math.ceil(MAX_IMAGE_BYTES / 3) * 4
export const MAX_VIDEO_BYTES = 1024 * 1024 * 1024

/** The boxes that an MP4 or QuickTime file can begin with. */
const FIRST_BOXES = new Set(['ftyp', 'styp', 'moov', 'mdat', 'free', 'skip', 'wide'])
const WEBM_SIGNATURE = Buffer.from([0x1a, 0x45, 0xdf, 0xa3])

/** The picture with its real type. Providers also answer 200 with an empty body or an error page. */
export function checkedImage(bytes: Buffer) {
  const mediaType = sniffImageType(bytes)
  if (!mediaType) throw new ImageGenerationError('The provider returned no PNG, JPEG or WebP image')
  return { bytes, mediaType }
}

export function checkedVideo(bytes: Buffer) {
  const isVideo =
    FIRST_BOXES.has(bytes.toString('latin1', 4, 8)) || bytes.subarray(0, 4).equals(WEBM_SIGNATURE)
  if (!isVideo) throw new VideoGenerationError('The provider returned a file that is not a video')
  return { bytes, mediaType: 'video/mp4' as const }
}
