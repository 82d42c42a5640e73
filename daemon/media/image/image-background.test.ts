/*
 * Tests background removal on tiny pictures made with sharp, so that single alpha values can be
 * checked. The first two tests follow a source through preparation and the merging of alphas. The
 * two tables then break one condition at a time, first in the user's source and then in the
 * provider's answer. The sources fail with 400 or 413, the answers with 502.
 */
import { crc32 } from 'node:zlib'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { testPicture } from '../../../tests/support/media/media-providers.ts'
import {
  applyBackgroundAlpha,
  BACKGROUND_IMAGE_MAX_BYTES,
  prepareBackgroundImage,
} from './image-background.ts'

/**
 * The 8 bytes of the PNG signature and the 25 of the IHDR chunk: 4 for length, 4 for type, 13 for
 * data and 4 for checksum.
 */
const HEADER_END = 33
const png = await testPicture()
const row = (...rgba: number[]) =>
  sharp(Buffer.from(rgba), { raw: { width: rgba.length / 4, height: 1, channels: 4 } })
    .png()
    .toBuffer()
/**
 * An empty acTL chunk right after the header marks a PNG as animated. Its checksum is left at
 * zero, since the check reads only lengths and types.
 */
const animated = Buffer.concat([
  png.subarray(0, HEADER_END),
  Buffer.from('\0\0\0\0acTL\0\0\0\0'),
  png.subarray(HEADER_END),
])

function claimingBillionPixels() {
  const bytes = Buffer.from(png)
  // Width and height are stored at bytes 16 and 20. The checksum is then renewed over the chunk's
  // type and data, so that the header itself stays valid and the claimed 1,024,000,000 pixels are
  // what gets refused.
  bytes.writeUInt32BE(32_000, 16)
  bytes.writeUInt32BE(32_000, 20)
  bytes.writeUInt32BE(crc32(bytes.subarray(12, 29)), 29)
  return bytes
}

test("the result has the source's colours and the product of both alphas", async () => {
  const source = await prepareBackgroundImage(await row(1, 2, 3, 255, 4, 5, 6, 0, 7, 8, 9, 128))
  const result = await applyBackgroundAlpha(
    source,
    await row(99, 99, 99, 128, 99, 99, 99, 255, 99, 99, 99, 128),
  )
  // The answer's 99s are gone. The alphas are 255 × 128 / 255 = 128, then 0 × 255 / 255 = 0, then
  // 128 × 128 / 255 = 64.25, rounded to 64.
  expect([...(await sharp(result).raw().toBuffer())]).toEqual([1, 2, 3, 128, 4, 5, 6, 0, 7, 8, 9, 64])
  // The prepared source must stay as it was, so the merge has to work on a copy.
  expect(source.pixels[3]).toBe(255)
})

test('a turned, grey JPEG is prepared upright in RGBA', async () => {
  const grey = sharp(await testPicture({ width: 4, height: 2 })).toColourspace('b-w')
  const { width, height, pixels } = await prepareBackgroundImage(
    await grey.withMetadata({ orientation: 6 }).jpeg().toBuffer(),
  )
  // Orientation 6 is a quarter turn, so 4 by 2 becomes 2 by 4, and 8 pixels of 4 bytes make 32.
  expect([width, height, pixels.length]).toEqual([2, 4, 32])
})

test.each<[string, number, Buffer]>([
  ['Background removal takes an image of at most 20 MB', 413, Buffer.alloc(BACKGROUND_IMAGE_MAX_BYTES + 1)],
  ['Background removal takes a single still image', 400, animated],
  ['Choose a PNG, JPEG or WebP image', 400, Buffer.from('GIF89a')],
  ['The source image is fully transparent', 400, await testPicture({ alpha: 0 })],
  ['The source image could not be decoded', 400, png.subarray(0, 40)],
  ['The source image could not be decoded', 400, claimingBillionPixels()],
])('a source is refused: %s', async (message, statusCode, bytes) => {
  await expect(prepareBackgroundImage(bytes)).rejects.toMatchObject({ message, statusCode })
})

test.each<[string, Buffer]>([
  ['must return a single still PNG', animated],
  ['must return a transparent PNG', await sharp(png).jpeg().toBuffer()],
  ['must preserve image dimensions and include alpha', await testPicture({ width: 9, alpha: 0.5 })],
  ['an empty image or no transparent background', png],
  ['an empty image or no transparent background', await testPicture({ alpha: 0 })],
  ['result could not be decoded', png.subarray(0, 40)],
])('an answer is refused: %s', async (text, answer) => {
  await expect(applyBackgroundAlpha(await prepareBackgroundImage(png), answer)).rejects.toMatchObject({
    message: expect.stringContaining(text),
    statusCode: 502,
  })
})
