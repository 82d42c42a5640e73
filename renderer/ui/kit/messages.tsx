import type { ReactNode } from 'react'
import { t } from '../../i18n/translate.ts'
import { CheckCircleIcon, InfoIcon, WarningIcon } from '../icons/icon-set.tsx'
import { classes } from './classes.ts'
import { Disclosure } from './folding.tsx'

interface EmptyStateProps {
  title: string
  icon?: ReactNode
  /** A picture in place of the icon. */
  art?: ReactNode
  description?: ReactNode
  action?: ReactNode
  /** Technical text, folded away. */
  details?: string
  fill?: boolean
  tone?: 'error'
}

export function EmptyState({
  title,
  icon,
  art,
  description,
  action,
  details,
  fill = false,
  tone,
}: EmptyStateProps) {
  return (
    <div
      className={classes('ui-empty', fill && 'is-fill', tone && `is-${tone}`)}
      role={tone === 'error' ? 'alert' : undefined}
    >
      {art ? (
        <span className="ui-empty-art">{art}</span>
      ) : (
        icon && <span className="ui-empty-icon">{icon}</span>
      )}
      <strong className="ui-empty-title">{title}</strong>
      {description && <span className="ui-empty-description">{description}</span>}
      {action && <div className="ui-empty-actions">{action}</div>}
      {details && <ErrorDetails>{details}</ErrorDetails>}
    </div>
  )
}

export function ErrorDetails({ children }: { children: string }) {
  return (
    <Disclosure summary={t('common.errorDetails')} className="ui-empty-details">
      <pre>{children}</pre>
    </Disclosure>
  )
}

interface AlertProps {
  tone?: 'info' | 'success' | 'warning' | 'danger'
  title?: string
  children?: ReactNode
  action?: ReactNode
}

const ALERT_ICONS = { info: InfoIcon, success: CheckCircleIcon, warning: WarningIcon, danger: WarningIcon }

export function Alert({ tone = 'info', title, children, action }: AlertProps) {
  const AlertIcon = ALERT_ICONS[tone]
  return (
    <div className={`ui-alert ui-alert-${tone}`} role={tone === 'danger' ? 'alert' : 'status'}>
      <span className="ui-alert-icon">
        <AlertIcon />
      </span>
      <div className="ui-alert-text">
        {title && <strong>{title}</strong>}
        {children}
      </div>
      {action && <div className="ui-alert-action">{action}</div>}
    </div>
  )
}
