import { svgPictureUrl } from './svg-picture.ts'

/** Types that a browser never runs script in, even when it opens them as a page. */
const PASSIVE_TYPE = /^(?:image\/(?:png|jpeg|webp|gif|avif|bmp)|(?:audio|video)\/[\w.-]+)(?:;|$)/

/**
 * The one way to make an address for a blob. A `blob:` address has the interface's origin, so script in it would
 * command the service once the person opens it as a page. Of an SVG there is a picture only, and every other type that
 * could hold script loses its type.
 *
 * The address is revoked when `until` aborts; without one, call `URL.revokeObjectURL`.
 */
export async function blobUrl(blob: Blob, until?: AbortSignal): Promise<string> {
  if (blob.type.startsWith('image/svg+xml')) return svgPictureUrl(blob, until)
  until?.throwIfAborted()
  const url = opaqueBlobUrl(blob)
  until?.addEventListener('abort', () => URL.revokeObjectURL(url))
  return url
}

/** For downloads and for bytes of a known kind. An SVG doesn't show through this address. */
export function opaqueBlobUrl(blob: Blob): string {
  const passive = PASSIVE_TYPE.test(blob.type) ? blob : blob.slice(0, blob.size, 'application/octet-stream')
  // oxlint-disable-next-line no-restricted-properties
  return URL.createObjectURL(passive)
}
