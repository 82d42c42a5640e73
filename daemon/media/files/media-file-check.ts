import { isUtf8 } from 'node:buffer'
import { basename, extname } from 'node:path'
import { sniffImageType } from '#shared/core/image-type.ts'
import { mediaFileInfo } from '#shared/media/media-files.ts'

/** Enough to tell every type; only an SVG must be given whole, since all of it must be UTF-8. */
export const MEDIA_SIGNATURE_BYTES = 65_536
/** Whitespace, an XML declaration, a comment or the doctype. */
const SVG_PROLOG_ITEM = /\s+|<\?xml[^]*?\?>|<!--[^]*?-->|<!doctype\s+svg(?:\s[^>]*)?>/iy

export type MediaFileCheck = { ok: true; name: string; contentType: string } | { ok: false; error: string }

const IMAGE_EXTENSIONS = { 'image/png': '.png', 'image/jpeg': '.jpg', 'image/webp': '.webp' }

/**
 * Checks a named file from outside. The name that comes back has no folders, and an image's is that of its data: browsers
 * save JPEG pictures under names such as "hero.png".
 */
export function readMediaFile(fileName: string, data: Buffer, expectedType?: string): MediaFileCheck {
  const name = basename(fileName.trim())
  const contentType = mediaFileInfo(name)?.contentType
  if (expectedType && contentType !== expectedType)
    return { ok: false, error: 'File name does not match its media type' }
  if (!contentType) {
    return {
      ok: false,
      error: 'Add images, audio, video or 3D models, named with their type, such as rudidava.png',
    }
  }
  if (isMediaOfType(data, contentType)) return { ok: true, name, contentType }
  const imageType = contentType.startsWith('image/') ? sniffImageType(data) : undefined
  if (imageType) {
    const renamed = name.slice(0, -extname(name).length) + IMAGE_EXTENSIONS[imageType]
    return { ok: true, name: renamed, contentType: imageType }
  }
  const error = expectedType
    ? 'File data does not match its media type'
    : `The file's data isn't the ${contentType} its name says`
  return { ok: false, error }
}

export function isMediaOfType(data: Buffer, contentType: string): boolean {
  const has = (text: string, at = 0) => data.toString('latin1', at, at + text.length) === text
  switch (contentType) {
    case 'image/png':
    case 'image/jpeg':
    case 'image/webp':
      return sniffImageType(data) === contentType
    case 'image/svg+xml':
      return isSvg(data)
    case 'image/gif':
      return has('GIF87a') || has('GIF89a')
    case 'audio/wav':
      return has('RIFF') && has('WAVE', 8)
    case 'audio/mpeg':
      return has('ID3') || (data.length >= 3 && data.readUInt16BE(0) >= 0xffe0) // an MPEG frame sync
    case 'audio/ogg':
      return has('OggS')
    case 'video/webm':
      return has('\x1A\x45\xDF\xA3')
    case 'model/gltf-binary':
      return data.length >= 12 && has('glTF') && data.readUInt32LE(4) === 2
    case 'image/avif':
      return has('ftyp', 4) && hasAvifBrand(data)
    case 'video/mp4':
    case 'video/quicktime':
    case 'audio/mp4':
      return has('ftyp', 4) && !hasAvifBrand(data)
    default:
      return false
  }
}

function isSvg(data: Buffer) {
  if (!isUtf8(data)) return false
  const text = new TextDecoder().decode(data.subarray(0, MEDIA_SIGNATURE_BYTES))
  // Item by item: one pattern for the whole prolog would backtrack exponentially.
  const prolog = new RegExp(SVG_PROLOG_ITEM)
  let end = 0
  while (prolog.test(text)) end = prolog.lastIndex
  return /^<svg(?:\s|\/?>)/i.test(text.slice(end))
}

function hasAvifBrand(data: Buffer) {
  const isAvif = (at: number) => ['avif', 'avis'].includes(data.toString('latin1', at, at + 4))
  const end = Math.min(data.readUInt32BE(0), data.length, MEDIA_SIGNATURE_BYTES)
  for (let at = 16; at + 4 <= end; at += 4) if (isAvif(at)) return true
  return isAvif(8)
}
