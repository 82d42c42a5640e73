/**
 * Encodes a picture, or one area of it, as WebP, stretched to the given width and height whatever
 * its proportions.
 */
interface WebpOptions {
  /** The part of the picture to take; without it the whole. */
  area?: { x: number; y: number; width: number; height: number }
  width: number
  height: number
  quality: number
}

export function encodeWebp(picture: ImageBitmap, options: WebpOptions): Promise<Blob> {
  const { area = { x: 0, y: 0, width: picture.width, height: picture.height }, quality } = options
  // An empty canvas can't be encoded, so 400 by 0 becomes 400 by 1.
  const [width, height] = [Math.max(options.width, 1), Math.max(options.height, 1)]
  const canvas = new OffscreenCanvas(width, height)
  const drawing = canvas.getContext('2d')!
  drawing.drawImage(picture, area.x, area.y, area.width, area.height, 0, 0, width, height)
  return canvas.convertToBlob({ type: 'image/webp', quality })
}
