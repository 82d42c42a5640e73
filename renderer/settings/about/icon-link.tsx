import type { ReactNode } from 'react'
import type { Placement } from '../../ui/overlays/placement.ts'
import { Tooltip } from '../../ui/overlays/tooltip.tsx'

interface IconLinkProps {
  url: string
  label: string
  tooltip: string
  placement: Placement
  /** The icon. */
  children: ReactNode
}

/** A link to a web page that looks like an icon button. */
export function IconLink({ url, label, tooltip, placement, children }: IconLinkProps) {
  return (
    <Tooltip content={tooltip} placement={placement}>
      <a
        className="ui-icon-button ui-icon-button-sm"
        href={url}
        target="_blank"
        rel="noreferrer"
        aria-label={label}
      >
        {children}
      </a>
    </Tooltip>
  )
}
