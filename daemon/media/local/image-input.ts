import type { Sharp, SharpOptions } from 'sharp'
import { loadSharp } from '../../core/image-library.ts'
import { checkPixelBudget } from './media-limits.ts'

export const MAX_INPUT_PIXELS = 100_000_000
export const TRANSPARENT = { r: 0, g: 0, b: 0, alpha: 0 }

export interface Size {
  width: number
  height: number
}

/** The first frame of a file, with its EXIF orientation applied. */
export async function openImage(path: string, options: SharpOptions = {}): Promise<Sharp> {
  const sharp = await loadSharp()
  return sharp(path, { limitInputPixels: MAX_INPUT_PIXELS, autoOrient: true, ...options })
}

/** The size of a file's first frame once it is oriented. `subject` names the file in the failure. */
export async function orientedSize(path: string, subject: 'image' | 'layer' | 'frame'): Promise<Size> {
  const { width, height } = (await (await openImage(path)).metadata()).autoOrient
  if (!width || !height) throw new Error(`Could not read ${subject} dimensions`)
  return { width, height }
}

/** The pixels of the files together; fails as soon as they pass the budget. */
export async function inputPixels(paths: readonly string[]): Promise<number> {
  let pixels = 0
  for (const path of paths) {
    const { width, height } = await orientedSize(path, 'image')
    pixels += width * height
    checkPixelBudget(pixels)
  }
  return pixels
}
