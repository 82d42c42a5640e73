/*
 * Reads the images that a plugin package ships and returns each with its media type and content
 * hash. Icons and screenshots share one path-checked, size-bounded read, then part ways: a
 * screenshot only needs a recognised raster signature, while an icon is also checked in full, SVG
 * on a package thread and raster through sharp. Icons that pass are remembered by hash in a
 * module-wide set, so the same bytes are checked once while they stay in it.
 */
import { createHash } from 'node:crypto'
import { lstat, realpath } from 'node:fs/promises'
import { join } from 'node:path'
import { sniffImageType } from '#shared/core/image-type.ts'
import { sizeText } from '#shared/core/limit-text.ts'
import { asRecord } from '#shared/core/record.ts'
import { PLUGIN_SCREENSHOT_MAX_BYTES } from '#shared/plugins/manifest/index.ts'
import { isPluginIcon, PLUGIN_ICON_MEDIA_TYPES } from '#shared/plugins/plugin-icon.ts'
import { PLUGIN_ICON_MAX_BYTES, PLUGIN_ICON_MAX_DIMENSION } from '#shared/plugins/plugin-package.ts'
import { FileTooLargeError, NotAFileError, readFileBounded } from '../../core/files/bounded-read.ts'
import { isInside } from '../../core/files/contained-path.ts'
import { loadSharp } from '../../core/image-library.ts'
import { packageThreads } from './index.ts'

const VALIDATED_ICON_CACHE_LIMIT = 128
/** Revisions of the icons that passed, oldest first. Keyed by content, so every caller can share it. */
const validated = new Set<string>()

export interface PluginImage {
  bytes: Buffer
  /** Judged from the bytes. */
  mediaType: string
  /** SHA-256 of the bytes. */
  revision: string
}

/** `undefined` for anything but an icon of type "asset". Throws a sentence for the person when the file is refused. */
export async function readPluginIconAsset(root: string, icon: unknown): Promise<PluginImage | undefined> {
  if (asRecord(icon).type !== 'asset') return undefined
  if (!isPluginIcon(icon)) throw new Error('Invalid plugin icon path')
  const bytes = await readPackageImage(root, icon.path, PLUGIN_ICON_MAX_BYTES)
  // The extension picks the type that the bytes must turn out to be: for "./art/icon.png" the key
  // is "png", so WebP bytes under that name are refused.
  return validatePluginIconImage(bytes, PLUGIN_ICON_MEDIA_TYPES[icon.path.split('.').at(-1)!])
}

/** Also for covers. Only raster images pass, so nothing in them can run. */
export async function readPluginScreenshot(root: string, path: string): Promise<PluginImage> {
  const bytes = await readPackageImage(root, path, PLUGIN_SCREENSHOT_MAX_BYTES)
  const mediaType = sniffImageType(bytes)
  if (!mediaType) throw new Error('Plugin screenshots must be PNG, JPEG or WebP')
  return imageOf(bytes, mediaType)
}

export async function validatePluginIconImage(bytes: Buffer, expectedType?: string): Promise<PluginImage> {
  if (bytes.length === 0 || bytes.length > PLUGIN_ICON_MAX_BYTES) {
    throw new Error(`Plugin icons must be between 1 byte and ${sizeText(PLUGIN_ICON_MAX_BYTES)}`)
  }
  // Bytes without a known raster signature are taken for SVG here. Anything else, such as plain
  // text, then fails in the SVG check.
  const mediaType = sniffImageType(bytes) ?? 'image/svg+xml'
  if (mediaType === 'image/jpeg' || (expectedType && mediaType !== expectedType)) {
    throw new Error('Choose a PNG, WebP, or static SVG plugin icon')
  }
  const image = imageOf(bytes, mediaType)
  // Looked up after the type check, so a remembered image is still refused under the wrong
  // extension.
  if (validated.has(image.revision)) return image

  await (mediaType === 'image/svg+xml' ? packageThreads.run('validateSvg', bytes) : validateRaster(bytes))
  validated.add(image.revision)
  // A Set iterates in insertion order, so its first value is the oldest: adding the 129th revision
  // drops the first. A hit doesn't renew a revision's place.
  if (validated.size > VALIDATED_ICON_CACHE_LIMIT) validated.delete(validated.values().next().value!)
  return image
}

/** The size comes from the header first: a small file can decode to gigabytes. */
async function validateRaster(bytes: Buffer) {
  const sharp = await loadSharp()
  // The pixel limit is off for this header read, so that an oversized image reaches the size
  // message below instead of an error from sharp.
  const { width, height } = await sharp(bytes, { limitInputPixels: false }).metadata().catch(undecodable)
  if ([width, height].some((side) => side === 0 || side > PLUGIN_ICON_MAX_DIMENSION)) {
    throw new Error(
      `Plugin icons must be at most ${PLUGIN_ICON_MAX_DIMENSION} × ${PLUGIN_ICON_MAX_DIMENSION} pixels`,
    )
  }
  // The pixels are thrown away. Decoding them shows that the data behind a good header is readable
  // too.
  await sharp(bytes).raw().toBuffer().catch(undecodable)
}

function undecodable(cause: Error): never {
  throw new Error(cause.message || 'The plugin icon could not be decoded', { cause })
}

async function readPackageImage(root: string, name: string, maxBytes: number) {
  const realRoot = await realpath(root)
  let path = realRoot
  // Each segment is checked before the next is joined, because `realpath` below would follow a
  // link without a word. The root itself may be reached through a link, as it was resolved first.
  for (const segment of name.replace(/^\.\//, '').split('/')) {
    path = join(path, segment)
    if ((await lstat(path)).isSymbolicLink()) throw new Error('Plugin images must not contain symbolic links')
  }
  const target = await realpath(path)
  // `join` resolves "..", so a name can climb out during the walk. A name such as "." ends at the
  // root itself.
  if (target === realRoot || !isInside(target, realRoot))
    throw new Error('Plugin image must be inside its package')
  return readFileBounded(target, maxBytes, { followLinks: false }).catch((cause: unknown) => {
    if (!(cause instanceof FileTooLargeError || cause instanceof NotAFileError)) throw cause
    throw new Error(`Plugin images must be files up to ${maxBytes / 1024 / 1024} MB`, { cause })
  })
}

export function imageOf(bytes: Buffer, mediaType: string): PluginImage {
  return { bytes, mediaType, revision: createHash('sha256').update(bytes).digest('hex') }
}
