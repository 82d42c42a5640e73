import { useId, type ReactNode } from 'react'
import { t } from '../../i18n/translate.ts'
import { CloseIcon } from '../../ui/icons/icon-set.tsx'
import { IconButton } from '../../ui/kit/button.tsx'
import { classes } from '../../ui/kit/classes.ts'
import { Modal } from '../../ui/overlays/modal.tsx'
import './assets/texts.ts'
import './preview-dialog.css'

interface PreviewDialogFrameProps {
  title: string
  subtitle?: string
  preview: ReactNode
  isPicture?: boolean
  footer: ReactNode
  headerActions?: ReactNode
  onClose: () => void
}

/** The dialog in which libraries show one file: what it is, the file itself, and what is known of it. */
export function PreviewDialogFrame({
  title,
  subtitle,
  preview,
  isPicture = false,
  footer,
  headerActions,
  onClose,
}: PreviewDialogFrameProps) {
  const titleId = useId()
  return (
    <Modal
      onClose={onClose}
      className="ui-dialog library-dialog"
      backdropClassName="library-dialog-backdrop"
      aria-labelledby={titleId}
    >
      <header className="library-dialog-head">
        <div>
          <h2 id={titleId} title={title}>
            {title}
          </h2>
          {subtitle && <p title={subtitle}>{subtitle}</p>}
        </div>
        {headerActions}
        <IconButton size="sm" label={t('assets.closePreview')} onClick={onClose}>
          <CloseIcon />
        </IconButton>
      </header>
      <div className={classes('library-dialog-preview', isPicture && 'is-picture')}>{preview}</div>
      {footer}
    </Modal>
  )
}
