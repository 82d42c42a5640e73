import { memo, useCallback } from 'react'
import type { CanvasDocument } from '#shared/canvas/schemas/canvas-document-schema.ts'
import { saveBlob } from '../../client/downloads.ts'
import { t } from '../../i18n/translate.ts'
import { ImageIcon } from '../../ui/icons/icon-set.tsx'
import { useProjectFileImage } from '../../ui/images/use-project-file.ts'
import { Button } from '../../ui/kit/button.tsx'
import { MarkdownContent } from '../../ui/markdown/markdown-content.tsx'
import { RemoteImage } from '../../ui/markdown/markdown-image.tsx'
import { resolveDocumentImagePath } from './image-path.ts'
import './document-text.css'
import './texts.ts'

interface DocumentMarkdownViewProps {
  projectId: string
  document: Pick<CanvasDocument, 'id' | 'markdown'>
}

/** A rendered document, with its pictures read from the project. */
export const DocumentMarkdownView = memo(function DocumentMarkdownView({
  projectId,
  document: { id, markdown },
}: DocumentMarkdownViewProps) {
  const renderImage = useCallback(
    (source: string, alt: string) => (
      <DocumentImage projectId={projectId} documentId={id} source={source} alt={alt} />
    ),
    [projectId, id],
  )
  if (!markdown.trim()) return <p className="canvas-document-text is-empty">{t('canvasDoc.empty')}</p>
  return <MarkdownContent className="canvas-document-text" text={markdown} renderImage={renderImage} />
})

export function downloadDocument({ title, markdown }: CanvasDocument) {
  saveBlob(new Blob([markdown], { type: 'text/markdown' }), `${title || 'document'}.md`)
}

interface DocumentImageProps {
  projectId: string
  documentId: string
  source: string
  alt: string
}

function DocumentImage({ projectId, documentId, source, alt }: DocumentImageProps) {
  const path = resolveDocumentImagePath(documentId, source)
  const file = useProjectFileImage(path ? projectId : undefined, path ?? '')
  if (/^https?:\/\//i.test(source)) return <RemoteImage key={source} source={source} alt={alt} />
  if (file.url) return <img src={file.url} alt={alt} loading="lazy" draggable={false} />
  return (
    <span className="canvas-document-image" title={file.error}>
      <ImageIcon size="sm" />
      {file.error ? t('canvasDoc.imageUnavailable', { path: path! }) : alt || t('canvasDoc.image')}
      {file.error && (
        <Button size="sm" disabled={file.loading} onClick={file.retry}>
          {t('canvasDoc.checkAgain')}
        </Button>
      )}
    </span>
  )
}
