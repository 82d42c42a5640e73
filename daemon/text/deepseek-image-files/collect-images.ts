/*
 * Finds the inline images in a request to a model, decodes and hashes them, and refuses the
 * request if one is malformed or the limits are exceeded. Each part keeps a reference to its
 * block, so a caller can change the request in place.
 */
import { createHash } from 'node:crypto'
import { isRecord } from '#shared/core/record.ts'

const MIB = 1024 * 1024
const IMAGE_LIMIT = 64 * MIB
const MAX_IMAGES = 600
const MAX_IMAGE_BYTES = 200 * MIB

/** An inline image of a request, with the block that holds it. */
export interface ImagePart {
  block: Record<string, unknown>
  bytes: Buffer<ArrayBuffer>
  mime: string
  hash: string
  /** True for the Responses format, false for chat completions. */
  responses: boolean
}

/** The inline images of a chat-completions or Responses request, repeated ones too. */
export function collectImages(payload: Record<string, unknown>): ImagePart[] {
  // Takes `messages` if it is an array, otherwise `input`; with neither, the result is empty.
  const items = [payload.messages, payload.input].find(Array.isArray) ?? []
  // A repeated image is decoded once, and its parts share the same bytes and hash.
  const decoded = new Map<string, ReturnType<typeof decode>>()
  const parts = items.filter(isRecord).flatMap(({ content, output }) =>
    [content, output]
      .filter(Array.isArray)
      .flat()
      .filter(isRecord)
      .flatMap((block): ImagePart[] => {
        const url = imageUrl(block)
        if (typeof url !== 'string' || !url.startsWith('data:image/')) return []
        const image = decoded.get(url) ?? decode(url)
        decoded.set(url, image)
        return [{ block, ...image, responses: block.type === 'input_image' }]
      }),
  )
  // Repeated images count each time: one of 60 MiB used four times makes 240 MiB and is refused.
  const size = parts.reduce((sum, { bytes }) => sum + bytes.length, 0)
  if (parts.length > MAX_IMAGES || size > MAX_IMAGE_BYTES)
    throw new Error(
      'DeepSeek accepts at most 600 images / 200 MiB of image files per request. No images were removed.',
    )
  return parts
}

/**
 * Chat completions wrap the address in an object, `image_url: { url }`, while Responses put the
 * string there directly.
 */
function imageUrl({ type, image_url: url }: Record<string, unknown>): unknown {
  if (type === 'image_url') return isRecord(url) ? url.url : undefined
  return type === 'input_image' ? url : undefined
}

const IMAGE_DATA_URL = /^data:(image\/(?:png|jpeg|jpg|gif|webp));base64,([a-z0-9+/]+={0,2})$/i

function decode(url: string) {
  const [, type, data] = IMAGE_DATA_URL.exec(url) ?? []
  // `Buffer.from` skips invalid base64 without an error, so the text is checked first: "AAAA"
  // gives three bytes, while five characters are refused.
  if (!type || !data || data.length % 4 !== 0)
    throw new Error('Invalid inline image; the original image was retained locally.')
  const bytes = Buffer.from(data, 'base64')
  if (bytes.length > IMAGE_LIMIT)
    throw new Error(
      'DeepSeek Files API accepts images up to 64 MiB. The original image was retained locally.',
    )
  return {
    bytes,
    mime: type.toLowerCase().replace('image/jpg', 'image/jpeg'),
    hash: createHash('sha256').update(bytes).digest('hex'),
  }
}
