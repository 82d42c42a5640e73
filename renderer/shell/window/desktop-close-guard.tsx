import { useEffect, type ReactNode } from 'react'
import { desktopBridge } from '../../client/desktop-bridge.ts'
import { t } from '../../i18n/translate.ts'
import { Spinner } from '../../ui/kit/waiting.tsx'
import { closeGuardRegistry, useCloseGuard } from './close-guard.ts'
import { RetryNotice } from './retry-notice.tsx'
import './texts.ts'
import './window.css'

/** Wraps the whole application and blocks input while the window closes. */
export function DesktopCloseGuard({ children }: { children: ReactNode }) {
  const { closing, error } = useCloseGuard()
  useEffect(() => {
    const bridge = desktopBridge()
    const stopPrepare = bridge?.onPrepareClose?.(closeGuardRegistry.prepare)
    const stopCancel = bridge?.onCancelClose?.(closeGuardRegistry.cancel)
    return () => {
      stopPrepare?.()
      stopCancel?.()
    }
  }, [])
  return (
    <>
      <div className="close-guard-content" inert={closing}>
        {children}
      </div>
      {closing ? (
        <div className="close-guard-status" role="status" data-native-preview-overlay>
          <Spinner size="xs" />
          {t('closeGuard.saving')}
        </div>
      ) : (
        error && (
          <RetryNotice
            className="close-guard-status"
            message={t('closeGuard.failed')}
            detail={error}
            onDismiss={() => closeGuardRegistry.cancel()}
          />
        )
      )}
    </>
  )
}
