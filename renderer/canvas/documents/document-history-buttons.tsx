import type { ReactNode } from 'react'
import { t } from '../../i18n/translate.ts'
import { ReapplyIcon, UndoIcon } from '../../ui/icons/icon-set.tsx'
import { IconButton } from '../../ui/kit/button.tsx'
import type { CanvasDocumentStore } from './document-store.ts'
import { useListedDocument } from './use-canvas-documents.ts'
import './texts.ts'

interface DocumentHistoryButtonsProps {
  store: CanvasDocumentStore
  documentId: string
}

/** The way back from a rewrite, which is often looked at without a field that takes keys. */
export function DocumentHistoryButtons({ store, documentId }: DocumentHistoryButtonsProps) {
  useListedDocument(store, documentId) // the history changes with the text
  const button = (direction: 'undo' | 'redo', icon: ReactNode) => (
    <IconButton
      size="sm"
      label={t(`canvasDoc.${direction}`)}
      disabled={!store.canMoveInHistory(documentId, direction)}
      onClick={() => store.moveInHistory(documentId, direction)}
    >
      {icon}
    </IconButton>
  )
  return (
    <>
      {button('undo', <UndoIcon />)}
      {button('redo', <ReapplyIcon />)}
    </>
  )
}
