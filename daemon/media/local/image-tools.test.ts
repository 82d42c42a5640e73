/*
 * Runs the media queue and the picture tools on small files made for each test. Many pictures are
 * numbered, so that a pixel's value tells where it came from and a wrong offset or rotation shows
 * up in the expected list. The limits are tested with values just past them or with a forged
 * header, which keeps the files small.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { crc32 } from 'node:zlib'
import sharp, { type Sharp } from 'sharp'
import { expect, test } from 'vitest'
import { fromBufferPromise } from 'yauzl'
import { ffmpeg, solidImage } from '../../../tests/support/media/sample-media.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { cropImage, extractGifFrames, splitImageGrid, type GridRequest } from './image-cutting.ts'
import { composeImageLayers, type ImageLayer } from './image-layers.ts'
import type { MediaOutput } from './media-limits.ts'
import { MediaQueue } from './media-queue.ts'
import { zipMediaOutputs } from './zip-outputs.ts'

const OVER_BUDGET = 'Media input exceeds the 64 megapixel processing limit'
/**
 * Draws a picture unchanged at the top left corner; the tests override single fields.
 */
const LAYER: ImageLayer = { x: 0, y: 0, scale: 1, opacity: 1, visible: true }

async function saved(image: Sharp, name = 'image.png') {
  const path = join(await temporaryFolder(), name)
  await image.toFile(path)
  return path
}

/** A grey picture whose pixels count up from 0, row by row. */
function numbered(width: number, height: number) {
  const pixels = Uint8Array.from({ length: width * height }, (_, index) => index)
  return sharp(pixels, { raw: { width, height, channels: 1 } })
}

/**
 * In a grey picture red equals the grey value, so the default reads the numbers back, row by row.
 */
async function channel({ bytes }: MediaOutput, name: 'red' | 'alpha' = 'red') {
  return [...(await sharp(bytes).extractChannel(name).raw().toBuffer())]
}

test('two operations run, eight wait in order, and the next is refused', async () => {
  const queue = new MediaQueue()
  const started: number[] = []
  // One gate for each operation, so that the test decides when it ends. Operations 0 to 9 fill the
  // two running and eight waiting places, which leaves none for 10.
  const gates = Array.from({ length: 11 }, () => Promise.withResolvers<void>())
  const run = (index: number) => queue.run(() => (started.push(index), gates[index]!.promise))
  const [first, ...others] = Array.from({ length: 10 }, (_, index) => run(index))
  await expect(run(10)).rejects.toMatchObject({
    message: 'Too many media operations are queued',
    statusCode: 429,
  })
  expect(started).toEqual([0, 1])

  // A failed operation has to free its place as well: 2 starts, and the queue has room for 10
  // again.
  gates[0]!.reject(new Error('broken'))
  await expect(first).rejects.toThrow('broken')
  const last = run(10)
  expect(started).toEqual([0, 1, 2])
  for (const gate of gates) gate.resolve()
  await Promise.all([...others, last])
  // The refused call never ran its operation, so 10 appears once, at the end.
  expect(started).toEqual([...gates.keys()])
})

test('crops, cells and layers are measured in oriented pixels', async () => {
  // The rows 0 1 2 and 3 4 5 turn clockwise into 3 0, 4 1 and 5 2. The lower two rows are
  // therefore 4 1 5 2, which the crop and the layer moved up by one both have to give.
  const inputPath = await saved(numbered(3, 2).withMetadata({ orientation: 6 }))
  const region = { inputPath, left: 0, top: 1, width: 2, height: 2 }
  expect(await channel(await cropImage(region))).toEqual([4, 1, 5, 2])
  const [, cell] = await splitImageGrid({ inputPath, columns: 1, rows: 3 })
  expect(await channel(cell!)).toEqual([4, 1])
  const layers = { inputPaths: [inputPath], layers: [{ ...LAYER, y: -1 }], width: 2, height: 2 }
  expect(await channel(await composeImageLayers(layers))).toEqual([4, 1, 5, 2])
  expect(await cropImage({ ...region, format: 'jpeg' })).toMatchObject({
    name: 'cropped.jpg',
    mediaType: 'image/jpeg',
  })
})

test('a sheet is cut into row-major cells, with the rounding in its manifest', async () => {
  // Five columns split into 3 and 2. Cell 0 is the start of the first row, 0 1 2, and cell 3 the
  // end of the second, 8 9.
  const inputPath = await saved(numbered(5, 2))
  const outputs = await splitImageGrid({ inputPath, columns: 2, rows: 2, selectedFrames: [0, 3] })
  expect(outputs.map(({ name }) => name)).toEqual(['frame-0000.png', 'frame-0003.png', 'manifest.json'])
  expect([await channel(outputs[0]!), await channel(outputs[1]!)]).toEqual([
    [0, 1, 2],
    [8, 9],
  ])
  // There is no `cellWidth`, because the column widths differ. `frames` counts the cells of the
  // grid, not the two selected ones.
  const manifest = {
    columns: 2,
    rows: 2,
    cellHeight: 1,
    columnWidths: [3, 2],
    rowHeights: [1, 1],
    frames: 4,
    selectedFrames: [0, 3],
  }
  expect(String(outputs[2]!.bytes)).toBe(JSON.stringify(manifest, null, 2))
  expect(await splitImageGrid({ inputPath, columns: 2, rows: 1, includeManifest: false })).toHaveLength(2)

  const zip = await fromBufferPromise(await zipMediaOutputs(outputs))
  expect(zip.entryCount).toBe(3)
})

// Each row changes one thing in a valid 2 by 2 grid on a 5 by 2 picture. 11 by 10 passes the limit
// for each side but makes 110 cells, six columns don't fit into five pixels, and index 4 is past
// the last cell, 3.
test.each<[Partial<GridRequest>, string]>([
  [{ columns: 0 }, 'columns must be an integer from 1 to 100'],
  [{ columns: 11, rows: 10 }, 'Grid contains too many cells (maximum 100)'],
  [{ columns: 6 }, 'Grid cells must be at least one pixel'],
  [{ format: 'gif' as 'png' }, 'Unsupported image format: gif'],
  ...[[2, 1], [0, 0], [], [4]].map((selectedFrames): [Partial<GridRequest>, string] => [
    { selectedFrames },
    'selectedFrames must contain unique cell indices in ascending order',
  ]),
])('the grid %j is refused', async (request, message) => {
  const inputPath = await saved(numbered(5, 2))
  await expect(splitImageGrid({ inputPath, columns: 2, rows: 2, ...request })).rejects.toThrow(message)
})

test('a GIF comes apart into whole frames, 100 at most', async () => {
  const inputPath = join(await temporaryFolder(), 'clip.gif')
  const writeGif = (frames: number) =>
    ffmpeg('-f', 'lavfi', '-i', 'testsrc=size=16x8:rate=2', '-frames:v', String(frames), inputPath)
  await writeGif(3)
  const frames = await extractGifFrames({ inputPath })
  expect(frames.map(({ name }) => name)).toEqual(['frame-0000.png', 'frame-0001.png', 'frame-0002.png'])
  // The last frame has to equal what `sharp` gives for that page alone, so a wrong offset in the
  // strip would show.
  expect(await sharp(frames[2]!.bytes).raw().toBuffer()).toEqual(
    await sharp(await readFile(inputPath), { page: 2 })
      .raw()
      .toBuffer(),
  )

  await writeGif(101)
  await expect(extractGifFrames({ inputPath })).rejects.toThrow('GIF contains too many frames (maximum 100)')
  await expect(extractGifFrames({ inputPath: await saved(solidImage(1, 1)) })).rejects.toThrow(
    'GIF extraction requires a GIF image',
  )
})

test('layers are scaled, clipped, faded and stacked; hidden ones are never opened', async () => {
  // Blue has no alpha channel of its own, so fading it also tests that one is added.
  const [red, blue] = [await saved(solidImage(1, 1)), await saved(solidImage(2, 1, 'blue').removeAlpha())]
  const composed = await composeImageLayers({
    width: 5,
    height: 1,
    inputPaths: [red, blue, red, '/missing.png'],
    layers: [
      { ...LAYER, x: -1, y: -2, scale: 3 },
      { ...LAYER, x: 1, opacity: 0.5 },
      { ...LAYER, x: 5 },
      { ...LAYER, visible: false },
    ],
  })
  // Red at three times its size covers columns 0 and 1 of the canvas, and half-opaque blue columns
  // 1 and 2. The alpha of blue alone is 255 * 0.5, rounded to 128. The third layer starts at
  // column 5, just off the canvas, and the last would fail if its missing file were opened.
  expect(await channel(composed, 'alpha')).toEqual([255, 255, 128, 0, 0])
  // Column 1 is red seen through blue: 255 * (1 - 128 / 255) = 127. The precision of -0.5 allows a
  // difference of about 1.5 for rounding.
  expect(await channel(composed)).toEqual([255, expect.closeTo(127, -0.5), 0, 0, 0])
})

// The areas are just over their limits: 16384 * 6104 is 100,007,936 and 8001 * 8000 is 64,008,000.
// A scale of 9 is refused though the layer is hidden, and 3000 pixels at scale 8 make 24,000.
test.each([
  [{ width: 16_384, height: 6104 }, 'Layer canvas is too large'],
  [{ width: 8001, height: 8000 }, OVER_BUDGET],
  [{ layers: [] }, 'Layers must match 1-100 input images'],
  [{ layers: [{ ...LAYER, visible: false, scale: 9 }] }, 'layer.scale must be from 0.05 to 8'],
  [{ layers: [{ ...LAYER, scale: 8 }] }, 'layer width must be an integer from 1 to 16384'],
])('the layers %j are refused', async (request, message) => {
  const inputPaths = [await saved(solidImage(3000, 1))]
  await expect(
    composeImageLayers({ width: 4, height: 4, inputPaths, layers: [LAYER], ...request }),
  ).rejects.toThrow(message)
})

// 9000 a side is 81 million pixels, which opens but exceeds the budget. 32,000 a side is over a
// thousand million, which `sharp` itself refuses under the limit set in `openImage`.
test.each([
  [9000, OVER_BUDGET],
  [32_000, 'Input image exceeds pixel limit'],
])('a small file that claims %i pixels a side is refused before it is decoded', async (side, message) => {
  const png = await solidImage(1, 1).png().toBuffer()
  // A PNG header holds the width at byte 16 and the height at byte 20. Its checksum at byte 29
  // covers bytes 12 to 28, and has to be computed again for the header to stay valid.
  png.writeUInt32BE(side, 16)
  png.writeUInt32BE(side, 20)
  png.writeUInt32BE(crc32(png.subarray(12, 29)), 29)
  const inputPath = join(await temporaryFolder(), 'bomb.png')
  await writeFile(inputPath, png)
  await expect(splitImageGrid({ inputPath, columns: 2, rows: 2 })).rejects.toThrow(message)
  await expect(cropImage({ inputPath, left: 0, top: 0, width: 1, height: 1 })).rejects.toThrow(message)
})
