import type { ReactNode } from 'react'
import { ExternalLinkIcon } from '../../../ui/icons/icon-set.tsx'

export function ExternalLink({ href, children }: { href: string; children: ReactNode }) {
  return (
    <a className="plugin-link" href={href} title={href} target="_blank" rel="noreferrer">
      {children} <ExternalLinkIcon size="xs" />
    </a>
  )
}
