import { execFile } from 'node:child_process'
import { containerArguments, inputArguments, QUIET_ARGUMENTS, type Ffmpeg } from './ffmpeg.ts'

const TIMEOUT = 4000
const MAX_POSTER_BYTES = 256 * 1024
/** Square pixels in the video's display aspect ratio, at most 320 pixels and the input's own size on each side. */
const SCALE_FILTER =
  "scale=w='max(1,round(min(min(iw,320),min(ih,320)*dar)))':h='max(1,min(min(ih,320),round(ow/dar)))',setsar=1"

/** A video's first frame as a small JPEG, or `undefined` when FFmpeg gives none. Settles once the process has ended. */
export async function renderPoster(
  ffmpeg: Ffmpeg,
  video: { path: string; contentType: string },
  signal: AbortSignal,
): Promise<Buffer | undefined> {
  const executable = await ffmpeg.ffmpegExecutable()
  signal.throwIfAborted()
  const args = [
    ['-nostdin', ...QUIET_ARGUMENTS, '-max_alloc', '67108864'],
    containerArguments(video.contentType === 'video/webm' ? 'matroska' : 'mov'),
    ['-probesize', '1048576', '-analyzeduration', '1000000', '-max_pixels', '16777216', '-threads', '1'],
    inputArguments(video.path),
    ['-map', '0:v:0', '-an', '-sn', '-dn', '-frames:v', '1', '-filter_threads', '1', '-vf', SCALE_FILTER],
    ['-threads', '1', '-c:v', 'mjpeg', '-q:v', '5', '-f', 'image2pipe', 'pipe:1'],
  ].flat()
  const limits = { timeout: TIMEOUT, maxBuffer: MAX_POSTER_BYTES, killSignal: 'SIGKILL' } as const

  return new Promise((resolve) => {
    // `execFile`'s own `signal` option calls back before the process has ended, which would free the slot early.
    const kill = () => child.kill('SIGKILL')
    const child = execFile(
      executable,
      args,
      { ...limits, encoding: 'buffer', windowsHide: true },
      (error, poster) => {
        signal.removeEventListener('abort', kill)
        resolve(error || poster.length === 0 ? undefined : poster)
      },
    )
    signal.addEventListener('abort', kill)
  })
}
