import { execFile } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import sharp from 'sharp'

const run = promisify(execFile)

/** A picture of one colour, ready for an encoder: `await solidImage(4, 2).png().toBuffer()`. */
export function solidImage(width: number, height: number, background = 'red') {
  return sharp({ create: { width, height, channels: 4, background } })
}

/** Runs the system's FFmpeg, to make a fixture. */
export async function ffmpeg(...args: string[]): Promise<void> {
  await run('ffmpeg', ['-nostdin', '-loglevel', 'error', '-y', ...args])
}

/** Writes a test pattern of 10 frames a second; the path's extension picks the container. */
export async function writeSampleVideo(path: string, { size = '64x48', seconds = 1 } = {}): Promise<string> {
  const encoding = path.endsWith('.webm')
    ? ['-c:v', 'libvpx']
    : ['-preset', 'ultrafast', '-pix_fmt', 'yuv420p']
  await ffmpeg('-f', 'lavfi', '-i', `testsrc=size=${size}:rate=10:duration=${seconds}`, ...encoding, path)
  return path
}

/** A WAV file's bytes: a tone of 30 seconds, so that it still plays when a test looks. */
export async function sampleSound(folder: string): Promise<Buffer> {
  const path = join(folder, 'sound.wav')
  await ffmpeg('-f', 'lavfi', '-i', 'sine=duration=30:sample_rate=8000', path)
  return readFile(path)
}

/** What `ffprobe` reads of a file's video stream. */
export async function probeVideo(path: string) {
  const entries = 'stream=codec_name,width,height,color_space,nb_read_frames'
  const { stdout } = await run('ffprobe', [
    '-v',
    'error',
    '-count_frames',
    '-show_entries',
    entries,
    '-of',
    'csv=p=0',
    path,
  ])
  const [codec, width, height, colours, frames] = stdout.trim().split(',')
  return { codec, width: Number(width), height: Number(height), colours, frames: Number(frames) }
}

/** What `ffprobe` reads of a file's audio stream. */
export async function probeAudio(path: string) {
  const { stdout } = await run('ffprobe', [
    '-v',
    'error',
    '-show_entries',
    'stream=codec_name,duration',
    '-of',
    'csv=p=0',
    path,
  ])
  const [codec, seconds] = stdout.trim().split(',')
  return { codec, seconds: Number(seconds) }
}
