import { desktopBridge } from '../../client/desktop-bridge.ts'
import { encodeWebp } from '../../ui/images/webp.ts'

interface CapturedImage {
  blob: Blob
  width: number
  height: number
}

const WEBP_QUALITY = 0.8

/** A WebP picture of an element as it is on screen, or nothing where no picture can be taken. */
export async function capturePreviewImage(
  element: Element,
  maxWidth: number,
  capture?: () => Promise<Uint8Array<ArrayBuffer>>,
): Promise<CapturedImage | undefined> {
  const bridge = desktopBridge()
  const { x, y, width, height } = element.getBoundingClientRect()
  const take = capture ?? (bridge?.capturePage && (() => bridge.capturePage!({ x, y, width, height })))
  if (!take || width < 1 || height < 1) return undefined

  const picture = await createImageBitmap(new Blob([await take()]))
  try {
    return await scaledWebp(picture, maxWidth)
  } finally {
    picture.close()
  }
}

export async function capturePreviewBlob(
  ...args: Parameters<typeof capturePreviewImage>
): Promise<Blob | undefined> {
  return (await capturePreviewImage(...args))?.blob
}

async function scaledWebp(picture: ImageBitmap, maxWidth: number) {
  const width = Math.min(maxWidth, picture.width)
  const height = Math.max(Math.round((picture.height * width) / picture.width), 1)
  return { blob: await encodeWebp(picture, { width, height, quality: WEBP_QUALITY }), width, height }
}
