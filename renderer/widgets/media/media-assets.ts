import { saveBlob } from '../../client/downloads.ts'

const DOWNLOAD_EXTENSIONS = new Map([
  ['image/png', 'png'],
  ['image/jpeg', 'jpg'],
  ['image/svg+xml', 'svg'],
  ['image/webp', 'webp'],
  ['video/mp4', 'mp4'],
  ['video/quicktime', 'mov'],
  ['video/webm', 'webm'],
  ['audio/mpeg', 'mp3'],
  ['audio/wav', 'wav'],
  ['model/gltf-binary', 'glb'],
])
/** Windows keeps these names for devices, whatever follows a dot. */
const RESERVED_DEVICE_NAMES = /^(?:con|prn|aux|nul|(?:com|lpt)[1-9])(?:\.|$)/i
// oxlint-disable-next-line no-control-regex
const REFUSED_CHARACTERS = /[<>:"/\\|?*\u0000-\u001f\u007f]/g
const MAX_NAME_BYTES = 200
const SMALL_IMAGE_SIDE = 128

/** A name that every desktop file system takes. The extension comes from the fallback name, else from the content. */
export function downloadFileName(preferred: string | undefined, fallback: string, contentType = ''): string {
  const known = DOWNLOAD_EXTENSIONS.get(contentType)
  const extension = /\.[a-z\d]{1,10}$/i.exec(fallback)?.[0] ?? (known ? `.${known}` : '')
  let name = cleanName(preferred ?? '', extension) || cleanName(fallback, extension) || 'asset'
  if (RESERVED_DEVICE_NAMES.test(name)) name = `_${name}`
  return withinBytes(name, MAX_NAME_BYTES - extension.length).replace(/[.\s]+$/, '') + extension
}

/** Saves a blob under a name, which gets the extension of its content when it has none. */
export function downloadBlob(blob: Blob, name: string) {
  const extension = DOWNLOAD_EXTENSIONS.get(blob.type)
  saveBlob(blob, extension && !/\.[a-z\d]+$/i.test(name) ? `${name}.${extension}` : name)
}

/** Small images are drawn as pixel art. */
export function isSmallImage({
  mediaType,
  width,
  height,
}: {
  mediaType: string
  width?: number
  height?: number
}) {
  return mediaType === 'image' && !!width && !!height && Math.max(width, height) <= SMALL_IMAGE_SIDE
}

export function withAssetId<Asset extends { id: string }>(asset: Asset): Asset & { assetId: string } {
  return { ...asset, assetId: asset.id }
}

function cleanName(name: string, extension: string) {
  let clean = name.replace(REFUSED_CHARACTERS, '').trim()
  if (extension && clean.toLowerCase().endsWith(extension.toLowerCase()))
    clean = clean.slice(0, -extension.length)
  return clean.replace(/^[.\s]+|[.\s]+$/g, '')
}

/** The beginning of a text that fits, never cutting a character in two. */
function withinBytes(text: string, most: number) {
  const { read } = new TextEncoder().encodeInto(text, new Uint8Array(most))
  return text.slice(0, read)
}
