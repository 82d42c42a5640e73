import { useRef, type KeyboardEvent, type PointerEvent, type RefObject } from 'react'
import { t } from '../../../i18n/translate.ts'
import './texts.ts'

const MIN_WIDTH = 140
const MAX_WIDTH = 480
/** What the content and the resizer keep of the view's width. */
const MIN_REST = 241
const KEY_STEP = 16

interface ExplorerResizerProps {
  /** Holds the explorer as its first child, and its width as `--explorer-width`. */
  view: RefObject<HTMLElement | null>
  width: number
  onChange: (width: number) => void
}

/** A drag sets the width on the element, so that React renders only once, at its end. */
export function ExplorerResizer({ view, width, onChange }: ExplorerResizerProps) {
  const drag = useRef<{ startX: number; startWidth: number; width: number }>(undefined)
  const shownWidth = () => view.current!.firstElementChild!.clientWidth
  const limit = (wanted: number) =>
    Math.max(MIN_WIDTH, Math.min(Math.round(wanted), MAX_WIDTH, view.current!.clientWidth - MIN_REST))

  const start = (event: PointerEvent) => {
    if (!event.isPrimary || event.button !== 0) return
    event.preventDefault() // no text selection
    event.currentTarget.setPointerCapture(event.pointerId)
    drag.current = { startX: event.clientX, startWidth: shownWidth(), width }
  }
  const move = ({ clientX }: PointerEvent) => {
    if (!drag.current) return
    drag.current.width = limit(drag.current.startWidth + clientX - drag.current.startX)
    view.current!.style.setProperty('--explorer-width', `${drag.current.width}px`)
  }
  const end = () => {
    if (drag.current) onChange(drag.current.width)
    drag.current = undefined
  }
  const step = ({ key }: KeyboardEvent) => {
    const direction = { ArrowLeft: -1, ArrowRight: 1 }[key]
    if (direction) onChange(limit(shownWidth() + direction * KEY_STEP))
  }
  return (
    <div
      className="code-resizer"
      role="separator"
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- a separator with a value is a control
      tabIndex={0}
      aria-orientation="vertical"
      aria-label={t('workspace.resizeExplorer')}
      aria-valuemin={MIN_WIDTH}
      aria-valuemax={MAX_WIDTH}
      aria-valuenow={width}
      onPointerDown={start}
      onPointerMove={move}
      onLostPointerCapture={end}
      onKeyDown={step}
    />
  )
}
