/*
 * Tells an attachment's kind and, where it can, its media type from its name and first bytes.
 * Detection looks up the extension in a table first, then matches signatures at the start of the
 * content, and last falls back to a list of text extensions. The signature step also works alone,
 * for callers that must check stored content against a recorded type.
 */
import { posix } from 'node:path'
import type { AttachmentKind } from '#shared/agent/turns.ts'
import { sniffImageType } from '#shared/core/image-type.ts'

interface AttachmentType {
  kind: AttachmentKind
  mediaType?: string
}

const KINDS_BY_EXTENSION: [AttachmentKind, string][] = [
  ['document', 'doc docx xls xlsx ppt pptx odt ods odp epub'],
  ['audio', 'mp3 wav m4a flac ogg'],
  ['video', 'mp4 mov webm mkv avi'],
  ['model', 'glb gltf obj fbx usdz'],
  ['archive', 'zip tar gz tgz 7z rar'],
]
/** Images that the model isn't sent, but the agent may read. */
const OTHER_IMAGES: Record<string, string> = {
  svg: 'image/svg+xml',
  avif: 'image/avif',
  heic: 'image/heic',
  heif: 'image/heif',
  bmp: 'image/bmp',
  tif: 'image/tiff',
  tiff: 'image/tiff',
  ico: 'image/x-icon',
}
const TEXT_EXTENSIONS =
  'txt md mdx json jsonc yaml yml toml xml csv ts tsx js jsx mjs cjs css html py gd tscn shader rs go java c cc cpp h hpp sh sql'

/**
 * An entry here settles the type without a look at the bytes, so a docx, which is a zip inside,
 * stays a document.
 */
const TYPES = new Map<string, AttachmentType>([
  ...KINDS_BY_EXTENSION.flatMap(([kind, extensions]) =>
    extensions.split(' ').map((extension): [string, AttachmentType] => [extension, { kind }]),
  ),
  ...Object.entries(OTHER_IMAGES).map(([extension, mediaType]): [string, AttachmentType] => [
    extension,
    { kind: 'image', mediaType },
  ]),
])
const TEXTS = new Set(TEXT_EXTENSIONS.split(' '))

/** Some types are detected by the name alone; for the rest, the magic bytes win over the name. */
export function detectAttachment(name: string, start: Uint8Array): AttachmentType {
  // Only the last extension counts: `a.tar.gz` gives `gz`, and a name without one gives an empty
  // string, which matches no entry.
  const extension = posix.extname(name).slice(1).toLowerCase()
  const known = TYPES.get(extension)
  if (known) return known
  const mediaType = sniffContentType(start)
  if (mediaType) return { kind: contentKind(mediaType), mediaType }
  return TEXTS.has(extension) ? { kind: 'text', mediaType: 'text/plain' } : { kind: 'binary' }
}

function contentKind(mediaType: string): AttachmentKind {
  if (mediaType.startsWith('image/')) return 'image'
  // Besides images, the signatures yield only PDF, zip and gzip, so a signature of another sort
  // needs its own case here.
  return mediaType === 'application/pdf' ? 'document' : 'archive'
}

const SIGNATURES: [string, string][] = [
  ['GIF87a', 'image/gif'],
  ['GIF89a', 'image/gif'],
  ['BM', 'image/bmp'],
  ['II*\0', 'image/tiff'],
  ['MM\0*', 'image/tiff'],
  ['\0\0\u0001\0', 'image/x-icon'],
  ['%PDF', 'application/pdf'],
  ['PK\u0003\u0004', 'application/zip'],
  ['\u001F\u008B', 'application/gzip'],
]
const AVIF_BRANDS = new Set(['avif', 'avis', 'heic', 'heix', 'hevc', 'hevx', 'mif1'])

/** Detects a file's content type from its first 16 bytes. */
export function sniffContentType(bytes: Uint8Array): string | undefined {
  const image = sniffImageType(bytes)
  if (image) return image
  // Each byte becomes one character of the same code, so string comparison works on binary data.
  const start = String.fromCharCode(...bytes.subarray(0, 16))
  if (start.slice(4, 8) === 'ftyp' && AVIF_BRANDS.has(start.slice(8, 12))) return 'image/avif'
  return SIGNATURES.find(([signature]) => start.startsWith(signature))?.[1]
}
