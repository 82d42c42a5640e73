import type { UploadedAttachment } from '#shared/agent/api.ts'
import { t } from '../../../i18n/translate.ts'
import { BlankIcon, CloseIcon } from '../../../ui/icons/icon-set.tsx'
import { useBlobUrl } from '../../../ui/images/use-blob-url.ts'
import '../texts.ts'
import { formatFileSize, isImageAttachment, type AttachmentDraft } from './attachment-drafts.ts'
import './attachment-list.css'

interface AttachmentListProps {
  items: readonly AttachmentDraft[]
  /** Files that the service already has. */
  uploaded?: readonly Pick<UploadedAttachment, 'id' | 'relativePath' | 'size'>[]
  onRemove: (id: string) => void
}

export function AttachmentList({ items, uploaded = [], onRemove }: AttachmentListProps) {
  const images = items.filter(isImageAttachment)
  const files = [
    ...items
      .filter((draft) => !isImageAttachment(draft))
      .map(({ id, relativePath, file }) => ({ id, relativePath, size: file.size })),
    ...uploaded,
  ]
  return (
    <>
      {images.length > 0 && (
        <div className="composer-images" role="group" aria-label={t('attachments.images')}>
          {images.map((draft) => (
            <AttachmentThumbnail key={draft.id} draft={draft} onRemove={onRemove} />
          ))}
        </div>
      )}
      {files.length > 0 && (
        <div className="composer-attachments" role="group" aria-label={t('attachments.files')}>
          {files.map(({ id, relativePath, size }) => (
            <span key={id} className="composer-attachment" title={attachmentTitle(relativePath, size)}>
              <BlankIcon size="sm" />
              <span>{relativePath}</span>
              <RemoveButton name={relativePath} onClick={() => onRemove(id)} />
            </span>
          ))}
        </div>
      )}
    </>
  )
}

interface AttachmentThumbnailProps {
  draft: AttachmentDraft
  onRemove: (id: string) => void
}

function AttachmentThumbnail({ draft: { id, file, relativePath }, onRemove }: AttachmentThumbnailProps) {
  return (
    <span className="composer-image" title={attachmentTitle(relativePath, file.size)}>
      <img src={useBlobUrl(file)} alt={relativePath} />
      <RemoveButton name={relativePath} onClick={() => onRemove(id)} />
    </span>
  )
}

function RemoveButton({ name, onClick }: { name: string; onClick: () => void }) {
  const label = t('attachments.remove', { name })
  return (
    <button
      type="button"
      className="composer-attachment-remove"
      title={label}
      aria-label={label}
      onClick={onClick}
    >
      <CloseIcon size="xs" />
    </button>
  )
}

function attachmentTitle(relativePath: string, size: number) {
  return `${relativePath} · ${formatFileSize(size)}`
}
