import { useSyncExternalStore } from 'react'
import { errorText } from '../../client/api-error.ts'
import { desktopBridge } from '../../client/desktop-bridge.ts'
import { exportDiagnostics, saveBlob } from '../../client/downloads.ts'
import { useAction } from '../../client/use-action.ts'
import { t } from '../../i18n/translate.ts'
import { HAS_ANALYTICS } from '../../shell/usage-data/analytics.ts'
import {
  onUsageDataConsent,
  readUsageDataConsent,
  setUsageDataConsent,
} from '../../shell/usage-data/consent.ts'
import { Button } from '../../ui/kit/button.tsx'
import { SettingsError, SettingsGroup, SettingsNote, SettingsRow } from '../parts/settings-layout.tsx'
import { SwitchRow } from '../parts/switch-row.tsx'
import './texts.ts'

export function DiagnosticsGroup() {
  const exporting = useAction((failure) =>
    t('settings.diagnostics.exportFailed', { message: errorText(failure) }),
  )
  const opening = useAction((failure) =>
    t('settings.diagnostics.openLogsFailed', { message: errorText(failure) }),
  )
  const bridge = desktopBridge()

  const exportArchive = async () => {
    opening.clearError()
    const { blob, fileName } = await exportDiagnostics()
    saveBlob(blob, fileName)
  }
  const openLogs = async () => {
    exporting.clearError()
    await bridge?.openLogsDirectory?.()
  }
  return (
    <SettingsGroup
      title={t('settings.diagnostics.title')}
      description={t('settings.diagnostics.description')}
    >
      <SettingsRow title={t('settings.diagnostics.exportTitle')}>
        <Button size="sm" disabled={exporting.busy} onClick={() => exporting.run(exportArchive)}>
          {t(exporting.busy ? 'settings.diagnostics.exporting' : 'settings.diagnostics.export')}
        </Button>
      </SettingsRow>
      {bridge?.openLogsDirectory && (
        <SettingsRow title={t('settings.diagnostics.logsTitle')}>
          <Button size="sm" onClick={() => opening.run(openLogs)}>
            {t('settings.diagnostics.openLogs')}
          </Button>
        </SettingsRow>
      )}
      <SettingsError error={exporting.error ?? opening.error} />
    </SettingsGroup>
  )
}

export function UsageDataGroup() {
  const consent = useSyncExternalStore(onUsageDataConsent, readUsageDataConsent)
  const saving = useAction(() => t('settings.usageData.saveFailed'))
  return (
    <SettingsGroup title={t('settings.usageData.title')}>
      <SwitchRow
        title={t(
          desktopBridge()?.updateUsageData ? 'settings.usageData.desktopToggle' : 'settings.usageData.toggle',
        )}
        description={t('settings.usageData.description')}
        checked={consent}
        disabled={saving.busy}
        onChange={(enabled) => void saving.run(() => setUsageDataConsent(enabled))}
      />
      {!HAS_ANALYTICS && <SettingsNote>{t('settings.usageData.sendsNothing')}</SettingsNote>}
      <SettingsError error={saving.error} />
    </SettingsGroup>
  )
}
