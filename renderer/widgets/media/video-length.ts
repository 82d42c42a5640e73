/**
 * The length of a loaded video in seconds, or `undefined` without one. A file that was written as it was recorded
 * doesn't state its length: the browser finds it by seeking past the end, and then goes back to the beginning.
 */
export async function videoLength(video: HTMLVideoElement): Promise<number | undefined> {
  if (video.duration === Infinity) {
    await seek(video, Number.MAX_SAFE_INTEGER)
    const end = Number.isFinite(video.duration) ? video.duration : video.currentTime
    await seek(video, 0)
    return end > 0 ? end : undefined
  }
  return video.duration > 0 ? video.duration : undefined
}

function seek(video: HTMLVideoElement, time: number) {
  const { promise, resolve } = Promise.withResolvers<unknown>()
  video.addEventListener('seeked', resolve, { once: true })
  video.currentTime = time
  return promise
}
