/*
 * Stacks pictures on a transparent canvas and returns one PNG. The canvas, the layer count and the
 * input pixels are checked first; then each drawn layer is scaled, clipped to the canvas, faded
 * and kept as a small PNG with its position, and one composite call puts them together in list
 * order. Separate totals bound the input pixels, the scaled pixels and the bytes of the small
 * PNGs. Layers that are hidden or have opacity 0 are still validated, but their files stay
 * unopened.
 */
import { setImmediate as nextTask } from 'node:timers/promises'
import type { OverlayOptions, Region } from 'sharp'
import { MAX_MEDIA_FRAMES, MAX_MEDIA_OUTPUT_BYTES } from '#shared/media/media-tools.ts'
import { loadSharp } from '../../core/image-library.ts'
import {
  inputPixels,
  MAX_INPUT_PIXELS,
  openImage,
  orientedSize,
  TRANSPARENT,
  type Size,
} from './image-input.ts'
import {
  boundedOutput,
  checkInteger,
  checkNumber,
  checkPixelBudget,
  MediaLimitError,
  type MediaOutput,
  OUTPUT_LIMIT,
} from './media-limits.ts'

const MAX_SIDE = 16_384
/** About a millisecond of work on the event loop. */
const FADE_SLICE_BYTES = 1024 * 1024

/**
 * `x` and `y` place the top left corner of the scaled picture in canvas pixels, and may be
 * negative.
 */
export interface ImageLayer {
  x: number
  y: number
  scale: number
  opacity: number
  visible: boolean
}

export interface LayersRequest extends Size {
  inputPaths: readonly string[]
  /** One for each input; the first lies at the bottom. */
  layers: readonly ImageLayer[]
}

export async function composeImageLayers(request: LayersRequest): Promise<MediaOutput> {
  const { inputPaths, layers, width, height } = request
  checkInteger('width', width, [1, MAX_SIDE])
  checkInteger('height', height, [1, MAX_SIDE])
  // Both sides can be in range and the area still too large: 16384 by 6104 is just over 100
  // million pixels.
  if (width * height > MAX_INPUT_PIXELS) throw new Error('Layer canvas is too large')
  // Equal lengths are what lets the code below pair a path with its layer by index.
  if (layers.length !== inputPaths.length || layers.length < 1 || layers.length > MAX_MEDIA_FRAMES) {
    throw new Error(`Layers must match 1-${MAX_MEDIA_FRAMES} input images`)
  }
  checkPixelBudget(width * height)
  await inputPixels(inputPaths.filter((_, index) => isDrawn(layers[index]!)))

  const parts = await renderLayers(request)
  const sharp = await loadSharp()
  const canvas = sharp({ create: { width, height, channels: 4, background: TRANSPARENT } })
  const bytes = await canvas.composite(parts).png().toBuffer()
  return boundedOutput({ name: 'composed-layers.png', bytes, mediaType: 'image/png' })
}

function isDrawn({ visible, opacity }: ImageLayer) {
  return visible && opacity !== 0
}

/** The part of each layer that lies on the canvas, as a PNG with its position. */
async function renderLayers({ inputPaths, layers, ...canvas }: LayersRequest) {
  const parts: OverlayOptions[] = []
  let pixels = 0
  let bytes = 0
  for (const [index, layer] of layers.entries()) {
    // Comes before the skip, so a bad value is refused even in a hidden layer.
    checkLayer(layer)
    if (!isDrawn(layer)) continue

    const path = inputPaths[index]!
    const size = scaled(await orientedSize(path, 'layer'), layer.scale)
    // Counts the whole scaled layer, including what the canvas will clip, and adds up over the
    // layers.
    pixels += size.width * size.height
    checkPixelBudget(pixels)
    checkInteger('layer width', size.width, [1, MAX_SIDE])
    checkInteger('layer height', size.height, [1, MAX_SIDE])
    const region = regionOnCanvas(layer, size, canvas)
    if (!region) continue

    const input = await renderRegion(path, { size, region, opacity: layer.opacity })
    // The PNGs all stay in memory until the composite call, so their sizes are added up too.
    bytes += input.length
    if (bytes > MAX_MEDIA_OUTPUT_BYTES)
      throw new MediaLimitError(`Media intermediate images exceed ${OUTPUT_LIMIT}`)
    // Never negative: a layer at x -1 has a region that starts at 1, which puts it at 0.
    parts.push({ input, left: layer.x + region.left, top: layer.y + region.top })
  }
  return parts
}

function checkLayer({ x, y, scale, opacity, visible }: ImageLayer) {
  checkInteger('layer.x', x, [-MAX_SIDE, MAX_SIDE])
  checkInteger('layer.y', y, [-MAX_SIDE, MAX_SIDE])
  checkNumber('layer.scale', scale, [0.05, 8])
  checkNumber('layer.opacity', opacity, [0, 1])
  if (typeof visible !== 'boolean') throw new Error('layer.visible must be a boolean')
}

function scaled({ width, height }: Size, scale: number): Size {
  // Keeps at least one pixel a side: 1 pixel at scale 0.05 would round to 0.
  return { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) }
}

/** In the scaled layer's own coordinates; `undefined` when the layer lies wholly off the canvas. */
function regionOnCanvas({ x, y }: ImageLayer, size: Size, canvas: Size): Region | undefined {
  // A 3 by 3 layer at (-1, -2) on a 5 by 1 canvas gives left 1, top 2, width min(3, 6) - 1 = 2 and
  // height min(3, 3) - 2 = 1.
  const left = Math.max(0, -x)
  const top = Math.max(0, -y)
  const width = Math.min(size.width, canvas.width - x) - left
  const height = Math.min(size.height, canvas.height - y) - top
  return width > 0 && height > 0 ? { left, top, width, height } : undefined
}

async function renderRegion(path: string, part: { size: Size; region: Region; opacity: number }) {
  const { size, region, opacity } = part
  // `fill` yields exactly the computed size, where the default fit would crop to keep the
  // proportions. The region is in scaled pixels, so it is extracted after the resize. The alpha
  // channel has to exist, because `fade` changes the last channel of each pixel.
  const image = (await openImage(path))
    .resize({ ...size, fit: 'fill' })
    .extract(region)
    .ensureAlpha()
  if (opacity === 1) return image.png().toBuffer()

  const { data, info } = await image.raw().toBuffer({ resolveWithObject: true })
  const { width, height, channels } = info
  await fade(data, channels, opacity)
  const sharp = await loadSharp()
  return sharp(data, { raw: { width, height, channels } }).png().toBuffer()
}

/** Multiplies alpha by the opacity. `sharp`'s `linear` would truncate where this rounds. */
async function fade(pixels: Buffer, channels: number, opacity: number) {
  // A slice has to hold whole pixels, or `at` would land on a colour channel in the next one; its
  // length is a multiple of 4.
  for (let start = 0; start < pixels.length; start += FADE_SLICE_BYTES) {
    const end = Math.min(start + FADE_SLICE_BYTES, pixels.length)
    for (let at = start + channels - 1; at < end; at += channels)
      pixels[at] = Math.round(pixels[at]! * opacity)
    // Lets other work on the event loop run between slices.
    await nextTask()
  }
}
