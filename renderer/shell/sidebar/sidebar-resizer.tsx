/*
 * Draws the separator that resizes the sidebar by pointer or arrow keys. Moves during a drag
 * change the width in the store only, and the end of the drag stores it once. Key steps and the
 * double click's reset are stored at once.
 */
import type { KeyboardEvent, PointerEvent } from 'react'
import { t } from '../../i18n/translate.ts'
import { clampSidebarWidth, setSidebarLayout, SIDEBAR_WIDTH, useSidebarLayout } from './sidebar-layout.ts'
import './texts.ts'

const KEY_STEP = 16
/** On the document's root while the pointer resizes: nothing animates, and the cursor stays. */
const RESIZING = 'is-resizing-sidebar'

export function SidebarResizer() {
  const { width } = useSidebarLayout()
  const start = (event: PointerEvent<HTMLElement>) => {
    if (!event.isPrimary || event.button !== 0) return
    event.preventDefault()
    // Capture keeps the moves coming when the pointer leaves the strip, and `resize` takes it as
    // the sign of a drag.
    event.currentTarget.setPointerCapture(event.pointerId)
    document.documentElement.classList.add(RESIZING)
  }
  const resize = ({ currentTarget, pointerId, clientX }: PointerEvent<HTMLElement>) => {
    if (!currentTarget.hasPointerCapture(pointerId)) return
    // With the parent's left edge at 10, a pointer at 250 gives 240, and one at 500 gives 490,
    // clamped to 360.
    const left = currentTarget.parentElement!.getBoundingClientRect().left
    setSidebarLayout({ width: clampSidebarWidth(clientX - left) }, false)
  }
  // Runs on release and again on the lost capture that follows. The class serves as the flag that
  // lets only the first call store the width.
  const end = () => {
    if (!document.documentElement.classList.contains(RESIZING)) return
    document.documentElement.classList.remove(RESIZING)
    setSidebarLayout({})
  }
  const resizeByKey = (event: KeyboardEvent) => {
    const step = { ArrowLeft: -KEY_STEP, ArrowRight: KEY_STEP }[event.key]
    if (!step) return
    event.preventDefault()
    setSidebarLayout({ width: clampSidebarWidth(width + step) })
  }
  return (
    <div
      className="sidebar-resizer"
      role="separator"
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- a separator that can be moved is a control
      tabIndex={0}
      aria-orientation="vertical"
      aria-label={t('sidebar.resize')}
      aria-valuenow={width}
      aria-valuemin={SIDEBAR_WIDTH.min}
      aria-valuemax={SIDEBAR_WIDTH.max}
      title={t('sidebar.resizeHint')}
      onPointerDown={start}
      onPointerMove={resize}
      onPointerUp={end}
      onLostPointerCapture={end}
      onDoubleClick={() => setSidebarLayout({ width: SIDEBAR_WIDTH.default })}
      onKeyDown={resizeByKey}
    />
  )
}
