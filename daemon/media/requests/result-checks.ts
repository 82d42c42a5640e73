import { sniffImageType } from '#shared/core/image-type.ts'
import { isMediaOfType } from '../files/media-file-check.ts'
import { ImageGenerationError, RefusedImageError, VideoGenerationError } from '../media-error.ts'

export const MAX_IMAGE_BYTES = 200 * 1024 * 1024
/** An answer that carries a picture as base64. */
export const MAX_IMAGE_ANSWER_BYTES = Math.ceil(MAX_IMAGE_BYTES / 3) * 4
export const MAX_VIDEO_BYTES = 1024 * 1024 * 1024

/** The boxes that an MP4 or QuickTime file can begin with. */
const FIRST_BOXES = new Set(['ftyp', 'styp', 'moov', 'mdat', 'free', 'skip', 'wide'])
/** Pictures that a project takes, but that a generation doesn't give. */
const OTHER_IMAGE_TYPES = ['image/gif', 'image/avif', 'image/svg+xml']

/** The picture with its real type. Providers also answer 200 with an empty body or an error page. */
export function checkedImage(bytes: Buffer) {
  const mediaType = sniffImageType(bytes)
  if (!mediaType) throw imageRefusal('The provider returned no PNG, JPEG or WebP image', bytes)
  return { bytes, mediaType }
}

/** The failure for a paid result that is refused. It carries the bytes when they are a picture. */
export function imageRefusal(message: string, bytes: Buffer): ImageGenerationError {
  const mediaType = sniffImageType(bytes) ?? OTHER_IMAGE_TYPES.find((type) => isMediaOfType(bytes, type))
  return mediaType ? new RefusedImageError(message, { bytes, mediaType }) : new ImageGenerationError(message)
}

export function checkedVideo(bytes: Buffer) {
  const isVideo = FIRST_BOXES.has(bytes.toString('latin1', 4, 8)) || isMediaOfType(bytes, 'video/webm')
  if (!isVideo) throw new VideoGenerationError('The provider returned a file that is not a video')
  return { bytes, mediaType: 'video/mp4' as const }
}
