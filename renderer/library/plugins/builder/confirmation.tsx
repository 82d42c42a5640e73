/*
 * Provides a small dialog with a cancel and a confirm button, and a preset of it for deleting a
 * workspace. Both are mounted only while wanted, since the dialog is permanently open, and the
 * caller removes it in onClose.
 */
import type { ReactNode } from 'react'
import { t } from '../../../i18n/translate.ts'
import { Button } from '../../../ui/kit/button.tsx'
import { Dialog } from '../../../ui/overlays/dialog.tsx'
import './texts.ts'

interface ConfirmationProps {
  title: string
  description: string
  /** The label of the button that confirms. */
  action: string
  danger?: boolean
  onClose: () => void
  onConfirm: () => void
  children?: ReactNode
}

export function Confirmation({
  title,
  description,
  action,
  danger = false,
  onClose,
  onConfirm,
  children,
}: ConfirmationProps) {
  return (
    <Dialog
      open
      size="sm"
      title={title}
      description={description}
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>{t('common.cancel')}</Button>
          <Button
            variant={danger ? 'danger' : 'primary'}
            onClick={() => {
              // Closing comes first, so if onConfirm opens another dialog through the same state,
              // its value is the last one set. Nothing is awaited: a failure of onConfirm has to
              // be shown by the caller.
              onClose()
              onConfirm()
            }}
          >
            {action}
          </Button>
        </>
      }
    >
      {children}
    </Dialog>
  )
}

interface DeleteWorkspaceDialogProps {
  /** As it is shown. */
  title: string
  onClose: () => void
  onDelete: () => void
}

export function DeleteWorkspaceDialog({ title, onClose, onDelete }: DeleteWorkspaceDialogProps) {
  return (
    <Confirmation
      danger
      title={t('pluginBuilder.deleteTitle', { title })}
      description={t('pluginBuilder.deleteDescription')}
      action={t('common.delete')}
      onClose={onClose}
      onConfirm={onDelete}
    />
  )
}
