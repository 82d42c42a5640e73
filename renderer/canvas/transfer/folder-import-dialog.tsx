import { t, translateWithElements } from '../../i18n/translate.ts'
import { Button } from '../../ui/kit/button.tsx'
import { Dialog } from '../../ui/overlays/dialog.tsx'
import { formatFileSize } from '../../widgets/media/assets/asset.ts'
import type { FolderAnswer } from './file-import.ts'
import type { DroppedFolder } from './import-rules.ts'
import './texts.ts'
import './transfer.css'

interface FolderImportDialogProps {
  folders: readonly DroppedFolder[]
  onAnswer: (answer: FolderAnswer) => void
}

export function FolderImportDialog({ folders, onAnswer }: FolderImportDialogProps) {
  const count = folders.reduce((sum, { files }) => sum + files.length, 0)
  const size = formatFileSize(folders.reduce((sum, { bytes }) => sum + bytes, 0))
  const description =
    folders.length > 1
      ? t('assetCanvas.folderImportMany', { folders: folders.length, count, size })
      : translateWithElements(
          count === 1 ? 'assetCanvas.folderImportOneFile' : 'assetCanvas.folderImportFiles',
          {
            name: <strong>{folders[0]?.name}</strong>,
            count,
            size,
          },
        )
  return (
    <Dialog
      open
      size="sm"
      className="folder-import nokey"
      title={t('assetCanvas.folderImportTitle', { count: folders.length })}
      description={description}
      onClose={() => onAnswer(undefined)}
      footer={
        <>
          <Button variant="ghost" onClick={() => onAnswer(undefined)}>
            {t('common.cancel')}
          </Button>
          <Button onClick={() => onAnswer('files')}>{t('assetCanvas.importFilesSeparately')}</Button>
          <Button variant="primary" data-modal-initial-focus onClick={() => onAnswer('folder')}>
            {t('assetCanvas.importFolder', { count: folders.length })}
          </Button>
        </>
      }
    >
      <p className="folder-import-hint">{t('assetCanvas.folderImportHint')}</p>
    </Dialog>
  )
}
