import { t } from '../../../i18n/translate.ts'
import type { Trim } from './trim.ts'
import './texts.ts'

const MEASURED_PACKETS = 300
const LEAST_BITRATE = 1e6
const MOST_BITRATE = 2e7
const DEFAULT_BITRATE = 1e7

interface TrimVideoOptions {
  signal?: AbortSignal
  /** From 0 to 1. */
  onProgress?: (progress: number) => void
}

/** The part of a video as a file of its own: WebM stays WebM, everything else becomes MP4. */
export async function trimVideo(
  source: Blob,
  trim: Trim,
  { signal, onProgress }: TrimVideoOptions = {},
): Promise<Blob> {
  const media = await import('mediabunny')
  const isWebm = source.type === 'video/webm'
  using input = new media.Input({ source: new media.BlobSource(source), formats: media.ALL_FORMATS })
  const track = await input.getPrimaryVideoTrack()
  if (!track) throw new Error('The file has no video track.')

  const { averageBitrate } = await track.computePacketStats(MEASURED_PACKETS)
  const bitrate = Math.round(clamp(averageBitrate || DEFAULT_BITRATE, LEAST_BITRATE, MOST_BITRATE))
  const target = new media.BufferTarget()
  const conversion = await media.Conversion.init({
    input,
    output: new media.Output({
      format: isWebm ? new media.WebMOutputFormat() : new media.Mp4OutputFormat(),
      target,
    }),
    trim,
    video: { bitrate, alpha: isWebm ? 'keep' : 'discard' },
    showWarnings: false,
    copy: false, // a stream copy would start at an earlier key frame
  })
  // The library goes on without what it can't convert, unless nothing is left.
  const kept = new Set(conversion.utilizedTracks.map(({ type }) => type))
  if (conversion.discardedTracks.some(({ track: { type } }) => !kept.has(type)))
    throw new Error(t('videoTrim.unsupported'))
  conversion.onProgress = (progress) => onProgress?.(progress)
  const cancel = () => void conversion.cancel()
  signal?.addEventListener('abort', cancel, { once: true })
  try {
    if (signal?.aborted) throw new media.ConversionCanceledError()
    await conversion.execute()
  } catch (error) {
    if (!(error instanceof media.ConversionCanceledError)) throw error
    throw new DOMException('The trim was cancelled.', 'AbortError')
  } finally {
    signal?.removeEventListener('abort', cancel)
  }
  if (!target.buffer?.byteLength) throw new Error('The trimmed video is empty.')
  return new Blob([target.buffer], { type: isWebm ? 'video/webm' : 'video/mp4' })
}

const FRAME_QUALITY = 0.7

/** Small pictures of a video at even distances, as data addresses. None for a video that can't be decoded. */
export async function videoFrameThumbnails(source: Blob, count: number, height: number): Promise<string[]> {
  const media = await import('mediabunny')
  using input = new media.Input({ source: new media.BlobSource(source), formats: media.ALL_FORMATS })
  const track = await input.getPrimaryVideoTrack()
  if (!track || !(await track.canDecode())) return []

  const first = await track.getFirstTimestamp()
  const span = (await track.computeDuration()) - first
  const times = Array.from({ length: count }, (_, frame) => first + (span * (frame + 0.5)) / count)
  const width = Math.round((height * 16) / 9)
  const frames: string[] = []
  const sink = new media.CanvasSink(track, { width, height, fit: 'cover' })
  for await (const frame of sink.canvasesAtTimestamps(times)) {
    if (frame) frames.push(await dataAddress(frame.canvas))
  }
  return frames
}

async function dataAddress(canvas: HTMLCanvasElement | OffscreenCanvas): Promise<string> {
  if (canvas instanceof HTMLCanvasElement) return canvas.toDataURL('image/jpeg', FRAME_QUALITY)
  const blob = await canvas.convertToBlob({ type: 'image/jpeg', quality: FRAME_QUALITY })
  const reader = new FileReader()
  reader.readAsDataURL(blob)
  await new Promise((resolve) => reader.addEventListener('load', resolve, { once: true }))
  return reader.result as string
}

function clamp(value: number, least: number, most: number) {
  return Math.max(least, Math.min(value, most))
}
