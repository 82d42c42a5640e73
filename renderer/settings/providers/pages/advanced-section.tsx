/*
 * Provides the foldable "advanced" block of a provider's page and, as one setting for it, the
 * choice of transport for responses. The select has no Save button: a choice is sent at once, and
 * the service's answer becomes the value shown.
 */
import type { ReactNode } from 'react'
import { getResponsesTransport, setResponsesTransport } from '../../../client/requests/providers.ts'
import { useAction } from '../../../client/use-action.ts'
import { useRead } from '../../../client/use-read.ts'
import { t } from '../../../i18n/translate.ts'
import { Disclosure } from '../../../ui/kit/folding.tsx'
import { Select } from '../../../ui/kit/select.tsx'
import { SettingsError, SettingsRow } from '../../parts/settings-layout.tsx'
import { optionsOf } from '../form-parts.tsx'
import './texts.ts'
import '../model-settings/texts.ts'

export function ProviderAdvancedSection({ children }: { children: ReactNode }) {
  return (
    <Disclosure className="provider-advanced" summary={t('common.advanced')} defaultOpen>
      <div className="provider-fields">{children}</div>
    </Disclosure>
  )
}

export function ResponsesTransportSelect({
  providerId,
  disabled,
}: {
  providerId: string
  disabled: boolean
}) {
  // The provider's id is part of the key, so each provider has its own saved mode.
  const transport = useRead(['responses-transport', providerId], () => getResponsesTransport(providerId))
  const { run, busy, error } = useAction()
  // Until the mode has been read, 'auto' is shown and the select is disabled. `transport.set` runs
  // only after the request succeeds, so a failed change leaves the old mode selected, with the
  // error below.
  return (
    <section className="settings-card" aria-label={t('responsesTransport.label')}>
      <SettingsRow
        title={t('responsesTransport.title')}
        description={<span title={t('responsesTransport.hint')}>{t('responsesTransport.shortHint')}</span>}
      >
        <Select
          size="sm"
          label={t('responsesTransport.title')}
          value={transport.data?.mode ?? 'auto'}
          options={optionsOf({
            auto: t('customProvider.automatic'),
            sse: 'HTTP / SSE',
            websocket: t('responsesTransport.preferWebSocket'),
          })}
          disabled={disabled || busy || transport.loading}
          onChange={(mode) =>
            void run(async () => transport.set(await setResponsesTransport(providerId, mode)))
          }
        />
      </SettingsRow>
      <SettingsError error={error ?? transport.error} />
    </section>
  )
}
