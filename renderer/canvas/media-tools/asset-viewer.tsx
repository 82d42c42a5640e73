import type { ComponentProps } from 'react'
import { t } from '../../i18n/translate.ts'
import { CopyIcon, DownloadIcon, PlusIcon } from '../../ui/icons/icon-set.tsx'
import { useProjectFileImage } from '../../ui/images/use-project-file.ts'
import { IconButton } from '../../ui/kit/button.tsx'
import { EmptyState } from '../../ui/kit/messages.tsx'
import { LoadingState } from '../../ui/kit/waiting.tsx'
import { MediaPreview } from '../../widgets/media/media-preview.tsx'
import { PreviewDialogFrame } from '../../widgets/media/preview-dialog.tsx'
import { VideoTrimEditor } from '../../widgets/media/video-trim/video-trim-editor.tsx'
import type { ViewerAsset } from './media-selection.ts'
import '../../widgets/media/images/texts.ts'
import '../menus/texts.ts'
import '../nodes/media/texts.ts'
import './texts.ts'

interface AssetViewerProps {
  asset: ViewerAsset
  name: string
  onDownload: () => void
  onSendToProject: () => void
  /** Offered only for images. */
  onCopyImage?: () => void
  /** Offered only for videos. */
  trimmer?: Pick<ComponentProps<typeof VideoTrimEditor>, 'loadSource' | 'onSave'>
  onClose: () => void
}

/** A node's asset at full size. */
export function AssetViewerActions(props: AssetViewerProps) {
  const { asset, name, onDownload, onSendToProject, onCopyImage, onClose } = props
  const actions = (
    <>
      <IconButton
        size="sm"
        title={t('assetCanvas.addToProject')}
        label={t('assetCanvas.addNameToProject', { name })}
        onClick={onSendToProject}
      >
        <PlusIcon />
      </IconButton>
      {asset.mediaType === 'image' && onCopyImage && (
        <IconButton
          size="sm"
          title={t('imageViewer.copy')}
          label={t('assetCanvas.copyImageName', { name })}
          onClick={onCopyImage}
        >
          <CopyIcon />
        </IconButton>
      )}
      <IconButton
        size="sm"
        title={t('assetCanvas.download')}
        label={t('assetCanvas.downloadName', { name })}
        onClick={onDownload}
      >
        <DownloadIcon />
      </IconButton>
    </>
  )
  return (
    <PreviewDialogFrame
      title={name}
      headerActions={actions}
      isPicture={asset.mediaType === 'image'}
      preview={<AssetPreview {...props} />}
      footer={null}
      onClose={onClose}
    />
  )
}

function AssetPreview({ asset: { assetId, mediaType }, name, trimmer }: AssetViewerProps) {
  const { url, error, loading } = useProjectFileImage(undefined, '', { assetId, shared: true })
  if (loading) return <LoadingState label={t('assetCanvas.loadingAsset')} />
  if (!url) return <EmptyState fill title={t('assetCanvas.assetUnavailable')} description={error} />
  if (mediaType === 'video' && trimmer) return <VideoTrimEditor url={url} label={name} {...trimmer} />
  return <MediaPreview mediaType={mediaType} url={url} label={name} />
}
