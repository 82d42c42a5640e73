import type { ReactNode } from 'react'
import { ExternalLinkIcon } from '../../../ui/icons/icon-set.tsx'

export function ExternalLink({
  href,
  title,
  children,
}: {
  href: string
  title?: string
  children: ReactNode
}) {
  return (
    <a className="plugin-link" href={href} title={title ?? href} target="_blank" rel="noreferrer">
      {children} <ExternalLinkIcon size="xs" />
    </a>
  )
}
