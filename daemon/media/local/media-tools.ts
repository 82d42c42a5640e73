import { Ffmpeg, type FfmpegPlaces } from './ffmpeg.ts'
import { cropImage, extractGifFrames, splitImageGrid } from './image-cutting.ts'
import { composeImageLayers } from './image-layers.ts'
import { MediaQueue } from './media-queue.ts'
import { composeVideo, type CompositionRequest } from './video-composition.ts'
import { renderPoster } from './video-poster.ts'
import { extractVideoStrip, type StripRequest } from './video-strip.ts'
import { zipMediaOutputs } from './zip-outputs.ts'

export type MediaTools = ReturnType<typeof createMediaTools>

/** The local media operations and the queue that they share. A process makes this once. */
export function createMediaTools(places: FfmpegPlaces) {
  const queue = new MediaQueue()
  const ffmpeg = new Ffmpeg(places)
  return {
    /** Runs work in a queue slot. Every operation below but the poster is called inside it. */
    withMediaTask: <Result>(operation: () => Promise<Result>) => queue.run(operation),
    cropImage,
    extractGifFrames,
    composeImageLayers,
    splitImageGrid,
    zipMediaOutputs,
    extractVideoStrip: (request: StripRequest) => extractVideoStrip(ffmpeg, request),
    composeVideo: (request: CompositionRequest) => composeVideo(ffmpeg, request),
    composeGif: (framePaths: readonly string[], fps?: number, signal?: AbortSignal) =>
      composeVideo(ffmpeg, { framePaths, fps, format: 'gif', signal }),

    /** A tile can do without its poster: every failure but a cancellation gives `undefined`, a full queue too. */
    workspaceVideoPoster: async (path: string, contentType: string, signal: AbortSignal) => {
      const poster = await queue
        .run(() => renderPoster(ffmpeg, { path, contentType }, signal))
        .catch(() => undefined)
      signal.throwIfAborted()
      return poster
    },
  }
}
