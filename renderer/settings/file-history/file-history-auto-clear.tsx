import { useState } from 'react'
import type { FileHistoryUpdate } from '#shared/history/api.ts'
import { getFileHistorySettings, setFileHistoryAutoClear } from '../../client/requests/checkpoints.ts'
import { useAction } from '../../client/use-action.ts'
import { useRead } from '../../client/use-read.ts'
import { t } from '../../i18n/translate.ts'
import { Button } from '../../ui/kit/button.tsx'
import { Select } from '../../ui/kit/select.tsx'
import { Dialog } from '../../ui/overlays/dialog.tsx'
import { SettingsError, SettingsReadError, SettingsRow } from '../parts/settings-layout.tsx'
import { periodLabel, periodOptions, PERIODS } from './history-words.ts'
import './texts.ts'

type Days = FileHistoryUpdate['autoClearDays']

/** After how many days the file history of every project is cleared. A choice that clears more asks first. */
export function FileHistoryAutoClear() {
  const settings = useRead(['file-history-settings'], getFileHistorySettings)
  const saving = useAction()
  const [toConfirm, setToConfirm] = useState<Days>()
  const current = settings.data?.autoClearDays ?? 0

  const save = async (days: Days) => {
    await saving.run(async () => settings.set(await setFileHistoryAutoClear(days)))
    setToConfirm(undefined)
  }
  const choose = (value: string) => {
    const days = PERIODS.find((period) => String(period) === value) ?? 0
    if (days !== 0 && (current === 0 || days < current)) setToConfirm(days)
    else void save(days)
  }
  const cancel = () => {
    if (!saving.busy) setToConfirm(undefined)
  }
  return (
    <>
      <SettingsRow
        title={t('projectFileHistory.autoClear')}
        description={t('projectFileHistory.autoClearHint')}
      >
        <Select
          size="sm"
          label={t('projectFileHistory.autoClear')}
          value={String(current)}
          options={[{ value: '0', label: t('projectFileHistory.autoClearOff') }, ...periodOptions()]}
          disabled={!settings.data || saving.busy}
          onChange={choose}
        />
      </SettingsRow>
      <SettingsError error={saving.error ?? settings.data?.problem} />
      <SettingsReadError error={settings.error} />
      {toConfirm !== undefined && (
        <Dialog
          open
          size="sm"
          title={t('projectFileHistory.autoClearConfirmTitle', { period: periodLabel(toConfirm) })}
          description={t('projectFileHistory.autoClearConfirmDescription')}
          onClose={cancel}
          footer={
            <>
              <Button disabled={saving.busy} onClick={cancel}>
                {t('common.cancel')}
              </Button>
              <Button variant="primary" disabled={saving.busy} onClick={() => save(toConfirm)}>
                {t('projectFileHistory.autoClearConfirm')}
              </Button>
            </>
          }
        />
      )}
    </>
  )
}
