import { useState, type ReactNode } from 'react'
import { ChevronRightIcon } from '../../ui/icons/icon-set.tsx'
import { classes } from '../../ui/kit/classes.ts'

interface LazyDetailsProps {
  className?: string
  summary: ReactNode
  children: () => ReactNode
}

/** A line that opens. Its content exists only while it is open. */
export function LazyDetails({ className, summary, children }: LazyDetailsProps) {
  const [open, setOpen] = useState(false)
  return (
    <details
      className={classes('work-details', className)}
      onToggle={(event) => {
        // The toggles of lines inside come by here, too.
        if (event.target === event.currentTarget) setOpen(event.currentTarget.open)
      }}
    >
      <summary className="work-line">
        {summary}
        <ChevronRightIcon size="xs" className="work-chevron" />
      </summary>
      {open && <div className="work-content">{children()}</div>}
    </details>
  )
}
