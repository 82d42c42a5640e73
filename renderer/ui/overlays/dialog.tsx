/*
 * Builds a dialog and a side panel on the same `Modal`, both headed by `DialogHead`. Each makes
 * one id and hands it to the head, which puts it on the title that the `Modal` is labelled by.
 * While `open` is false nothing is drawn, so state inside the children is lost between openings.
 * Closing is only a request: the owner gets `onClose` and has to set `open` to false.
 */
import { useId, type ReactNode } from 'react'
import { t } from '../../i18n/translate.ts'
import { CloseIcon } from '../icons/icon-set.tsx'
import { IconButton } from '../kit/button.tsx'
import { classes } from '../kit/classes.ts'
import { Modal } from './modal.tsx'

interface DialogProps {
  open: boolean
  onClose: () => void
  title: ReactNode
  description?: ReactNode
  footer?: ReactNode
  size?: 'sm' | 'md' | 'lg'
  /** Decoration above the title. */
  media?: ReactNode
  /**
   * When left out, it reaches `DialogHead` as undefined, and the default there applies.
   */
  closeLabel?: string
  /** Refuses every way of closing, while work runs that must not be left. */
  closeDisabled?: boolean
  className?: string
  children?: ReactNode
}

export function Dialog({
  open,
  onClose,
  title,
  description,
  footer,
  size = 'md',
  media,
  closeLabel,
  closeDisabled = false,
  className,
  children,
}: DialogProps) {
  // Stands before the early return because hooks must run in the same order on each render, open
  // or not.
  const titleId = useId()
  if (!open) return null
  // `closeDisabled` works in two places: here it swallows the closing that `Modal` asks for, and
  // in the head it disables the button, which gets the bare `onClose`. Buttons in `footer` are
  // outside both.
  return (
    <Modal
      onClose={() => closeDisabled || onClose()}
      className={classes('ui-dialog', `ui-dialog-${size}`, className)}
      aria-labelledby={titleId}
      aria-describedby={description ? `${titleId}-description` : undefined}
    >
      {media && (
        <div className="ui-dialog-media" aria-hidden>
          {media}
        </div>
      )}
      <DialogHead
        titleId={titleId}
        title={title}
        description={description}
        closeLabel={closeLabel}
        closeDisabled={closeDisabled}
        onClose={onClose}
      />
      {children && <div className="ui-dialog-body">{children}</div>}
      {footer && <footer className="ui-dialog-footer">{footer}</footer>}
    </Modal>
  )
}

interface SheetProps {
  open: boolean
  onClose: () => void
  title: ReactNode
  footer?: ReactNode
  children: ReactNode
}

/** A modal panel at the side of the window. */
export function Sheet({ open, onClose, title, footer, children }: SheetProps) {
  const titleId = useId()
  if (!open) return null
  // Passes `onClose` on as it is; unlike a dialog, a sheet has no way to refuse closing.
  return (
    <Modal
      onClose={onClose}
      backdropClassName="ui-backdrop-sheet"
      className="ui-sheet"
      aria-labelledby={titleId}
    >
      <DialogHead titleId={titleId} title={title} onClose={onClose} />
      <div className="ui-sheet-body">{children}</div>
      {footer && <footer className="ui-dialog-footer">{footer}</footer>}
    </Modal>
  )
}

interface DialogHeadProps {
  /**
   * The description's id is this one plus `-description`. `Dialog` builds the same string for
   * `aria-describedby`, so the two must change together.
   */
  titleId: string
  title: ReactNode
  description?: ReactNode
  closeLabel?: string
  /**
   * A sheet leaves it undefined, which keeps its close button enabled.
   */
  closeDisabled?: boolean
  onClose: () => void
}

function DialogHead({
  titleId,
  title,
  description,
  closeLabel = t('common.close'),
  closeDisabled,
  onClose,
}: DialogHeadProps) {
  return (
    <header className="ui-dialog-head">
      <h2 id={titleId} className="ui-dialog-title">
        {title}
      </h2>
      {description && (
        <p id={`${titleId}-description`} className="ui-dialog-description">
          {description}
        </p>
      )}
      <IconButton
        size="sm"
        className="ui-dialog-close"
        label={closeLabel}
        disabled={closeDisabled}
        onClick={onClose}
      >
        <CloseIcon />
      </IconButton>
    </header>
  )
}
