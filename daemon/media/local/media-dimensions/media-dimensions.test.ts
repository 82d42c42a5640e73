/*
 * Checks the size reader against encoded pictures, headers written by hand and a real MP4. Most
 * cases are written to disk and read by path; the truncated PNGs go in from memory. The usual
 * picture is 300 by 200, so a quarter turn that is missed or wrongly applied swaps the two
 * numbers.
 */
import { readFile, utimes, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { ffmpeg, solidImage } from '../../../../tests/support/media/sample-media.ts'
import { temporaryFolder } from '../../../../tests/support/temporary-folder.ts'
import { dimensionsOfBytes, readMediaDimensions } from './index.ts'

const WIDE = { width: 300, height: 200 }
const TALL = { width: 200, height: 300 }
const hex = (text: string) => Buffer.from(text.replaceAll(' ', ''), 'hex')
const picture = () => solidImage(300, 200).removeAlpha()
/**
 * Noise compresses badly, which makes the PNG long enough for many chunks.
 */
const noise = () =>
  sharp({ create: { ...WIDE, channels: 3, background: 'red', noise: { type: 'gaussian' } } })

async function dimensionsOf(bytes: Buffer) {
  // The extension is the same for every format, so the answer has to come from the content.
  const path = join(await temporaryFolder(), 'wrong-name.jpg')
  await writeFile(path, bytes)
  return readMediaDimensions(path)
}

// Orientations 6 and 8 are quarter turns and swap the sides; 3 is a half turn and keeps them. A
// TIFF matches none of the known signatures.
test.each([
  ['a PNG of many chunks', noise().png(), WIDE],
  ['a turned PNG', picture().png().withMetadata({ orientation: 6 }), TALL],
  ['a GIF', picture().gif(), WIDE],
  ['a lossy WebP', picture().webp(), WIDE],
  ['a lossless WebP', picture().webp({ lossless: true }), WIDE],
  ['an extended WebP', solidImage(300, 200, '#f008').webp(), WIDE],
  ['a turned progressive JPEG', picture().jpeg({ progressive: true }).withMetadata({ orientation: 8 }), TALL],
  ['an upside-down JPEG', picture().jpeg().withMetadata({ orientation: 3 }), WIDE],
  ['a TIFF', picture().tiff(), undefined],
])('%s', async (_, image, size) => {
  expect(await dimensionsOf(await image.toBuffer())).toEqual(size)
})

// In the JPEG headers 00c8 is the height, 200, and 012c the width, 300; the EXIF value 0006 turns
// them. The second header lacks the ff that introduces a marker.
test.each([
  [
    'a JPEG with big-endian EXIF and a fill byte',
    'ffd8 ffe1 001e 457869660000 4d4d002a00000008 0001 0112 0003 00000001 00060000 ff ffc0 0008 08 00c8 012c 00',
    TALL,
  ],
  ['a JPEG without a marker', 'ffd8 00c0 0008 08 00c8 012c 00', undefined],
  ['a GIF of width 0', '474946383961 0000 0100', undefined],
  ['an empty file', '', undefined],
])('%s', async (_, bytes, size) => {
  expect(await dimensionsOf(hex(bytes))).toEqual(size)
})

test('an MP4 gives its video track, behind sound and a 64-bit box, as it is turned', async () => {
  const path = join(await temporaryFolder(), 'clip.mp4')
  const inputs = ['-f', 'lavfi', '-i', 'sine', '-f', 'lavfi', '-i', 'testsrc=size=300x200']
  await ffmpeg(...inputs, '-map', '0', '-map', '1', '-t', '0.1', path)
  // A size field of 1 means that a 64-bit size follows the box type. Here it is 20: 16 bytes of
  // header and 4 of content.
  const video = Buffer.concat([hex('00000001 6d646174 0000000000000014 00000000'), await readFile(path)])
  expect(await dimensionsOf(video)).toEqual(WIDE)
  // Overwrites the start of the rotation matrix in the last track header, the video's, with 0 and
  // -1: a quarter turn.
  hex('00000000 ffff0000').copy(video, video.lastIndexOf('tkhd') + 44)
  expect(await dimensionsOf(video)).toEqual(TALL)
})

test('a PNG cut off anywhere has no dimensions, nor has a missing file or a folder', async () => {
  const png = await solidImage(3, 2).png().toBuffer()
  // Tries every length from 0 to one byte short of the whole file.
  for (const length of png.keys()) expect(await dimensionsOfBytes(png.subarray(0, length))).toBeUndefined()
  expect([await readMediaDimensions('/missing.png'), await readMediaDimensions('/')]).toEqual([
    undefined,
    undefined,
  ])
})

test('a file is read again only when its size or time changed', async () => {
  const path = join(await temporaryFolder(), 'image.gif')
  const widthAfter = async (width: string, time: number) => {
    await writeFile(path, hex(`474946383961 ${width}00 0100`))
    await utimes(path, time, time)
    return (await readMediaDimensions(path))?.width
  }
  // The three files are equally long. The second also has the first one's time, so the remembered
  // width 1 comes back; the third has a new time and is read.
  expect([await widthAfter('01', 1), await widthAfter('02', 1), await widthAfter('03', 2)]).toEqual([1, 1, 3])
})
