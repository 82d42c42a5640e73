import { useState, type ReactNode } from 'react'
import { ChevronRightIcon } from '../../ui/icons/icon-set.tsx'
import { classes } from '../../ui/kit/classes.ts'

interface LazyDetailsProps {
  className?: string
  summary: ReactNode
  /** Stands below the line while it is closed. */
  whileClosed?: ReactNode
  children: () => ReactNode
}

/** A collapsible line whose content is mounted only while it is open. */
export function LazyDetails({ className, summary, whileClosed, children }: LazyDetailsProps) {
  const [open, setOpen] = useState(false)
  return (
    <>
      <details
        className={classes('work-details', className)}
        onToggle={(event) => {
          // React also delivers the toggle events of nested lines here.
          if (event.target === event.currentTarget) setOpen(event.currentTarget.open)
        }}
      >
        <summary className="work-line">
          {summary}
          <ChevronRightIcon size="xs" className="work-chevron" />
        </summary>
        {open && <div className="work-content">{children()}</div>}
      </details>
      {!open && whileClosed}
    </>
  )
}
