import { useRef } from 'react'
import { getPluginToolAccess, revokePluginToolAccess } from '../../../../client/requests/plugin-store.ts'
import { useAction } from '../../../../client/use-action.ts'
import { onFocus, useRead } from '../../../../client/use-read.ts'
import { t } from '../../../../i18n/translate.ts'
import { Button } from '../../../../ui/kit/button.tsx'
import { Alert } from '../../../../ui/kit/messages.tsx'
import '../../../../widgets/plugins/setting-texts.ts'
import './texts.ts'

/** The approvals that the person told a plugin's gate to remember. */
export function PluginToolAccessSection({ id, active }: { id: string; active: boolean }) {
  const heading = useRef<HTMLHeadingElement>(null)
  const revoking = useAction()
  const access = useRead(['plugin-tool-access', id], (signal) => getPluginToolAccess(id, signal), {
    enabled: active && !revoking.busy,
    reloadOn: onFocus,
  })
  const error = revoking.error ?? access.error
  const revoke = async (key: string) => {
    access.set(await revokePluginToolAccess(id, key))
    heading.current?.focus() // the pressed button is gone
  }
  return (
    <section className="plugin-section">
      <h2 ref={heading} tabIndex={-1}>
        {t('pluginAccess.title')}
      </h2>
      <p className="installed-note">{t('pluginAccess.detail')}</p>
      {error && <Alert tone="danger" title={error} />}
      {!access.data && !error && <p role="status">{t('pluginControls.loadingConfiguration')}</p>}
      {access.data?.length === 0 && <p>{t('pluginAccess.empty')}</p>}
      {access.data?.map(({ key, label }) => (
        <div key={key} className="installed-card is-row">
          <span>{label}</span>
          <Button
            size="sm"
            aria-label={t('pluginAccess.revokeLabel', { label })}
            disabled={revoking.busy}
            onClick={() => revoking.run(() => revoke(key))}
          >
            {t('pluginAccess.revoke')}
          </Button>
        </div>
      ))}
    </section>
  )
}
