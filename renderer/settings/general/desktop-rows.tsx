/*
 * Draws the settings rows that depend on the desktop shell: notifications, running in the
 * background and hardware acceleration. Each row is handed its part of the bridge by an owner that
 * has checked it exists. The last two read their state from the shell and, after a change, store
 * the shell's answer as the new state, so they show what the shell reports and not what was
 * clicked. The notifications row keeps its switch in saved preferences and treats the system's
 * permission as a separate matter.
 */
import { useState } from 'react'
import type { DesktopBridge } from '#shared/desktop/bridge.ts'
import { desktopBridge } from '../../client/desktop-bridge.ts'
import { useAction } from '../../client/use-action.ts'
import { useRead } from '../../client/use-read.ts'
import { t } from '../../i18n/translate.ts'
import {
  readNotificationPreferences,
  saveNotificationPreferences,
  useNotificationPermission,
} from '../../shell/notifications/desktop-notifications.ts'
import { Button } from '../../ui/kit/button.tsx'
import { SettingsError, SettingsNote, SettingsReadError, SettingsRow } from '../parts/settings-layout.tsx'
import { SwitchRow } from '../parts/switch-row.tsx'
import './texts.ts'

/**
 * Makes the optional parts of the bridge required, so a row can't be given an undefined one. This
 * reaches one level deep: methods inside a part can still be optional, hence the `?.()` calls
 * below.
 */
type Bridge = Required<DesktopBridge>

/**
 * The switch and the permission are independent. The switch can be on while the system denies
 * notifications, and that is when the note with the settings button appears.
 */
export function DesktopNotificationsRow({ notifications }: Pick<Bridge, 'notifications'>) {
  const [{ enabled }, setPreferences] = useState(readNotificationPreferences)
  const [permission, setPermission] = useNotificationPermission()
  const opening = useAction()
  // Saves first, then updates the copy that is drawn. The system is asked only when the switch
  // goes on and no decision has been made yet; the switch stays on whatever the answer is.
  const change = (on: boolean) => {
    saveNotificationPreferences({ enabled: on })
    setPreferences({ enabled: on })
    // After a failed request the permission is read again when the window gains focus.
    if (on && permission === 'not-determined')
      notifications.requestPermission?.().then(setPermission, () => {})
  }
  return (
    <>
      <SwitchRow
        title={t('settings.notifications.enabled')}
        description={t('settings.notifications.enabledDescription')}
        checked={enabled}
        onChange={change}
      />
      {enabled && permission === 'denied' && (
        <SettingsNote role="status">
          {t('settings.notifications.blocked')}
          <Button
            size="sm"
            variant="ghost"
            onClick={() => opening.run(async () => notifications.openSettings?.())}
          >
            {t('settings.notifications.openSystemSettings')}
          </Button>
        </SettingsNote>
      )}
      <SettingsError error={opening.error} />
    </>
  )
}

/**
 * Until the first answer arrives the switch is drawn off and disabled, so that nobody changes a
 * state that isn't known yet.
 */
export function BackgroundRunningRow({ setting }: { setting: Bridge['backgroundRunning'] }) {
  const { data, error, set } = useRead(['background-running'], () => setting.get())
  const saving = useAction()
  return (
    <>
      <SwitchRow
        title={t('settings.general.backgroundRunning')}
        description={t(
          desktopBridge()?.platform === 'win32'
            ? 'settings.general.backgroundRunningWindowsHint'
            : 'settings.general.backgroundRunningMacHint',
        )}
        checked={data ?? false}
        disabled={data === undefined || saving.busy}
        onChange={(on) => void saving.run(async () => set(await setting.set(on)))}
      />
      <SettingsError error={saving.error} />
      <SettingsReadError error={error} />
    </>
  )
}

/** Drawn only after the shell has fallen back to software rendering. */
export function HardwareAccelerationRow({ fallback }: { fallback: Bridge['gpuFallback'] }) {
  const { data, error, set } = useRead(['gpu-fallback'], () => fallback.get())
  // Remembers the change for as long as the row is mounted. Without it the row would vanish as
  // soon as `disabled` turns false, and the offer to restart with it.
  const [wasTurnedOn, setTurnedOn] = useState(false)
  const action = useAction()
  // If the shell refuses, neither line below takes effect: the button to turn it on stays, with
  // the error under the row.
  const turnOn = async () => {
    set(await fallback.set(false))
    setTurnedOn(true)
  }
  // Both versions of the row share one action, so its button is disabled while either piece of
  // work runs and an error shows in the same place.
  const row = (hint: string, label: string, work: () => Promise<unknown>) => (
    <SettingsRow title={t('settings.general.hardwareAcceleration')} description={hint}>
      <Button size="sm" disabled={action.busy} onClick={() => action.run(work)}>
        {label}
      </Button>
    </SettingsRow>
  )
  return (
    <>
      {data?.disabled
        ? row(
            t('settings.general.hardwareAccelerationOffHint'),
            t('settings.general.hardwareAccelerationTurnOn'),
            turnOn,
          )
        : wasTurnedOn &&
          row(
            t('settings.general.hardwareAccelerationRestartHint'),
            t('settings.general.hardwareRestartNow'),
            async () => desktopBridge()?.restartApp?.(),
          )}
      <SettingsError error={action.error} />
      <SettingsReadError error={error} />
    </>
  )
}
