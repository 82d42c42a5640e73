import { useId, useState, type ReactNode, type SyntheticEvent } from 'react'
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
  const id = useId()
  return (
    <div className={classes('ui-collapsible', open && 'is-open')}>
      <button
        type="button"
        className="ui-collapsible-trigger"
        aria-expanded={open}
        aria-controls={open ? id : undefined}
        onClick={() => setOpen(!open)}
      >
        <ChevronDownIcon size="sm" className="ui-collapsible-caret" />
        <span className="ui-collapsible-title">{title}</span>
        {meta && <span className="ui-collapsible-meta">{meta}</span>}
      </button>
      {open && (
        <div id={id} className="ui-collapsible-body">
          {children}
        </div>
      )}
    </div>
  )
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
    <details className={classes('ui-disclosure', `is-${variant}`, className)} open={shown} onToggle={follow}>
      <summary className="ui-disclosure-summary">
        {variant === 'inline' ? <ChevronRightIcon size="xs" className="ui-disclosure-chevron" /> : icon}
        <span className="ui-disclosure-label">{summary}</span>
        {variant === 'section' && <ChevronDownIcon size="sm" />}
      </summary>
      {(!lazy || shown) && children}
    </details>
  )
}
