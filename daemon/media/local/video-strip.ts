/*
 * Turns a range of a video into numbered still images, held in memory. The request is checked
 * first, then FFmpeg writes its samples into a work folder, and `keptFrames` and `readFrames` pick
 * and load them before that folder goes away. The manifest comes last, since it lists the frames
 * that were kept. `stripArguments` and `alphaDecoder` choose the container and decoder from the
 * first bytes of the file, not from its name.
 */
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { MAX_MEDIA_FRAMES } from '#shared/media/media-tools.ts'
import { readFileStart } from '../../core/files/file-start.ts'
import { isMediaOfType } from '../files/media-file-check.ts'
import { containerArguments, inputArguments, QUIET_ARGUMENTS, type Ffmpeg } from './ffmpeg.ts'
import { readMediaDimensions } from './media-dimensions/index.ts'
import {
  addOutput,
  checkNumber,
  checkPixelBudget,
  frameName,
  isFrameSelection,
  manifestOutput,
  type MediaOutput,
} from './media-limits.ts'
import { checkFolderSize, framePattern, withWorkFolder } from './work-folder.ts'

/**
 * Also the default rate of `composeVideo`, so a strip taken and joined without a rate keeps its
 * speed.
 */
export const DEFAULT_FPS = 12
export const FPS_RANGE = [0.1, 120] as const

/**
 * Enough of the file's start to tell WebM from MP4 and to search for the codec and alpha mode.
 */
const HEADER_BYTES = 4096
/** The Matroska element AlphaMode with the value 1. */
const ALPHA_MODE = Buffer.from([0x53, 0xc0, 0x81, 0x01])

export interface StripRequest {
  inputPath: string
  fps?: number
  /** In seconds, like `duration`. */
  startTime?: number
  /**
   * Without it the strip runs to the end of the video or to the frame limit, whichever comes
   * first.
   */
  duration?: number
  /**
   * Positions among the sampled frames, counted from 0 at `startTime`, not frame numbers of the
   * video.
   */
  selectedFrames?: readonly number[]
  format?: 'png' | 'jpg'
  includeManifest?: boolean
  signal?: AbortSignal
}

/** Samples up to 100 frames of a video, followed by their manifest. */
export async function extractVideoStrip(ffmpeg: Ffmpeg, request: StripRequest): Promise<MediaOutput[]> {
  const { inputPath, fps = DEFAULT_FPS, startTime = 0, duration, includeManifest = true, signal } = request
  checkRequest(request)
  const video = await readMediaDimensions(inputPath)
  // Counts one frame, unlike `composeVideo`, which multiplies by the number of frames.
  if (video) checkPixelBudget(video.width * video.height)

  return withWorkFolder('brivalto-video-frames-', async (folder) => {
    await ffmpeg.runFfmpeg(await stripArguments(request, folder), signal, folder)
    // A film shorter than half a sample, such as a single frame, gives none at this rate.
    const isTooShort = startTime === 0 && (await readdir(folder)).length === 0
    // The second run replaces the `fps` filter with a plain limit of one frame. With a later start
    // an empty folder is left for `keptFrames` to report, since the start may lie past the end.
    if (isTooShort)
      await ffmpeg.runFfmpeg(await stripArguments(request, folder, ['-frames:v', '1']), signal, folder)
    await checkFolderSize(folder)
    const kept = await keptFrames(request, folder)
    const outputs = await readFrames(kept, request)
    if (!includeManifest) return outputs

    // Times are on the video's own clock: at 10 frames a second from 0.5, index 1 is at 0.6.
    const frames = kept.map(({ index, name }) => ({
      i: index,
      name,
      t: Number((startTime + index / fps).toFixed(6)),
    }))
    // Goes through `addOutput` too, so the manifest counts towards the byte limit.
    addOutput(outputs, manifestOutput({ version: 1, fps, startTime, duration, frames }))
    return outputs
  })
}

function checkRequest({ fps, startTime, duration, selectedFrames, format = 'png' }: StripRequest) {
  if (fps !== undefined) checkNumber('fps', fps, FPS_RANGE)
  if (startTime !== undefined) checkNumber('startTime', startTime, [0, 86_400])
  if (duration !== undefined) checkNumber('duration', duration, [0.01, 300])
  if (selectedFrames && !isFrameSelection(selectedFrames, MAX_MEDIA_FRAMES)) {
    throw new Error('selectedFrames must contain unique frame indices in ascending order')
  }
  if (!['png', 'jpg'].includes(format)) throw new Error(`Unsupported frame format: ${format}`)
}

/**
 * `sampling` is a parameter so that the retry can reuse all the other arguments.
 */
async function stripArguments(request: StripRequest, folder: string, sampling = samplingArguments(request)) {
  const { inputPath, startTime, duration, format = 'png' } = request
  const start = await readFileStart(inputPath, HEADER_BYTES)
  const isWebm = isMediaOfType(start, 'video/webm')
  return [
    QUIET_ARGUMENTS,
    containerArguments(isWebm ? 'matroska' : 'mov'),
    isWebm ? alphaDecoder(start) : [],
    inputArguments(inputPath),
    // After the input these are exact: FFmpeg decodes from the beginning and drops what lies before the start.
    startTime === undefined ? [] : ['-ss', String(startTime)],
    duration === undefined ? [] : ['-t', String(duration)],
    sampling,
    ['-vsync', '0'],
    framePattern(folder, format),
  ].flat()
}

function samplingArguments({ fps = DEFAULT_FPS }: StripRequest) {
  // Rounded up, each sample is the frame on screen at its time. FFmpeg's default is half a sample late.
  return ['-vf', `fps=${fps}:round=up`, '-frames:v', String(MAX_MEDIA_FRAMES)]
}

/** FFmpeg's own decoders of VP8 and VP9 drop the transparency that a WebM states in its header. */
function alphaDecoder(start: Buffer) {
  // An empty list leaves the choice of decoder to FFmpeg.
  if (!start.includes(ALPHA_MODE)) return []
  return ['-c:v', start.includes('V_VP9') ? 'libvpx-vp9' : 'libvpx']
}

async function keptFrames({ selectedFrames, format = 'png' }: StripRequest, folder: string) {
  const files = (await readdir(folder)).filter((file) => file.endsWith(`.${format}`)).toSorted()
  if (files.length === 0) throw new Error('FFmpeg produced no frames')
  // Indices are given before the filter, so a selected frame keeps its number and name: `[1, 2]`
  // gives `frame-0001` and `frame-0002`.
  const kept = files
    .map((file, index) => ({ index, name: frameName(index, format), path: join(folder, file) }))
    .filter(({ index }) => selectedFrames?.includes(index) ?? true)
  // Indices past the last frame are dropped silently as long as one selected frame exists.
  if (kept.length === 0) throw new Error('No selected frames exist in this video range')
  return kept
}

async function readFrames(frames: { name: string; path: string }[], { format }: StripRequest) {
  const outputs: MediaOutput[] = []
  // One file at a time, so that the byte limit stops the loop before the remaining files are
  // loaded.
  for (const { name, path } of frames) {
    const bytes = await readFile(path)
    addOutput(outputs, { name, bytes, mediaType: format === 'jpg' ? 'image/jpeg' : 'image/png' })
  }
  return outputs
}
