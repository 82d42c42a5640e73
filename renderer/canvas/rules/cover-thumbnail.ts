import { blobUrl } from '../../client/blob-url.ts'
import { t } from '../../i18n/translate.ts'
import { encodeWebp } from '../../ui/images/webp.ts'
import type { LibraryAsset } from './connections.ts'
import './texts.ts'

const MAX_IMAGE_WIDTH = 800
const QUALITY = 0.8

/** The automatic cover of a project; `undefined` for an asset that is missing, an SVG, or no image or video. */
export async function projectCoverThumbnail<Asset extends LibraryAsset>(
  cover: { assetId: string },
  assets: readonly Asset[],
  load: (asset: Asset) => Promise<Blob>,
): Promise<Blob | undefined> {
  const asset = assets.find(({ id }) => id === cover.assetId)
  if (asset?.mediaType !== 'image' && asset?.mediaType !== 'video') return undefined
  if (asset.contentType === 'image/svg+xml' || /\.svg$/i.test(asset.name)) return undefined
  return coverThumbnail(await load(asset), asset.mediaType)
}

/** An image at most 800 pixels wide, or a video's first frame at its own size, as WebP. */
export async function coverThumbnail(file: Blob, kind: 'image' | 'video'): Promise<Blob | undefined> {
  const picture = kind === 'image' ? await createImageBitmap(file) : await firstFrame(file)
  const width = kind === 'image' ? Math.min(picture.width, MAX_IMAGE_WIDTH) : picture.width
  const height = Math.round((picture.height * width) / picture.width)
  try {
    return await encodeWebp(picture, { width, height, quality: QUALITY })
  } catch {
    return undefined // the project keeps the cover that it has
  } finally {
    picture.close()
  }
}

async function firstFrame(file: Blob): Promise<ImageBitmap> {
  const release = new AbortController()
  const video = Object.assign(document.createElement('video'), {
    muted: true,
    playsInline: true,
    preload: 'metadata',
  })
  const next = (event: string) =>
    new Promise((resolve, reject) => {
      video.addEventListener(event, resolve, { once: true })
      video.onerror = () => reject(new Error(t('assetCanvas.videoCoverFailed')))
    })
  try {
    video.src = await blobUrl(file, release.signal)
    await next('loadeddata')
    video.currentTime = 0
    if (video.seeking) await next('seeked')
    return await createImageBitmap(video)
  } finally {
    video.removeAttribute('src')
    video.load()
    release.abort()
  }
}
