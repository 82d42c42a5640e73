/*
 * Compares the local media tools with sharp or FFmpeg doing similar work on the same generated
 * input. Each of the four measurements writes its own input into a shared temporary folder and
 * hands two functions to compare, which returns the two medians that are spread into the result.
 * They run one after another, so none slows another down.
 */
import { copyFile, mkdir, mkdtemp, rm, utimes } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Region, Sharp } from 'sharp'
import { loadSharp } from '../daemon/core/image-library.ts'
import { readMediaDimensions } from '../daemon/media/local/media-dimensions/index.ts'
import { createMediaTools } from '../daemon/media/local/media-tools.ts'
import { ffmpeg, writeSampleVideo } from '../tests/support/media/sample-media.ts'
import type { Bench, Measurement } from './run.ts'
import { median, timed } from './support/timing.ts'

const RUNS = 5
const PICTURES = 1000
const sharp = await loadSharp()
const tools = createMediaTools({ root: import.meta.dirname, environment: process.env })

/** The local media tools beside the libraries that they stand on. */
const bench: Bench = async () => {
  const folder = await mkdtemp(join(tmpdir(), 'brivalto-bench-'))
  try {
    return [await sheet(folder), await gifFrames(folder), await strip(folder), await dimensions(folder)]
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}
export default bench

async function sheet(folder: string): Promise<Measurement> {
  const inputPath = join(folder, 'sheet.png')
  await writePattern(inputPath, '4096x4096')
  // Row by row: cell 9 starts at 512, 512.
  const cells = Array.from({ length: 64 }, (_, index) => ({
    left: (index % 8) * 512,
    top: Math.floor(index / 8) * 512,
    width: 512,
    height: 512,
  }))
  const times = await compare(
    () => tools.splitImageGrid({ inputPath, columns: 8, rows: 8 }),
    () => encodePieces(sharp(inputPath), cells),
  )
  return { what: 'A sheet of 4096 × 4096 into 64 cells', ...times, referenceName: 'sharp', limit: 1.2 }
}

async function gifFrames(folder: string): Promise<Measurement> {
  const inputPath = join(folder, 'clip.gif')
  await writePattern(inputPath, '480x360', 100)
  // With the animated option sharp stacks the frames into one image, here 480 wide and 36,000
  // high. Frame 2 therefore starts at 720 from the top.
  const frames = Array.from({ length: 100 }, (_, index) => ({
    left: 0,
    top: index * 360,
    width: 480,
    height: 360,
  }))
  const times = await compare(
    () => tools.extractGifFrames({ inputPath }),
    () => encodePieces(sharp(inputPath, { animated: true }), frames),
  )
  return { what: 'A GIF into 100 frames', ...times, referenceName: 'sharp', limit: 1.2 }
}

async function strip(folder: string): Promise<Measurement> {
  // Ten seconds at 12 frames a second would give 120 pictures, so the limit of 100 frames is what
  // ends the reference run.
  const inputPath = await writeSampleVideo(join(folder, 'clip.mp4'), { size: '960x540', seconds: 10 })
  const times = await compare(
    () => tools.extractVideoStrip({ inputPath }),
    () =>
      ffmpeg(
        '-i',
        inputPath,
        '-vf',
        'fps=12',
        '-frames:v',
        '100',
        '-vsync',
        '0',
        join(folder, 'frame-%06d.png'),
      ),
  )
  return { what: 'A strip of 100 frames', ...times, referenceName: 'FFmpeg alone', limit: 1.2 }
}

async function dimensions(folder: string): Promise<Measurement> {
  const pictures = join(folder, 'pictures')
  await mkdir(pictures)
  const formats = ['png', 'jpg', 'webp', 'gif']
  await writePattern(join(folder, 'pattern.png'), '1024x1024')
  // The four samples are converted once and then copied, which is faster than encoding 1,000
  // pictures.
  for (const format of formats)
    await sharp(join(folder, 'pattern.png')).toFile(join(pictures, `sample.${format}`))
  const paths: string[] = []
  for (let index = 0; index < PICTURES; index++) {
    // Takes the formats in turn, so there are 250 pictures of each.
    const format = formats[index % formats.length]!
    paths.push(join(pictures, `${index}.${format}`))
    await copyFile(join(pictures, `sample.${format}`), paths[index]!)
  }
  // Returns a function, so nothing is read until compare calls it. The files are read strictly one
  // after another, for both sides alike.
  const each = (read: (path: string) => Promise<unknown>) => async () => {
    for (const path of paths) await read(path)
  }
  const times = await compare(
    each(readMediaDimensions),
    each((path) => sharp(path).metadata()),
    // A new modification time keeps our cache out of the measurement.
    each((path) => utimes(path, new Date(), new Date())),
  )
  return {
    what: `The dimensions of ${PICTURES} pictures`,
    ...times,
    referenceName: "sharp's metadata",
    limit: 0.5,
  }
}

/**
 * Draws FFmpeg's synthetic test picture, so the bench needs no sample files. The extension of the
 * path decides the format, and more than one frame makes sense for an animated format such as GIF.
 */
function writePattern(path: string, size: string, frames = 1) {
  return ffmpeg('-f', 'lavfi', '-i', `testsrc2=size=${size}`, '-frames:v', String(frames), path)
}

/**
 * Decodes the image once and cuts all pieces from the raw pixels. Starting from the file for each
 * piece would repeat the decoding and make the reference needlessly slow. Raw pixels carry no
 * header, so size and channels have to be passed along. The encoded pieces are dropped, as the
 * time is all that matters.
 */
async function encodePieces(image: Sharp, pieces: Region[]) {
  const { data, info } = await image.raw().toBuffer({ resolveWithObject: true })
  const raw = { width: info.width, height: info.height, channels: info.channels }
  for (const piece of pieces) await sharp(data, { raw }).extract(piece).png().toBuffer()
}

type Work = () => Promise<unknown>

/** The medians of alternating runs, so that a busy machine slows both alike. */
async function compare(ours: Work, reference: Work, prepare?: Work) {
  const times = { ours: [] as number[], reference: [] as number[] }
  for (let run = 0; run < RUNS; run++) {
    // Runs once a round and outside both timings. Our side comes first after it, so it meets the
    // freshly prepared files.
    await prepare?.()
    times.ours.push(await timed(ours))
    times.reference.push(await timed(reference))
  }
  return { ours: median(times.ours), reference: median(times.reference) }
}
