/*
 * Small views that the plugins page shows in place of content while a list loads or after a read
 * has failed.
 */
import { t } from '../../i18n/translate.ts'
import { SpinnerIcon } from '../../ui/icons/icon-set.tsx'
import { Button } from '../../ui/kit/button.tsx'
import { EmptyState } from '../../ui/kit/messages.tsx'
import './plugins-page.css'

export function PluginsLoadingRow({ label }: { label: string }) {
  return (
    <div className="plugins-loading" role="status">
      <SpinnerIcon className="ui-spinner" />
      {label}
    </div>
  )
}

/**
 * Takes the message ready to show; what a retry reads again is up to the caller.
 */
export function PluginsErrorState({ error, onRetry }: { error: string; onRetry: () => void }) {
  return (
    <EmptyState
      fill
      tone="error"
      title={error}
      action={
        <Button size="sm" onClick={onRetry}>
          {t('common.retry')}
        </Button>
      }
    />
  )
}
