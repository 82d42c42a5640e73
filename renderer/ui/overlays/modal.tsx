import type { HTMLAttributes, PointerEvent } from 'react'
import { createPortal } from 'react-dom'
import { classes } from '../kit/classes.ts'
import { useModalFocus } from './modal-focus.ts'

interface ModalProps extends HTMLAttributes<HTMLDivElement> {
  onClose: () => void
  backdropClassName?: string
}

/** What every modal shares: the backdrop, the focus that stays inside, and closing by Escape or a press beside it. */
export function Modal({ onClose, backdropClassName, ...dialog }: ModalProps) {
  const root = useModalFocus(onClose)
  const closeBesideDialog = ({ target, currentTarget }: PointerEvent) => {
    if (target === currentTarget) onClose()
  }
  return createPortal(
    <div className={classes('ui-backdrop', backdropClassName)} onPointerDown={closeBesideDialog}>
      <div ref={root} role="dialog" aria-modal="true" tabIndex={-1} {...dialog} />
    </div>,
    document.body,
  )
}
