import { useEffect, useRef, type KeyboardEvent, type PointerEvent } from 'react'
import { t } from '../../i18n/translate.ts'
import { DOCK_MIN_SIDE } from './dock-grid.ts'
import type { DockAreaName } from './panel-layout.ts'
import './texts.ts'

const DOCK_MIN_RESIZE = 200
/** An area takes at most this share of the dock's width, or of its height at the bottom. */
const LARGEST_SHARE = 0.6
const KEY_STEP = 16
/** On the document's root while the pointer resizes: frames below it must not take the pointer. */
const RESIZING = 'is-resizing-dock'
const GROWS: Record<string, string> = { left: 'ArrowRight', right: 'ArrowLeft', bottom: 'ArrowUp' }
const SHRINKS: Record<string, string> = { left: 'ArrowLeft', right: 'ArrowRight', bottom: 'ArrowDown' }

interface DockResizerProps {
  area: DockAreaName
  size: number
  onResize: (area: DockAreaName, size: number) => void
}

export function DockResizer({ area, size, onResize }: DockResizerProps) {
  const resize = useRef<{ dock: HTMLElement; bounds: DOMRect; size: number }>(undefined)
  const shown = area === 'bottom' ? size : Math.max(DOCK_MIN_SIDE, size)
  const label = t('panels.resize', { area: t(`panels.area.${area}`) })
  useEffect(() => () => document.documentElement.classList.remove(RESIZING), [])

  const start = (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0) return
    event.preventDefault()
    const dock = event.currentTarget.closest<HTMLElement>('.dock')!
    resize.current = { dock, bounds: dock.getBoundingClientRect(), size: shown }
    event.currentTarget.setPointerCapture(event.pointerId)
    document.documentElement.classList.add(RESIZING)
  }
  const follow = ({ clientX, clientY }: PointerEvent) => {
    const current = resize.current
    if (!current) return
    const { left, right, bottom, width, height } = current.bounds
    const distance = { left: clientX - left, right: right - clientX, bottom: bottom - clientY, center: 0 }[
      area
    ]
    const largest = (area === 'bottom' ? height : width) * LARGEST_SHARE
    current.size = Math.round(Math.min(Math.max(distance, DOCK_MIN_RESIZE), largest))
    current.dock.style.setProperty(`--drag-${area}`, `${current.size}px`)
  }
  const end = () => {
    const current = resize.current
    if (!current) return
    resize.current = undefined
    current.dock.style.removeProperty(`--drag-${area}`)
    document.documentElement.classList.remove(RESIZING)
    onResize(area, current.size)
  }
  const resizeByKey = (event: KeyboardEvent) => {
    const step = { [GROWS[area]!]: KEY_STEP, [SHRINKS[area]!]: -KEY_STEP }[event.key]
    if (!step) return
    event.preventDefault()
    onResize(area, Math.max(DOCK_MIN_RESIZE, size + step))
  }
  return (
    <div
      className={`dock-resizer dock-resizer-${area}`}
      role="separator"
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- a separator that can be moved is a control
      tabIndex={0}
      aria-orientation={area === 'bottom' ? 'horizontal' : 'vertical'}
      aria-label={label}
      aria-valuenow={shown}
      aria-valuemin={DOCK_MIN_RESIZE}
      aria-valuemax={Math.max(shown, area === 'bottom' ? innerHeight : innerWidth)} // it would be 100
      aria-valuetext={`${shown} px`}
      onPointerDown={start}
      onPointerMove={follow}
      onPointerUp={end}
      onPointerCancel={end}
      onLostPointerCapture={end}
      onKeyDown={resizeByKey}
    />
  )
}
