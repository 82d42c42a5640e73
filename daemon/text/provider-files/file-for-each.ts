import { mapConcurrent } from '../../core/map-concurrent.ts'

const AT_ONCE = 4

/** Finds a file for every image, a few at a time. The first failure ends the others too. */
export async function fileForEach<Image, File>(
  images: readonly Image[],
  signal: AbortSignal,
  find: (image: Image, signal: AbortSignal) => Promise<File>,
): Promise<File[]> {
  const failed = new AbortController()
  const limit = AbortSignal.any([signal, failed.signal])
  const files = await mapConcurrent(images, AT_ONCE, async (image) => {
    try {
      limit.throwIfAborted()
      return await find(image, limit)
    } catch (error) {
      failed.abort(error)
      throw error
    }
  })
  signal.throwIfAborted()
  return files
}
