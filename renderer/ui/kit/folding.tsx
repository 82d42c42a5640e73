import { useId, useState, type ComponentProps, type ReactNode, type SyntheticEvent } from 'react'
import { flushSync } from 'react-dom'
import { ChevronDownIcon, ChevronRightIcon } from '../icons/icon-set.tsx'
import { classes } from './classes.ts'

interface CollapsibleProps {
  title: ReactNode
  meta?: ReactNode
  defaultOpen?: boolean
  children: ReactNode
}

export function Collapsible({ title, meta, defaultOpen = false, children }: CollapsibleProps) {
  const [open, setOpen] = useState(defaultOpen)
  const [wasOpened, setOpened] = useState(defaultOpen)
  const id = useId()
  const toggle = () => {
    setOpen(!open)
    setOpened(true)
  }
  return (
    <div className={classes('ui-collapsible', open && 'is-open')}>
      <button
        type="button"
        className="ui-collapsible-trigger"
        aria-expanded={open}
        aria-controls={open ? id : undefined}
        onClick={toggle}
      >
        <ChevronDownIcon size="sm" className="ui-collapsible-caret" />
        <span className="ui-collapsible-title">{title}</span>
        {meta && <span className="ui-collapsible-meta">{meta}</span>}
      </button>
      {wasOpened && (
        <FoldedContent id={id} className="ui-collapsible-body" open={open} onOpen={() => setOpen(true)}>
          {children}
        </FoldedContent>
      )}
    </div>
  )
}

interface FoldedContentProps extends Omit<ComponentProps<'div'>, 'hidden' | 'onInvalidCapture'> {
  open: boolean
  onOpen: () => void
}

/** Content that stays in its form while it is folded away, and unfolds when the form's check refuses one of its fields. */
export function FoldedContent({ open, onOpen, ...content }: FoldedContentProps) {
  // At once: after this event the browser focuses the first refused field that is on show.
  return <div {...content} hidden={!open} onInvalidCapture={() => flushSync(onOpen)} />
}

interface DisclosureProps {
  summary: ReactNode
  icon?: ReactNode
  variant?: 'inline' | 'section' | 'card'
  open?: boolean
  defaultOpen?: boolean
  onOpenChange?: (open: boolean) => void
  /** Draws the content only while it is open. */
  lazy?: boolean
  className?: string
  children: ReactNode
}

export function Disclosure({
  summary,
  icon,
  variant = 'inline',
  open,
  defaultOpen = false,
  onOpenChange,
  lazy = false,
  className,
  children,
}: DisclosureProps) {
  const [toggled, setToggled] = useState(defaultOpen)
  const shown = open ?? toggled
  const follow = ({ currentTarget }: SyntheticEvent<HTMLDetailsElement>) => {
    const next = currentTarget.open
    if (next === shown) return // our own change
    setToggled(next)
    onOpenChange?.(next)
  }
  return (
    <details
      className={classes('ui-disclosure', `is-${variant}`, className)}
      open={shown}
      onToggle={follow}
      // The browser then focuses the refused field, and a folded one it can't.
      onInvalidCapture={({ currentTarget }) => (currentTarget.open = true)}
    >
      <summary className="ui-disclosure-summary">
        {variant === 'inline' ? <ChevronRightIcon size="xs" className="ui-disclosure-chevron" /> : icon}
        <span className="ui-disclosure-label">{summary}</span>
        {variant === 'section' && <ChevronDownIcon size="sm" />}
      </summary>
      {(!lazy || shown) && children}
    </details>
  )
}
