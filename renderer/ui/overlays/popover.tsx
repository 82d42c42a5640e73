import {
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
  type CSSProperties,
  type ReactNode,
  type RefObject,
} from 'react'
import { createPortal } from 'react-dom'
import { classes } from '../kit/classes.ts'
import { focusableElements, modalForTarget } from './modal-focus.ts'
import { placeBeside, type Placement } from './placement.ts'

type ElementRef = RefObject<HTMLElement | null>

const GAP = 6

interface PopoverProps {
  open: boolean
  onClose: () => void
  anchor: ElementRef
  placement?: Placement
  /** At least as wide as the anchor. */
  matchWidth?: boolean
  className?: string
  label: string
  children: ReactNode
}

/** A floating panel beside an element. A press outside it or Escape closes it. */
export function Popover({ open, ...panel }: PopoverProps) {
  return open && <OpenPopover {...panel} />
}

function OpenPopover({
  onClose,
  anchor,
  placement = 'bottom-start',
  matchWidth = false,
  className,
  label,
  children,
}: Omit<PopoverProps, 'open'>) {
  const panel = useRef<HTMLDivElement>(null)
  const position = usePopoverPosition(true, anchor, panel, placement)
  useDismissOnOutside(true, onClose, [anchor, panel])
  useTabBetween(anchor, panel)
  return createPortal(
    <div
      ref={panel}
      role="dialog"
      aria-label={label}
      className={classes('ui-popover', className)}
      style={{ ...position, minWidth: matchWidth ? anchor.current?.offsetWidth : undefined }}
    >
      {children}
    </div>,
    document.body,
  )
}

/** The style that puts a floating element beside its anchor and keeps it there. */
export function usePopoverPosition(
  open: boolean,
  anchor: ElementRef,
  floating: ElementRef,
  placement: Placement,
  gap = GAP,
): CSSProperties {
  const [position, setPosition] = useState<CSSProperties>()
  useLayoutEffect(() => {
    const element = floating.current
    if (!open || !element) return
    const place = () => {
      if (!anchor.current) return
      // The layout size: an opening animation scales what getBoundingClientRect gives.
      const size = { width: element.offsetWidth, height: element.offsetHeight }
      const view = { width: window.innerWidth, height: window.innerHeight }
      setPosition(placeBeside(anchor.current.getBoundingClientRect(), size, placement, gap, view))
    }
    place()
    const resized = new ResizeObserver(place)
    resized.observe(element)
    window.addEventListener('resize', place)
    document.addEventListener('scroll', place, true)
    return () => {
      resized.disconnect()
      window.removeEventListener('resize', place)
      document.removeEventListener('scroll', place, true)
    }
  }, [open, anchor, floating, placement, gap])
  return open && position ? position : { top: 0, left: 0, opacity: 0 }
}

/** In the order in which they opened. Each may have opened the next one, which is then no place outside it. */
const openPanels: { contains(target: EventTarget | null): boolean }[] = []

/** Calls `onClose` for a press outside the elements or Escape. The first element is the trigger. */
export function useDismissOnOutside(open: boolean, onClose: () => void, elements: ElementRef[]) {
  const isInside = useEffectEvent((target: EventTarget | null) =>
    elements.some(({ current }) => current?.contains(target as Node)),
  )
  /** A modal that opened over the panel has the person's attention; the panel waits below it. */
  const isCovered = useEffectEvent((target: EventTarget | null) => {
    const modal = modalForTarget(target)
    return modal !== undefined && !modal.contains(elements[0]?.current ?? null)
  })
  const close = useEffectEvent(() => onClose())
  const closeOnEscape = useEffectEvent((event: KeyboardEvent) => {
    event.stopPropagation()
    const hadFocus = isInside(document.activeElement)
    onClose()
    if (hadFocus) elements[0]?.current?.focus()
  })

  useEffect(() => {
    if (!open) return
    const panel = { contains: (target: EventTarget | null) => isInside(target) }
    openPanels.push(panel)
    const press = ({ target }: PointerEvent) => {
      const withLater = openPanels.slice(openPanels.indexOf(panel))
      if (!withLater.some((each) => each.contains(target)) && !isCovered(target)) close()
    }
    const key = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.isComposing || openPanels.at(-1) !== panel) return
      if (!isCovered(event.target)) closeOnEscape(event)
    }
    // The root element hears keys after the controls inside and before the document, where dialogs listen.
    const root = document.documentElement
    document.addEventListener('pointerdown', press, true)
    root.addEventListener('keydown', key)
    return () => {
      openPanels.splice(openPanels.indexOf(panel), 1)
      document.removeEventListener('pointerdown', press, true)
      root.removeEventListener('keydown', key)
    }
  }, [open])
}

/** The panel stands at the end of the page, but Tab goes through it as if it stood right after its anchor. */
function useTabBetween(anchor: ElementRef, panel: ElementRef) {
  useEffect(() => {
    const moveFocus = (event: KeyboardEvent) => {
      if (event.key !== 'Tab' || event.defaultPrevented || !panel.current) return
      const inside = focusableElements(panel.current)
      const next =
        event.target === anchor.current && !event.shiftKey
          ? inside[0]
          : event.target === (event.shiftKey ? inside[0] : inside.at(-1))
            ? anchor.current
            : undefined
      if (!next) return
      event.preventDefault()
      next.focus()
    }
    const root = document.documentElement
    root.addEventListener('keydown', moveFocus)
    return () => root.removeEventListener('keydown', moveFocus)
  }, [anchor, panel])
}
