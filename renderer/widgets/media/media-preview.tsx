import type { MediaKind } from '#shared/media/media-files.ts'
import { ModelPreview } from './models3d/model-preview.tsx'

interface MediaPreviewProps {
  mediaType: MediaKind
  url: string
  label: string
}

/** A media file at full size, with the controls of its kind. */
export function MediaPreview({ mediaType, url, label }: MediaPreviewProps) {
  switch (mediaType) {
    case 'image':
      return <img src={url} alt={label} />
    case 'video':
      // oxlint-disable-next-line jsx-a11y/media-has-caption -- games' videos come without captions
      return <video src={url} controls preload="metadata" aria-label={label} />
    case 'audio':
      // oxlint-disable-next-line jsx-a11y/media-has-caption
      return <audio src={url} controls aria-label={label} />
    case 'model':
      return <ModelPreview source={url} label={label} minHeight={420} autoPlay />
  }
}
