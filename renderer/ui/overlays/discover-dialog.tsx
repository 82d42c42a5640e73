import { useEffect, useRef, type KeyboardEvent, type ReactNode } from 'react'
import { t } from '../../i18n/translate.ts'
import { ArrowLeftIcon, ArrowRightIcon, CloseIcon } from '../icons/icon-set.tsx'
import { IconButton } from '../kit/button.tsx'
import { Modal } from './modal.tsx'
import './discover-dialog.css'
import './texts.ts'

interface DiscoverDialogProps {
  label: string
  /** The shown item's place in the list that it came from; -1 when it isn't in it. */
  position: number
  total: number
  onStep: (step: -1 | 1) => void
  onClose: () => void
  children: ReactNode
}

/** Inside these the arrow keys have a meaning of their own. */
const USES_ARROWS =
  'input, textarea, select, [contenteditable]:not([contenteditable="false"]), [role=menu], [role=listbox], [role=tablist], [role=slider], [role=radiogroup]'

/** One item of a list in full, with ways to the one before and after it. */
export function DiscoverDialog({ label, position, total, onStep, onClose, children }: DiscoverDialogProps) {
  const content = useRef<HTMLDivElement>(null)
  useEffect(() => {
    content.current!.scrollTop = 0
  }, [position, label])
  // A step may remove or disable the focused control, and the arrow keys would then no longer arrive.
  useEffect(() => {
    if (document.activeElement?.matches('body, :disabled')) content.current!.focus({ preventScroll: true })
  })
  const canStep = (step: number) => position >= 0 && position + step >= 0 && position + step < total
  const stepWithArrows = (event: KeyboardEvent) => {
    const step = event.key === 'ArrowLeft' ? -1 : event.key === 'ArrowRight' ? 1 : undefined
    const modified = event.altKey || event.ctrlKey || event.metaKey || event.shiftKey
    if (!step || modified || event.defaultPrevented || (event.target as Element).closest(USES_ARROWS)) return
    event.preventDefault()
    if (canStep(step)) onStep(step)
  }
  return (
    <Modal
      onClose={onClose}
      backdropClassName="discover-backdrop"
      className="ui-dialog discover-dialog"
      aria-label={label}
      onKeyDown={stepWithArrows}
    >
      <div className="discover-dialog-controls">
        <IconButton
          size="sm"
          label={t('discoverDialog.previous')}
          disabled={!canStep(-1)}
          onClick={() => onStep(-1)}
        >
          <ArrowLeftIcon />
        </IconButton>
        <IconButton
          size="sm"
          label={t('discoverDialog.next')}
          disabled={!canStep(1)}
          onClick={() => onStep(1)}
        >
          <ArrowRightIcon />
        </IconButton>
        <IconButton size="sm" label={t('common.close')} onClick={onClose}>
          <CloseIcon />
        </IconButton>
      </div>
      <div ref={content} className="discover-dialog-content" tabIndex={-1} data-modal-initial-focus>
        {children}
      </div>
    </Modal>
  )
}
