/*
 * Cuts pictures into smaller ones in memory: one region, the frames of a GIF, or the cells of a
 * sheet. Sizes come from the metadata first and go through the pixel budget, so that an oversized
 * picture is refused before its pixels are decoded. The GIF and grid paths then decode once into a
 * raw buffer and encode one region of it after another. Positions count in pixels after EXIF
 * orientation.
 */
import type { Region, Sharp } from 'sharp'
import { MAX_MEDIA_FRAMES } from '#shared/media/media-tools.ts'
import { loadSharp } from '../../core/image-library.ts'
import { inputPixels, openImage, orientedSize } from './image-input.ts'
import {
  addOutput,
  boundedOutput,
  checkInteger,
  checkPixelBudget,
  frameName,
  isFrameSelection,
  manifestOutput,
  type MediaOutput,
} from './media-limits.ts'

export type ImageFormat = 'png' | 'jpeg' | 'webp'

export interface CropRequest extends Region {
  inputPath: string
  format?: ImageFormat
}

export interface GridRequest {
  inputPath: string
  columns: number
  rows: number
  /** Row-major cell indices; all cells by default. */
  selectedFrames?: readonly number[]
  format?: ImageFormat
  includeManifest?: boolean
}

export async function cropImage(request: CropRequest): Promise<MediaOutput> {
  const { inputPath, left, top, width, height, format = 'png' } = request
  const { extension, mediaType } = formatInfo(format)
  // Called for its check alone: the total is dropped, but a picture over the budget fails here,
  // before `toBuffer` decodes it.
  await inputPixels([inputPath])
  const image = await openImage(inputPath)
  const bytes = await image.extract({ left, top, width, height }).toFormat(format).toBuffer()
  return boundedOutput({ name: `cropped.${extension}`, bytes, mediaType })
}

export async function extractGifFrames({ inputPath }: { inputPath: string }): Promise<MediaOutput[]> {
  // The library's own limit counts all frames together, and would refuse before the checks below can say why.
  const gif = await openImage(inputPath, { animated: true, limitInputPixels: false })
  // An animated picture opens as one tall strip of frames, so `pageHeight` is the height of one
  // frame. A still one has no `pageHeight` and counts as one page of the full height.
  const {
    format,
    width,
    height: fullHeight,
    pageHeight: height = fullHeight,
    pages = 1,
  } = await gif.metadata()
  if (format !== 'gif') throw new Error('GIF extraction requires a GIF image')
  if (pages > MAX_MEDIA_FRAMES) throw new Error(`GIF contains too many frames (maximum ${MAX_MEDIA_FRAMES})`)
  checkPixelBudget(width * height * pages)

  // Each frame builds on those before it: decoding them one by one would take quadratic time.
  const cut = await decodeOnce(await openImage(inputPath, { animated: true }))
  const outputs: MediaOutput[] = []
  for (let index = 0; index < pages; index++) {
    // Frame 2 of a GIF that is 8 pixels high starts at row 16 of the strip.
    const bytes = await cut({ left: 0, top: index * height, width, height }, 'png')
    addOutput(outputs, { name: frameName(index, 'png'), bytes, mediaType: 'image/png' })
  }
  return outputs
}

/** Cuts a sprite sheet into row-major cells, followed by their manifest. */
export async function splitImageGrid(request: GridRequest): Promise<MediaOutput[]> {
  const { inputPath, columns, rows, format = 'png', includeManifest = true } = request
  // Checked before the file is opened; the divisions and lookups below rely on whole, positive
  // counts and on indices inside the grid.
  const selectedFrames = selectedCells(request)
  const { extension, mediaType } = formatInfo(format)
  const sheet = await orientedSize(inputPath, 'image')
  checkPixelBudget(sheet.width * sheet.height)
  const columnSpans = divide(sheet.width, columns)
  const rowSpans = divide(sheet.height, rows)

  const cut = await decodeOnce(await openImage(inputPath))
  const outputs: MediaOutput[] = []
  for (const index of selectedFrames) {
    // With 2 columns, index 3 is column 1 (3 % 2) of row 1 (3 / 2, rounded down).
    const { start: left, size: width } = columnSpans[index % columns]!
    const { start: top, size: height } = rowSpans[Math.floor(index / columns)]!
    const bytes = await cut({ left, top, width, height }, format)
    addOutput(outputs, { name: frameName(index, extension), bytes, mediaType })
  }
  if (!includeManifest) return outputs

  const columnWidths = columnSpans.map(({ size }) => size)
  const rowHeights = rowSpans.map(({ size }) => size)
  // A size that differs between cells is `undefined` here and drops out of the JSON; the width and
  // height lists still give each one.
  const cells = { cellWidth: commonSize(columnWidths), cellHeight: commonSize(rowHeights) }
  const frames = columns * rows
  addOutput(
    outputs,
    manifestOutput({ columns, rows, ...cells, columnWidths, rowHeights, frames, selectedFrames }),
  )
  return outputs
}

function formatInfo(format: string) {
  if (!['png', 'jpeg', 'webp'].includes(format)) throw new Error(`Unsupported image format: ${format}`)
  return { extension: format === 'jpeg' ? 'jpg' : format, mediaType: `image/${format}` }
}

/** Decodes a picture into memory, and returns a function that encodes any region of it. */
async function decodeOnce(image: Sharp) {
  const sharp = await loadSharp()
  // Raw pixels carry no header, so their width, height and channel count have to go along with the
  // buffer. The returned function keeps the whole buffer in memory for as long as it is held.
  const { data, info } = await image.raw().toBuffer({ resolveWithObject: true })
  const raw = { width: info.width, height: info.height, channels: info.channels }
  return (region: Region, format: ImageFormat) =>
    sharp(data, { raw }).extract(region).toFormat(format).toBuffer()
}

function selectedCells({ columns, rows, selectedFrames }: GridRequest) {
  checkInteger('columns', columns, [1, MAX_MEDIA_FRAMES])
  checkInteger('rows', rows, [1, MAX_MEDIA_FRAMES])
  // Each side can pass its own check and the product still be too large: 11 columns by 10 rows
  // make 110 cells.
  const count = columns * rows
  if (count > MAX_MEDIA_FRAMES) throw new Error(`Grid contains too many cells (maximum ${MAX_MEDIA_FRAMES})`)
  if (selectedFrames && !isFrameSelection(selectedFrames, count)) {
    throw new Error('selectedFrames must contain unique cell indices in ascending order')
  }
  return selectedFrames ?? Array.from({ length: count }, (_, index) => index)
}

/** Spreads the rounding over the cells, so that they cover the length exactly. */
function divide(length: number, cells: number) {
  // With fewer pixels than cells some would be empty: 5 pixels in 6 cells put edges 3 and 4 both
  // at 3.
  if (length < cells) throw new Error('Grid cells must be at least one pixel')
  // Neighbours share an edge, so there is no gap or overlap: 5 pixels in 2 cells give the edges 0,
  // 3 and 5, and so the sizes 3 and 2.
  const edge = (index: number) => Math.round((index * length) / cells)
  return Array.from({ length: cells }, (_, index) => ({
    start: edge(index),
    size: edge(index + 1) - edge(index),
  }))
}

function commonSize(sizes: readonly number[]) {
  return new Set(sizes).size === 1 ? sizes[0] : undefined
}
