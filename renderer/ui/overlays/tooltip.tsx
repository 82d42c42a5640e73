import {
  cloneElement,
  isValidElement,
  useId,
  useMemo,
  useRef,
  useState,
  type FocusEvent,
  type KeyboardEvent,
  type MouseEvent,
  type PointerEvent,
  type ReactElement,
  type ReactNode,
} from 'react'
import { createPortal } from 'react-dom'
import { usePopoverPosition, type Placement } from './placement.ts'

interface TooltipProps {
  content: ReactNode
  placement?: Placement
  /** One element. Anything else is drawn without a tooltip. */
  children: ReactNode
}

interface AnchorProps {
  href?: string
  onClick?: (event: MouseEvent<HTMLElement>) => void
  onFocus?: (event: FocusEvent<HTMLElement>) => void
  onBlur?: (event: FocusEvent<HTMLElement>) => void
  onPointerEnter?: (event: PointerEvent<HTMLElement>) => void
  onPointerLeave?: (event: PointerEvent<HTMLElement>) => void
  onKeyDown?: (event: KeyboardEvent<HTMLElement>) => void
  'aria-describedby'?: string
}

/** A tooltip with more than a line of text. For plain text a `title` is enough: the kit draws those itself. */
export function Tooltip({ content, placement = 'top', children }: TooltipProps) {
  const id = useId()
  const [anchor, setAnchor] = useState<HTMLElement>()
  if (!isValidElement(children)) return children

  const child = children as ReactElement<AnchorProps>
  const { href, onClick, onFocus, onBlur, onPointerEnter, onPointerLeave, onKeyDown } = child.props
  const hide = () => setAnchor(undefined)
  return (
    <>
      {cloneElement(child, {
        'aria-describedby': anchor ? id : child.props['aria-describedby'],
        onPointerEnter(event) {
          setAnchor(event.currentTarget)
          onPointerEnter?.(event)
        },
        onPointerLeave(event) {
          hide()
          onPointerLeave?.(event)
        },
        onFocus(event) {
          setAnchor(event.currentTarget)
          onFocus?.(event)
        },
        onBlur(event) {
          hide()
          onBlur?.(event)
        },
        onKeyDown(event) {
          if (event.key === 'Escape') hide()
          onKeyDown?.(event)
        },
        onClick(event) {
          // A tap on an element without an action of its own opens the tooltip.
          setAnchor(onClick || href ? undefined : event.currentTarget)
          onClick?.(event)
        },
      })}
      {anchor && (
        <FloatingTooltip id={id} anchor={anchor} placement={placement} className="ui-tooltip">
          {content}
        </FloatingTooltip>
      )}
    </>
  )
}

/** A line of text below an element, or above it where there is no room. */
export function TooltipBubble({ text, anchor }: { text: string; anchor: HTMLElement }) {
  const placement = isAboveNativeView(anchor) ? 'top' : 'bottom'
  return (
    <FloatingTooltip anchor={anchor} placement={placement} className="ui-tooltip ui-tooltip-text">
      {text}
    </FloatingTooltip>
  )
}

/** The shell draws its views over the page, so one would have to disappear for as long as a tooltip lies over it. */
function isAboveNativeView(element: HTMLElement) {
  const { left, width, bottom } = element.getBoundingClientRect()
  const below = document.elementFromPoint(left + width / 2, bottom + 16)
  return Boolean(below?.closest('[data-native-view]'))
}

interface FloatingTooltipProps {
  id?: string
  anchor: HTMLElement
  placement: Placement
  className: string
  children: ReactNode
}

function FloatingTooltip({ id, anchor, placement, className, children }: FloatingTooltipProps) {
  const bubble = useRef<HTMLDivElement>(null)
  const anchorRef = useMemo(() => ({ current: anchor }), [anchor])
  const position = usePopoverPosition(true, anchorRef, bubble, placement)
  return createPortal(
    <div ref={bubble} id={id} role="tooltip" className={className} style={position}>
      {children}
    </div>,
    document.body,
  )
}
