import { useState } from 'react'
import { CloseIcon, GalleryIcon, MusicIcon, VideoIcon } from '../../../ui/icons/icon-set.tsx'
import {
  useProjectFileImage,
  useProjectFileThumbnail,
  type ThumbnailReader,
} from '../../../ui/images/use-project-file.ts'
import { fileNameOf } from '../../../ui/markdown/workspace-path.ts'
import { ModelThumbnail } from '../models3d/model-thumbnail.tsx'
import { useThumbnailReader } from '../thumbnail-reader.tsx'
import './assets.css'
import type { Asset } from './asset.ts'

interface AssetThumbnailProps {
  asset: Asset
  /** Near the screen; nothing loads before. */
  visible: boolean
  large?: boolean
}

/** The small picture of an asset in a list. */
export function AssetThumbnail({ asset, visible, large = true }: AssetThumbnailProps) {
  if (asset.mediaType !== 'model') return <AssetPreviewImage asset={asset} visible={visible} />
  const { projectId, path, assetId } = asset
  const revision = fileRevision(asset)
  return <ModelThumbnail {...{ projectId, path, assetId, revision, large }} label={fileNameOf(asset.path)} />
}

/** An asset's picture: a thumbnail through the reader, else the whole file. Only the whole file has a `source`. */
export function useAssetPreview(asset: Asset, enabled = true, reader?: ThumbnailReader) {
  const { projectId, assetId, path, mediaType } = asset
  const isSmall = mediaType === 'image' || (mediaType === 'video' && reader !== undefined)
  const revision = fileRevision(asset)
  const isOn = enabled && isSmall
  const small = useProjectFileThumbnail(
    isOn ? projectId : undefined,
    path,
    revision,
    isOn ? assetId : undefined,
    reader,
  )
  const whole = useProjectFileImage(projectId, path, {
    revision,
    assetId,
    enabled: enabled && !isSmall,
    shared: mediaType === 'model',
  })
  return isSmall ? { ...small, source: undefined, size: undefined } : whole
}

/** Changes only with the file itself, so that the end of a turn doesn't restart a playing video or drop a trim. */
function fileRevision({ modifiedAt, size, revision }: Asset) {
  return modifiedAt ? `${modifiedAt}:${size}` : revision
}

export function AssetPreviewImage({ asset, visible }: Omit<AssetThumbnailProps, 'large'>) {
  const reader = useThumbnailReader()
  const { url, error } = useAssetPreview(asset, visible && asset.mediaType !== 'audio', reader)
  const [failed, setFailed] = useState<string>()
  if (url && url !== failed) return <img src={url} alt="" onError={() => setFailed(url)} />
  return (
    <span className="asset-preview-icon">
      <AssetIcon mediaType={asset.mediaType} hasFailed={error !== undefined || failed !== undefined} />
    </span>
  )
}

function AssetIcon({ mediaType, hasFailed }: Pick<Asset, 'mediaType'> & { hasFailed: boolean }) {
  if (mediaType === 'video') return <VideoIcon size={28} />
  if (mediaType === 'audio') return <MusicIcon size={28} />
  return hasFailed ? <CloseIcon size={22} /> : <GalleryIcon size={28} />
}
