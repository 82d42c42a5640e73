import type { ReactNode } from 'react'
import { SpinnerIcon, WarningIcon } from '../../ui/icons/icon-set.tsx'
import { EmptyState, ErrorDetails } from '../../ui/kit/messages.tsx'

interface PanelStatusCardProps {
  title?: string
  /** The panel's message; an error takes precedence. */
  label?: string
  error?: string
  description?: string
  loading?: boolean
  icon?: ReactNode
  art?: ReactNode
  /** `PanelErrorDetails` shows the rest of a long message elsewhere. */
  detailsApart?: boolean
}

/** Fills a panel that has nothing else to show. */
export function PanelStatusCard({
  title,
  label = '',
  error,
  description,
  loading = false,
  icon,
  art,
  detailsApart = false,
}: PanelStatusCardProps) {
  const message = error ?? label
  const { first, rest } = splitMessage(message)
  const errorIcon = error === undefined ? icon : <WarningIcon size="lg" />
  return (
    <EmptyState
      fill
      tone={error === undefined ? undefined : 'error'}
      art={art}
      icon={loading ? <SpinnerIcon size="lg" /> : errorIcon}
      title={title ?? (rest ? first : message)}
      description={title === undefined ? description : first}
      details={detailsApart ? undefined : rest}
    />
  )
}

/** What an error says after its first line. */
export function PanelErrorDetails({ error }: { error: string }) {
  const { rest } = splitMessage(error)
  return rest && <ErrorDetails>{rest}</ErrorDetails>
}

function splitMessage(message: string) {
  const [first = '', ...rest] = message.split(/\r?\n/)
  return { first, rest: rest.join('\n').trim() || undefined }
}
