import { CREDITS_FILE } from '#shared/media/library-sources.ts'
import { getProjectFileContent } from '../../../client/requests/project-files.ts'
import { useRead } from '../../../client/use-read.ts'
import { currentLanguage } from '../../../i18n/language.ts'
import { t } from '../../../i18n/translate.ts'
import { CloseIcon, CodeIcon, MoreIcon } from '../../../ui/icons/icon-set.tsx'
import { Button, IconButton } from '../../../ui/kit/button.tsx'
import { Spinner } from '../../../ui/kit/waiting.tsx'
import { fileNameOf } from '../../../ui/markdown/workspace-path.ts'
import { PopoverMenu } from '../../../ui/overlays/menu.tsx'
import { MediaPreview } from '../media-preview.tsx'
import { PreviewDialogFrame } from '../preview-dialog.tsx'
import { VideoTrimEditor } from '../video-trim/video-trim-editor.tsx'
import { useAssetPreview } from './asset-preview.tsx'
import './assets.css'
import { assetOriginLabel, assetTime, formatFileSize, mediaTypeLabel, type Asset } from './asset.ts'
import './texts.ts'

interface AssetDetailDialogProps {
  asset: Asset
  onClose: () => void
  onRename?: () => void
  onDelete?: () => void
  onShowInCode: () => void
  /** Stores the part of a video that the person keeps. */
  trimmer?: { onSave: (trimmed: Blob) => Promise<void> }
  trimmedFrom?: string
}

/** One asset at full size, with what is known of it. */
export function AssetDetailDialog({
  asset,
  onClose,
  onRename,
  onDelete,
  onShowInCode,
  trimmer,
  trimmedFrom,
}: AssetDetailDialogProps) {
  const name = fileNameOf(asset.path)
  const actions = [
    onRename && { label: t('common.rename'), onSelect: onRename },
    onDelete && { label: t('common.delete'), danger: true, onSelect: onDelete },
  ].filter((action) => action !== undefined)
  return (
    <PreviewDialogFrame
      title={asset.prompt || name}
      subtitle={[asset.prompt && name, asset.projectName].filter(Boolean).join(' · ')}
      onClose={onClose}
      headerActions={
        actions.length > 0 && (
          <PopoverMenu
            placement="bottom-end"
            items={actions}
            trigger={(trigger) => (
              <IconButton {...trigger} size="sm" label={t('assets.actions', { name })}>
                <MoreIcon />
              </IconButton>
            )}
          />
        )
      }
      isPicture={asset.mediaType === 'image'}
      preview={<AssetPreview asset={asset} name={name} trimmer={trimmer} />}
      footer={
        <footer className="library-dialog-footer">
          <AssetFacts asset={asset} trimmedFrom={trimmedFrom} />
          <div className="library-dialog-actions">
            <Button icon={<CodeIcon size="sm" />} onClick={onShowInCode}>
              {t('assets.showInCode')}
            </Button>
          </div>
        </footer>
      }
    />
  )
}

interface AssetPreviewProps extends Pick<AssetDetailDialogProps, 'asset' | 'trimmer'> {
  name: string
}

function AssetPreview({ asset, name, trimmer }: AssetPreviewProps) {
  const { url, error, source } = useAssetPreview(asset)
  if (!url) {
    return (
      <p className="asset-dialog-note" role={error ? 'alert' : 'status'}>
        {error ? <CloseIcon /> : <Spinner label={t('assets.loading')} />}
        {error ?? t('assets.loading')}
      </p>
    )
  }
  if (source && trimmer && asset.mediaType === 'video') {
    return (
      <VideoTrimEditor
        key={url}
        url={url}
        label={name}
        loadSource={async () => source}
        onSave={trimmer.onSave}
      />
    )
  }
  return <MediaPreview mediaType={asset.mediaType} url={url} label={name} />
}

function AssetFacts({ asset, trimmedFrom }: Pick<AssetDetailDialogProps, 'asset' | 'trimmedFrom'>) {
  const { mediaType, size, modifiedAt, origin, purpose, projectName, path } = asset
  const credit = useCredit(asset)
  const facts = [
    ['assets.type', mediaTypeLabel(mediaType)],
    ['assets.size', formatFileSize(size)],
    ['libraryFilters.modified', modifiedAt && formatTime(assetTime(asset))],
    ['assets.source', origin && assetOriginLabel(asset)],
    ['assets.credit', credit],
    ['assets.trimmedFrom', trimmedFrom],
    ['assets.use', purpose === 'reference' && t('assets.reference')],
    ['assets.project', projectName],
    ['assets.path', path],
  ] as const
  return (
    <dl>
      {facts.map(
        ([term, value]) =>
          value && (
            <div key={term}>
              <dt>{t(term)}</dt>
              <dd title={value}>{value}</dd>
            </div>
          ),
      )}
    </dl>
  )
}

/** What the project's credits say of an asset from a source. The person may have changed them. */
function useCredit({ projectId, path, fromSource }: Asset) {
  const read = () => getProjectFileContent(projectId, CREDITS_FILE)
  const { data } = useRead(['credits', projectId], read, { enabled: fromSource === true })
  const start = `- \`${path}\`: `
  const line = data?.content?.split('\n').find((credit) => credit.startsWith(start))
  return line?.slice(start.length).replace(/<(https:.*)>/, '$1')
}

function formatTime(time: number | undefined) {
  if (time === undefined) return undefined
  return new Date(time).toLocaleString(currentLanguage, { dateStyle: 'medium', timeStyle: 'short' })
}
