/*
 * Turns the usage card from an SVG element into a PNG and prepares the avatar for it. Both ways
 * load a picture and draw it on a canvas: the card becomes a blob, the avatar a data URL that can
 * stand inside the card.
 */
import { useRead } from '../../../client/use-read.ts'

const AVATAR_EMBED_SIZE = 256

export async function renderUsageCardPng(card: SVGSVGElement, scale: number): Promise<Blob> {
  // The card needs plain numbers in these attributes, as a value like 100% would give NaN. 1200 by
  // 640 at scale 2 becomes 2400 by 1280 pixels.
  const width = Number(card.getAttribute('width'))
  const height = Number(card.getAttribute('height'))
  const markup = new XMLSerializer().serializeToString(card)
  // The encoding is needed because a bare # in a colour would end the data URL's content.
  const image = await loadImage(`data:image/svg+xml;charset=utf-8,${encodeURIComponent(markup)}`)
  const canvas = drawOnCanvas(image, width * scale, height * scale)
  const png = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/png'))
  if (!png) throw new Error('Could not encode the image')
  return png
}

/** The picture as a data URL, since an SVG drawn as an image loads nothing. `undefined` until then, and if it fails. */
export function useEmbeddedAvatar(url: string | undefined, enabled: boolean): string | undefined {
  return useRead(['embedded-avatar', url], () => embedAvatar(url!), { enabled: enabled && url !== undefined })
    .data
}

async function embedAvatar(url: string) {
  const image = await loadImage(url)
  // The shorter side shrinks to 256 and is never enlarged: 1024 by 512 becomes 512 by 256.
  const scale = Math.min(1, AVATAR_EMBED_SIZE / Math.min(image.width, image.height))
  return drawOnCanvas(image, image.width * scale, image.height * scale).toDataURL('image/png')
}

async function loadImage(url: string) {
  // The properties are set in this order. crossOrigin has to come before src, or the canvas could
  // refuse to export a picture from another origin.
  const image = Object.assign(new Image(), {
    crossOrigin: 'anonymous',
    referrerPolicy: 'no-referrer',
    src: url,
  })
  // This rejects if the picture can't be loaded or decoded, so callers don't draw an unfinished
  // one.
  await image.decode()
  return image
}

function drawOnCanvas(image: HTMLImageElement, width: number, height: number) {
  const canvas = Object.assign(document.createElement('canvas'), {
    width: Math.round(width),
    height: Math.round(height),
  })
  const context = canvas.getContext('2d')
  if (!context) throw new Error('Canvas is unavailable')
  context.drawImage(image, 0, 0, canvas.width, canvas.height)
  return canvas
}
