import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { MAX_MEDIA_FRAMES } from '#shared/media/media-tools.ts'
import { QUIET_ARGUMENTS, throwIfCancelled, type Ffmpeg } from './ffmpeg.ts'
import { inputPixels, openImage, orientedSize, TRANSPARENT, type Size } from './image-input.ts'
import { boundedOutput, checkNumber, checkPixelBudget, type MediaOutput } from './media-limits.ts'
import { DEFAULT_FPS, FPS_RANGE } from './video-strip.ts'
import { checkFolderSize, framePattern, withWorkFolder } from './work-folder.ts'

const FRAMES_AT_ONCE = 2

/** From this height on players expect other colours in a film. */
const HD_HEIGHT = 720

const FORMATS = {
  mp4: {
    mediaType: 'video/mp4',
    encoding: ['-c:v', 'libx264', '-pix_fmt', 'yuv420p', '-movflags', '+faststart'],
  },
  gif: {
    mediaType: 'image/gif',
    encoding: [
      // A palette sampled from differences can miss colours that only a later frame uses.
      [
        '-filter_complex',
        '[0:v]split[a][b];[a]palettegen=stats_mode=full[p];[b][p]paletteuse=dither=sierra2_4a',
      ],
      // Cropped and differential frames lose opaque areas when a viewer disposes of the frame before.
      ['-gifflags', '-offsetting-transdiff'],
      ['-loop', '0'],
    ].flat(),
  },
}

export interface CompositionRequest {
  framePaths: readonly string[]
  fps?: number
  format?: 'mp4' | 'gif'
  signal?: AbortSignal
}

interface Frame extends Size {
  path: string
}

interface Canvas extends Size {
  /** Frames are padded instead of scaled. */
  keepsPixels: boolean
  /** A film has no transparency, and without it a background that was removed would be back. */
  isOpaque: boolean
}

/** Joins image frames into an MP4 or a looping GIF. */
export async function composeVideo(ffmpeg: Ffmpeg, request: CompositionRequest): Promise<MediaOutput> {
  const { framePaths, fps = DEFAULT_FPS, format = 'mp4', signal } = request
  if (framePaths.length < 1 || framePaths.length > MAX_MEDIA_FRAMES) {
    throw new Error(`framePaths must contain 1-${MAX_MEDIA_FRAMES} files`)
  }
  checkNumber('fps', fps, FPS_RANGE)
  if (!Object.hasOwn(FORMATS, format)) throw new Error(`Unsupported video format: ${format}`)
  await inputPixels(framePaths)
  const frames = await Promise.all(
    framePaths.map(async (path) => ({ path, ...(await orientedSize(path, 'frame')) })),
  )
  const canvas = canvasFor(frames, format)
  checkPixelBudget(canvas.width * canvas.height * frames.length)

  return withWorkFolder('brivalto-video-compose-', async (folder) => {
    await writeFrames(frames, { canvas, folder }, signal)
    const { mediaType, encoding } = FORMATS[format]
    const colours = format === 'mp4' ? colourArguments(canvas) : []
    const output = join(folder, `output.${format}`)
    const input = ['-framerate', String(fps), '-i', framePattern(folder, 'png')]
    await ffmpeg.runFfmpeg(
      [...QUIET_ARGUMENTS, ...input, ...encoding, ...colours, '-y', output],
      signal,
      folder,
    )
    await checkFolderSize(folder)
    return boundedOutput({ name: `composed.${format}`, bytes: await readFile(output), mediaType })
  })
}

function canvasFor(frames: Frame[], format: 'mp4' | 'gif'): Canvas {
  const largest = {
    width: Math.max(...frames.map(({ width }) => width)),
    height: Math.max(...frames.map(({ height }) => height)),
  }
  // Cells cut from one sheet differ by a pixel from rounding; scaling would blur them.
  const keepsPixels = frames.every(
    ({ width, height }) => largest.width - width <= 1 && largest.height - height <= 1,
  )
  const { width, height } = keepsPixels ? largest : frames[0]!
  // H.264 in 4:2:0 needs even sides.
  const side = (length: number) => (format === 'mp4' ? length + (length % 2) : length)
  return { width: side(width), height: side(height), keepsPixels, isOpaque: format === 'mp4' }
}

/** Named, since the browser takes a film for HD when it trims one that doesn't name its colours. */
function colourArguments({ height }: Canvas) {
  const matrix = height >= HD_HEIGHT ? 'bt709' : 'smpte170m'
  return [
    ['-vf', `scale=out_color_matrix=${matrix}`],
    ['-colorspace', matrix, '-color_primaries', 'bt709', '-color_trc', 'bt709'],
  ].flat()
}

async function writeFrames(
  frames: Frame[],
  target: { canvas: Canvas; folder: string },
  signal?: AbortSignal,
) {
  const { canvas, folder } = target
  for (let first = 0; first < frames.length; first += FRAMES_AT_ONCE) {
    throwIfCancelled(signal)
    const writes = frames.slice(first, first + FRAMES_AT_ONCE).map((frame, offset) => {
      const number = String(first + offset + 1).padStart(6, '0')
      return writeFrame(frame, canvas, join(folder, `frame-${number}.png`))
    })
    // When one fails, the other must be done with the folder before it is removed.
    await Promise.allSettled(writes)
    await Promise.all(writes)
    await checkFolderSize(folder)
  }
}

async function writeFrame(frame: Frame, canvas: Canvas, path: string) {
  const { width, height, keepsPixels, isOpaque } = canvas
  // With alpha on every frame the pixel format never changes, which would restart FFmpeg's palette filter.
  const image = (await openImage(frame.path)).ensureAlpha()
  const fitted = keepsPixels
    ? image.extend({ right: width - frame.width, bottom: height - frame.height, background: TRANSPARENT })
    : image.resize(width, height, { fit: 'contain', background: TRANSPARENT })
  await (isOpaque ? fitted.flatten() : fitted).png().toFile(path)
}
