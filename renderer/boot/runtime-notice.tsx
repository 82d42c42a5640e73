import { desktopBridge } from '../client/desktop-bridge.ts'
import { cleanBridgeError } from '../client/requests/projects.ts'
import { useAction } from '../client/use-action.ts'
import { useRuntimeState } from '../client/use-runtime-state.ts'
import { t } from '../i18n/translate.ts'
import { WarningIcon } from '../ui/icons/icon-set.tsx'
import { Button } from '../ui/kit/button.tsx'
import { classes } from '../ui/kit/classes.ts'
import { Disclosure } from '../ui/kit/folding.tsx'
import { Spinner } from '../ui/kit/waiting.tsx'
import './boot.css'
import './texts.ts'

/** Shows that the local service is restarting or has stopped. */
export function RuntimeNotice() {
  const service = desktopBridge()?.runtimeService
  const { status, error } = useRuntimeState()
  const {
    run,
    busy: restarting,
    error: restartError,
  } = useAction((failure) => cleanBridgeError(failure).message)
  if (!service || status === 'ready' || status === 'stopped') return null

  const restart = (safeMode: boolean) => run(() => service.restart({ safeMode }))
  const busy = restarting || status !== 'error'
  const details = restartError ?? error
  return (
    <aside
      className={classes('runtime-notice', !busy && 'is-error')}
      role={busy ? 'status' : 'alert'}
      aria-live="polite"
      data-native-preview-overlay
    >
      {busy ? <Spinner size="sm" /> : <WarningIcon size="sm" />}
      <strong>{busy ? t('runtimeNotice.reconnecting') : t('runtimeNotice.stopped')}</strong>
      <span>{busy ? t('runtimeNotice.kept') : t('runtimeNotice.restartHint')}</span>
      {details && (
        <Disclosure summary={t('common.errorDetails')}>
          <pre>{details}</pre>
        </Disclosure>
      )}
      {!busy && (
        <>
          <Button size="sm" variant="ghost" onClick={() => void restart(true)}>
            {t('runtimeNotice.restartSafe')}
          </Button>
          <Button size="sm" variant="primary" onClick={() => void restart(false)}>
            {t('runtimeNotice.restart')}
          </Button>
        </>
      )}
    </aside>
  )
}
