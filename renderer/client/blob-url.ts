import { countSvgRepeats } from '#shared/media/svg-repeats.ts'

/** Types that a browser never runs script in, even when it opens them as a page. */
const PASSIVE_TYPE = /^(?:image\/(?:png|jpeg|webp|gif|avif|bmp)|(?:audio|video)\/[\w.-]+)(?:;|$)/

/**
 * The one way to make an address for a blob. A `blob:` address has the interface's origin, so script in it would
 * command the service once the person opens it as a page. An SVG therefore gets a `data:` address, whose origin is
 * opaque, and every other type that could hold script loses its type.
 *
 * The address is revoked when `until` aborts; without one, call `URL.revokeObjectURL`.
 */
export async function blobUrl(blob: Blob, until?: AbortSignal): Promise<string> {
  if (blob.type.startsWith('image/svg+xml')) return svgUrl(await blob.bytes())
  until?.throwIfAborted()
  const url = opaqueBlobUrl(blob)
  until?.addEventListener('abort', () => URL.revokeObjectURL(url))
  return url
}

const MAX_SVG_REPEATS = 10_000

/** An SVG that would block the window gets an address that shows no picture. */
async function svgUrl(bytes: Uint8Array<ArrayBuffer>) {
  const text = decodeXml(bytes)
  if ((await countRepeats(text)) > MAX_SVG_REPEATS) return 'data:,'
  // The browser must read the very text that was checked.
  return `data:image/svg+xml;charset=utf-8;base64,${new TextEncoder().encode(text).toBase64()}`
}

/** Counts those of the SVGs inside it too. */
async function countRepeats(text: string): Promise<number> {
  const { documentElement } = new DOMParser().parseFromString(text, 'image/svg+xml')
  let count = countSvgRepeats(documentElement)
  for (const { attributes } of documentElement.querySelectorAll('[*|href], [src]')) {
    for (const { value } of attributes) {
      if (!/^\s*data:\s*image\/svg/i.test(value)) continue
      const inner = await fetch(value).catch(() => undefined) // malformed, so browsers don't draw it either
      if (inner) count += await countRepeats(decodeXml(await inner.bytes()))
    }
  }
  return count
}

function decodeXml(bytes: Uint8Array<ArrayBuffer>) {
  const start = new TextDecoder('latin1').decode(bytes.subarray(0, 200))
  const declared = /^<\?xml[^>]*\sencoding=["']([\w-]+)/.exec(start)?.[1]
  const encoding = start.startsWith('\xFF\xFE')
    ? 'utf-16le'
    : start.startsWith('\xFE\xFF')
      ? 'utf-16be'
      : declared
  try {
    return new TextDecoder(encoding).decode(bytes)
  } catch {
    return new TextDecoder().decode(bytes) // an encoding that the browser doesn't know
  }
}

/** For downloads and for bytes of a known kind. An SVG doesn't show through this address. */
export function opaqueBlobUrl(blob: Blob): string {
  const passive = PASSIVE_TYPE.test(blob.type) ? blob : blob.slice(0, blob.size, 'application/octet-stream')
  // oxlint-disable-next-line no-restricted-properties
  return URL.createObjectURL(passive)
}
