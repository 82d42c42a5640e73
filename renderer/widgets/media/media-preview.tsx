import { useState } from 'react'
import type { MediaKind } from '#shared/media/media-files.ts'
import { movingPictureUrl } from '../../client/svg-picture.ts'
import { t } from '../../i18n/translate.ts'
import './assets/assets.css'
import './assets/texts.ts'
import { ModelPreview } from './models3d/model-preview.tsx'

interface MediaPreviewProps {
  mediaType: MediaKind
  url: string
  label: string
}

/** A media file at full size, with the controls of its kind. */
export function MediaPreview({ mediaType, url, label }: MediaPreviewProps) {
  const [damagedUrl, setDamagedUrl] = useState<string>()
  const onError = () => setDamagedUrl(url)
  if (url === damagedUrl) {
    return (
      <p className="asset-dialog-note" role="alert">
        {t('assets.damaged')}
      </p>
    )
  }
  switch (mediaType) {
    case 'image':
      return <img src={movingPictureUrl(url)} alt={label} onError={onError} />
    case 'video':
      // oxlint-disable-next-line jsx-a11y/media-has-caption -- games' videos come without captions
      return <video src={url} controls preload="metadata" aria-label={label} onError={onError} />
    case 'audio':
      // oxlint-disable-next-line jsx-a11y/media-has-caption
      return <audio src={url} controls aria-label={label} onError={onError} />
    case 'model':
      return <ModelPreview source={url} label={label} minHeight={420} autoPlay />
  }
}
