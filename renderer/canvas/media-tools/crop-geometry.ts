import { clamp, type Size } from '../model/board-layout.ts'

export const CROP_HANDLES = ['nw', 'n', 'ne', 'e', 'se', 's', 'sw', 'w'] as const
export type CropHandle = (typeof CROP_HANDLES)[number] | 'move' | 'draw'

/** In the image's own pixels. */
export interface CropRectangle extends Size {
  left: number
  top: number
}

interface Point {
  x: number
  y: number
}

export interface CropDrag {
  handle: CropHandle
  start: Point
  rectangle: CropRectangle
}

/** The largest rectangle of this ratio in the middle of the image. */
export function centredCrop(image: Size, ratio: number): CropRectangle {
  const width = Math.min(image.width, image.height * ratio)
  const height = width / ratio
  return { left: (image.width - width) / 2, top: (image.height - height) / 2, width, height }
}

/** Rounds the edges, so that the result never leaves the image. */
export function wholePixels(rectangle: CropRectangle, image: Size): CropRectangle {
  const left = Math.max(0, Math.round(rectangle.left))
  const top = Math.max(0, Math.round(rectangle.top))
  const right = Math.min(image.width, Math.round(rectangle.left + rectangle.width))
  const bottom = Math.min(image.height, Math.round(rectangle.top + rectangle.height))
  return { left, top, width: right - left, height: bottom - top }
}

export function handlePoint(handle: CropHandle, { left, top, width, height }: CropRectangle): Point {
  const share = (low: string, high: string) => (handle.includes(low) ? 0 : handle.includes(high) ? 1 : 0.5)
  return { x: left + width * share('w', 'e'), y: top + height * share('n', 's') }
}

/** Where a drag to `pointer` leaves the rectangle. Nothing when a ratio can't be kept there. */
export function draggedCrop(
  { handle, start, rectangle }: CropDrag,
  pointer: Point,
  image: Size,
  ratio?: number,
): CropRectangle | undefined {
  const { left, top, width, height } = rectangle
  if (handle === 'move') {
    return {
      ...rectangle,
      left: clamp(left + pointer.x - start.x, 0, image.width - width),
      top: clamp(top + pointer.y - start.y, 0, image.height - height),
    }
  }

  const [right, bottom] = [left + width, top + height]
  const keepsWidth = handle === 'n' || handle === 's'
  const keepsHeight = handle === 'e' || handle === 'w'
  const anchor =
    handle === 'draw'
      ? start
      : { x: handle.includes('w') ? right : left, y: handle.includes('n') ? bottom : top }
  const corner = { x: keepsWidth ? right : pointer.x, y: keepsHeight ? bottom : pointer.y }
  if (ratio === undefined) return spanning(anchor, corner)

  const [across, down] = [corner.x < anchor.x ? -1 : 1, corner.y < anchor.y ? -1 : 1]
  const [reachX, reachY] = [Math.abs(corner.x - anchor.x), Math.abs(corner.y - anchor.y)]
  // An edge handle alone decides the size; otherwise it could never make the rectangle smaller.
  const wanted = keepsWidth ? reachY * ratio : keepsHeight ? reachX : Math.max(reachX, reachY * ratio)
  const roomX = across > 0 ? image.width - anchor.x : anchor.x
  const roomY = down > 0 ? image.height - anchor.y : anchor.y
  const fitted = Math.min(wanted, roomX, roomY * ratio)
  if (wanted === 0) return undefined
  return spanning(anchor, { x: anchor.x + across * fitted, y: anchor.y + (down * fitted) / ratio })
}

function spanning(from: Point, to: Point): CropRectangle {
  return {
    left: Math.min(from.x, to.x),
    top: Math.min(from.y, to.y),
    width: Math.abs(to.x - from.x),
    height: Math.abs(to.y - from.y),
  }
}
