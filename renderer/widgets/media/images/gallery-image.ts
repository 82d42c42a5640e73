import { useCallback, useMemo } from 'react'
import { blobUrl } from '../../../client/blob-url.ts'
import { getConversationImage } from '../../../client/requests/conversations.ts'
import { useBlobUrl } from '../../../ui/images/use-blob-url.ts'
import { useImageLoader } from '../../../ui/images/use-image-loader.tsx'

/** An image that the page has already, or one of a conversation: at an address of the service, or as base64. */
export type GalleryImage = { name?: string } & (
  | { blob: Blob; url: string }
  | { mediaType: string; url?: string; data?: string }
)

export async function galleryImageBlob(image: GalleryImage, signal?: AbortSignal): Promise<Blob> {
  if ('blob' in image) return image.blob
  if (image.url) return getConversationImage(image.url, signal)
  return inlineBlob(image.data, image.mediaType)
}

/** The address at which the page can show an image, once it is there. */
export function useGalleryImageUrl(image: GalleryImage, enabled = true): string | undefined {
  const reference = 'blob' in image ? undefined : image.url
  const load = useCallback((signal: AbortSignal) => getConversationImage(reference!, signal), [reference])
  const { url } = useImageLoader(enabled ? reference : undefined, 0, load)
  const { data, mediaType } = 'blob' in image ? {} : image
  const inline = useMemo(() => (data ? inlineBlob(data, mediaType) : undefined), [data, mediaType])
  const inlineUrl = useBlobUrl(inline)
  if ('blob' in image) return image.url
  return reference ? url : inlineUrl
}

function inlineBlob(data = '', type?: string) {
  return new Blob([Uint8Array.fromBase64(data)], { type })
}

/** The clipboard takes images as PNG only. */
export async function toPngBlob(blob: Blob): Promise<Blob> {
  if (blob.type === 'image/png') return blob
  const url = await blobUrl(blob)
  try {
    const image = new Image() // `createImageBitmap` refuses SVG
    image.src = url
    await image.decode()
    const canvas = new OffscreenCanvas(image.naturalWidth, image.naturalHeight)
    const context = canvas.getContext('2d')
    if (!context) throw new Error('Could not encode the image')
    context.drawImage(image, 0, 0)
    return await canvas.convertToBlob({ type: 'image/png' })
  } finally {
    URL.revokeObjectURL(url)
  }
}
