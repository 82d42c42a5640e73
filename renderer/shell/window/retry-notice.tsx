import { useState, type ReactNode } from 'react'
import { useAction } from '../../client/use-action.ts'
import { t } from '../../i18n/translate.ts'
import { CloseIcon } from '../../ui/icons/icon-set.tsx'
import { Button, IconButton } from '../../ui/kit/button.tsx'
import { classes } from '../../ui/kit/classes.ts'
import { Disclosure } from '../../ui/kit/folding.tsx'
import { Spinner } from '../../ui/kit/waiting.tsx'
import './texts.ts'
import './window.css'

interface RetryNoticeProps {
  message: string
  /** Technical text, folded away. */
  detail?: string
  tone?: 'neutral' | 'error'
  className?: string
  actionLabel?: string
  onAction?: () => unknown
  onDismiss?: () => void
  dismissible?: boolean
  children?: ReactNode
}

/** One line about a failure. Once dismissed, it comes back only with a new message. */
export function RetryNotice(props: RetryNoticeProps) {
  return <Notice key={JSON.stringify([props.message, props.detail])} {...props} />
}

function Notice({
  message,
  detail,
  tone = 'neutral',
  className,
  actionLabel = t('common.retry'),
  onAction,
  onDismiss,
  dismissible = true,
  children,
}: RetryNoticeProps) {
  const [dismissed, setDismissed] = useState(false)
  const { run, busy: running, error: failure } = useAction()
  if (dismissed) return null

  const retry = () => run(async () => onAction!())
  const details = failure ?? detail
  return (
    <div
      className={classes('retry-notice', `is-${tone}`, className)}
      role={tone === 'error' ? 'alert' : 'status'}
      data-native-preview-overlay
    >
      <span className="retry-notice-dot" />
      <span>
        {message}
        {failure !== undefined && ` ${t('notice.retryFailed')}`}
      </span>
      {details && (
        <Disclosure summary={t('common.details')}>
          <pre>{details}</pre>
        </Disclosure>
      )}
      {children}
      {onAction && (
        <Button size="sm" disabled={running} onClick={() => void retry()}>
          {running ? (
            <>
              <Spinner size="xs" />
              {t('notice.retrying')}
            </>
          ) : (
            actionLabel
          )}
        </Button>
      )}
      {dismissible && (
        <IconButton
          size="sm"
          label={t('notice.dismissLabel')}
          onClick={() => {
            setDismissed(true)
            onDismiss?.()
          }}
        >
          <CloseIcon />
        </IconButton>
      )}
    </div>
  )
}
