import { useState } from 'react'
import { addCanvasAssetFromMedia } from '../../client/requests/project-files.ts'
import { useAction } from '../../client/use-action.ts'
import { t } from '../../i18n/translate.ts'
import { Button } from '../../ui/kit/button.tsx'
import { Field } from '../../ui/kit/fields.tsx'
import { Alert } from '../../ui/kit/messages.tsx'
import { Select } from '../../ui/kit/select.tsx'
import { Dialog } from '../../ui/overlays/dialog.tsx'
import '../documents/texts.ts'
import type { CanvasDocuments } from '../documents/use-canvas-documents.ts'
import '../texts.ts'
import { LibraryPicker } from '../transfer/library-picker.tsx'
import './texts.ts'
import type { Guarded } from './use-guarded-actions.ts'

/** A document that waits for an image, or an image or text that waits for a document. */
export type InsertRequest = { documentId: string } | { assetId: string } | { text: string }

interface InsertDialogProps<Request = InsertRequest> {
  request: Request
  documents: CanvasDocuments
  onClose: () => void
}

export function InsertDialog(props: InsertDialogProps & { busy: boolean; guarded: Guarded }) {
  const { request, documents, busy, guarded, onClose } = props
  if (!('documentId' in request)) return <AppendDialog {...props} request={request} />

  const { projectId } = documents
  return (
    <LibraryPicker
      title={t('canvas.insertImage')}
      projectId={projectId}
      accept={({ mediaType }) => mediaType === 'image'}
      onClose={() => busy || onClose()}
      onSelect={(file) => {
        if (busy) return
        // Closed after a failure too, or it would cover the notice.
        void guarded(async () => {
          const asset = await addCanvasAssetFromMedia(projectId, {
            projectId: file.projectId,
            path: file.path,
          })
          documents.addAssets([asset])
          await documents.insertImage(request.documentId, asset.id)
        }).then(onClose)
      }}
    />
  )
}

function AppendDialog({
  request,
  documents,
  onClose,
}: InsertDialogProps<{ assetId: string } | { text: string }>) {
  const listed = documents.workspace!.documents
  const [documentId, setDocumentId] = useState((listed.find(({ main }) => main) ?? listed[0])?.id ?? '')
  const { run, busy, error } = useAction()
  const close = () => busy || onClose()

  const insert = async () => {
    if ('assetId' in request) await documents.insertImage(documentId, request.assetId)
    else {
      const target = listed.find(({ id }) => id === documentId)
      if (!target) throw new Error(t('canvas.documentNotFound'))
      documents.update(documentId, { markdown: `${target.markdown.trimEnd()}\n\n${request.text}\n` })
      // The text is in the document now, and its notice tells of a failed save. Trying again here would add it twice.
      await documents.flush().catch(() => {})
    }
    onClose()
  }
  return (
    <Dialog
      open
      size="sm"
      onClose={close}
      title={'text' in request ? t('canvas.addText') : t('canvas.insertImage')}
      footer={
        <>
          <Button onClick={close}>{t('common.cancel')}</Button>
          <Button variant="primary" disabled={busy || !documentId} onClick={() => run(insert)}>
            {t('common.insert')}
          </Button>
        </>
      }
    >
      <div className="canvas-dialog-form">
        <Field label={t('canvas.document')} hint={listed.length === 0 && t('canvas.noDocuments')}>
          {(field) => (
            <Select
              {...field}
              label={t('canvas.document')}
              placeholder={t('canvas.selectDocument')}
              value={documentId}
              options={listed.map(({ id, title }) => ({
                value: id,
                label: title || t('canvasDocs.untitled'),
              }))}
              onChange={setDocumentId}
            />
          )}
        </Field>
        {'text' in request && <pre>{request.text}</pre>}
        {error !== undefined && <Alert tone="danger">{error}</Alert>}
      </div>
    </Dialog>
  )
}
