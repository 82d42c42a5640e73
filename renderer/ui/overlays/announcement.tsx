import type { ReactNode } from 'react'
import { createPortal } from 'react-dom'

/**
 * Tells a screen reader something, once. It stands beside the page: a live region inside it is silent while a dialog
 * makes the page inert, and is read again, old news included, when the dialog closes. Draw it before there is a text,
 * since only a change is certain to be read.
 */
export function Announcement({ children }: { children: ReactNode }) {
  return createPortal(
    <div className="visually-hidden" role="status" data-above-modals>
      {children}
    </div>,
    document.body,
  )
}
