import type { ReactNode } from 'react'
import { MAX_CANVAS_TITLE_LENGTH } from '#shared/canvas/canvas-limits.ts'
import { t } from '../../i18n/translate.ts'
import { CloseIcon } from '../../ui/icons/icon-set.tsx'
import { IconButton } from '../../ui/kit/button.tsx'
import { Modal } from '../../ui/overlays/modal.tsx'
import { ImeTextInput } from '../nodes/chrome/ime-text.tsx'
import '../texts.ts'
import './file-views.css'

interface ExpandedFrameProps {
  label: string
  icon: ReactNode
  title: {
    label: string
    placeholder: string
    value: string
    onChange: (title: string, isFirst: boolean) => void
  }
  tools: ReactNode
  /** The canvas's own notices lie behind this modal, out of reach. */
  notices: ReactNode
  busy?: boolean
  onClose: () => void
  children: ReactNode
}

/** The modal in which a document or a table has the whole window. */
export function ExpandedFrame(props: ExpandedFrameProps) {
  const { label, icon, title, tools, notices, busy, onClose, children } = props
  return (
    <Modal className="ui-dialog canvas-expanded nokey" aria-label={label} onClose={() => busy || onClose()}>
      <header>
        {icon}
        <ImeTextInput
          aria-label={title.label}
          placeholder={title.placeholder}
          maxLength={MAX_CANVAS_TITLE_LENGTH}
          value={title.value}
          onChange={title.onChange}
        />
        {tools}
        <IconButton size="sm" label={t('canvas.backToCanvas')} disabled={busy} onClick={onClose}>
          <CloseIcon />
        </IconButton>
      </header>
      <div className="canvas-file-notices">{notices}</div>
      {children}
    </Modal>
  )
}
