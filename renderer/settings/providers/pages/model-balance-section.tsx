/*
 * Shows the credits left for one 3D model, with a button to read them again. The read is keyed by
 * the model and by a counter that goes up on each models-changed event, so a change of key or
 * provider starts a new read instead of keeping the old figure. It also runs again on focus. The
 * data has three states: undefined before the first answer, null after a failure, and otherwise
 * the balance.
 */
import { useEffect, useState } from 'react'
import type { ModelRef } from '#shared/models/model-ref.ts'
import { MODELS_CHANGED_EVENT } from '../../../client/models-changed.ts'
import { getModel3DBalance } from '../../../client/requests/media-models.ts'
import { onFocus, useRead } from '../../../client/use-read.ts'
import { t } from '../../../i18n/translate.ts'
import { IconButton } from '../../../ui/kit/button.tsx'
import { formatQuotaAmount } from '../../../widgets/media/cloud-quota.ts'
import { SettingsGroup, SettingsNote } from '../../parts/settings-layout.tsx'
import { RefreshMark, ValueRow } from '../form-parts.tsx'
import './texts.ts'
import '../../../widgets/media/texts.ts'

/** What is left on the vendor's account behind a 3D model. */
export function ModelBalanceSection({
  model,
  label = t('balance.title'),
}: {
  model: ModelRef
  /**
   * Set by callers that show several balances on one page and have to tell them apart.
   */
  label?: string
}) {
  // After a change the key may be another account's, so the old amount must not stay on show.
  const [changes, setChanges] = useState(0)
  // The helper returns its own clean-up, which the effect passes on to React, so the listener goes
  // when the section does. The updater form lets the listener count correctly although it is
  // registered only once.
  useEffect(() => onWindowEvent(MODELS_CHANGED_EVENT, () => setChanges((count) => count + 1)), [])
  // A failure is an answer here, so that it replaces the last amount.
  const { data, loading, reload } = useRead(
    ['model3d-balance', model.provider, model.id, changes],
    () => getModel3DBalance(model).catch(() => null),
    { reloadOn: onFocus },
  )
  // Takes the amount's place when there is no data. After a failure, a new attempt shows "loading"
  // here and hides the error note until the attempt has ended.
  const missing = t(loading ? 'common.loading' : 'quota.unavailable')
  // The frozen amount is tested with a conditional and not with `&&`, because React would print
  // the number 0. With `frozen` at 0, or without data, nothing is drawn.
  return (
    <SettingsGroup
      title={label}
      actions={
        <IconButton
          size="sm"
          label={t('balance.refreshLabel')}
          title={t('balance.refresh')}
          disabled={loading}
          onClick={() => void reload()}
        >
          <RefreshMark spinning={loading} />
        </IconButton>
      }
    >
      <div role="status" aria-busy={loading}>
        <ValueRow
          label={t('balance.available')}
          value={data ? t('balance.credits', { amount: formatQuotaAmount(data.balance) }) : missing}
        />
        {data?.frozen ? (
          <SettingsNote>{t('balance.frozen', { amount: formatQuotaAmount(data.frozen) })}</SettingsNote>
        ) : null}
        {data === null && !loading && <SettingsNote>{t('balance.error')}</SettingsNote>}
      </div>
    </SettingsGroup>
  )
}

/**
 * Adds the listener and returns the function that removes it. Removal works only with the same
 * function object, which the closure keeps.
 */
function onWindowEvent(name: string, listener: () => void) {
  window.addEventListener(name, listener)
  return () => window.removeEventListener(name, listener)
}
