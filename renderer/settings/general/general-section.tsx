/*
 * Lays out the general settings page. Simple preferences are read once into state, and `change`
 * writes them both to storage and to that state. Rows that need more than a stored value, such as
 * the language, the project location and the desktop rows, look after themselves. What the desktop
 * bridge offers decides which rows appear: with no bridge the system group is left out, and
 * notifications fall back to a plain preference.
 */
import { useState } from 'react'
import { desktopBridge } from '../../client/desktop-bridge.ts'
import {
  readGeneralPreferences,
  setGeneralPreference,
  type GeneralPreferences,
} from '../../client/general-preferences.ts'
import { readLanguagePreference, setLanguageAndReload } from '../../i18n/language.ts'
import { t } from '../../i18n/translate.ts'
import { isMacPlatform } from '../../ui/behavior/key-presses.ts'
import { SegmentedControl } from '../../ui/kit/choices.tsx'
import { Select } from '../../ui/kit/select.tsx'
import '../appearance/texts.ts'
import { FileHistoryAutoClear } from '../file-history/file-history-auto-clear.tsx'
import '../file-history/texts.ts'
import { SettingsGroup, SettingsRow } from '../parts/settings-layout.tsx'
import { SwitchRow } from '../parts/switch-row.tsx'
import { BackgroundRunningRow, DesktopNotificationsRow, HardwareAccelerationRow } from './desktop-rows.tsx'
import { ProjectLocationRow } from './project-location-row.tsx'
import './texts.ts'

export function GeneralSection() {
  // The copy that is drawn. It is read on mount, so a preference changed elsewhere doesn't show up
  // here until the page is opened again.
  const [preferences, setPreferences] = useState(readGeneralPreferences)
  // The type parameter ties the value to its key, so `openTo` can't be given a value meant for
  // `sendKey`. Both steps are needed: the first keeps the choice, the second redraws the page.
  const change = <Key extends keyof GeneralPreferences>(key: Key, value: GeneralPreferences[Key]) => {
    setGeneralPreference(key, value)
    setPreferences({ ...preferences, [key]: value })
  }
  // The key names the preference and also the title's text, so a key added here needs a text of
  // the same name under `settings.general`.
  const switchRow = (key: 'runNotifications' | 'runSound' | 'keepAwake' | 'autoUpdate', hint?: string) => (
    <SwitchRow
      title={t(`settings.general.${key}`)}
      description={hint}
      checked={preferences[key]}
      onChange={(on) => change(key, on)}
    />
  )
  // Its parts are checked one by one below, because a shell may offer some and not others.
  // Automatic updates, for example, need `updates.setAutomatic`, while keeping the computer awake
  // needs just the bridge.
  const bridge = desktopBridge()
  // Fills the hint and the option's label, giving "Ctrl Enter" away from a Mac. The stored value
  // is `mod-enter` on both, so it doesn't depend on the platform.
  const mod = isMacPlatform() ? '⌘' : 'Ctrl'
  return (
    <>
      <SettingsGroup>
        <SettingsRow title={t('settings.general.openTo')}>
          <Select
            size="sm"
            label={t('settings.general.openTo')}
            value={preferences.openTo}
            options={[
              { value: 'home', label: t('settings.general.openToHome') },
              { value: 'last', label: t('settings.general.openToLast') },
            ]}
            onChange={(openTo) => change('openTo', openTo)}
          />
        </SettingsRow>
        <LanguageRow />
        <ProjectLocationRow />
      </SettingsGroup>

      <SettingsGroup title={t('settings.general.conversation')}>
        <SettingsRow
          title={t('settings.general.sendKey')}
          description={
            preferences.sendKey === 'enter'
              ? t('settings.general.sendEnterHint')
              : t('settings.general.sendModEnterHint', { mod })
          }
        >
          <SegmentedControl
            size="sm"
            label={t('settings.general.sendKey')}
            value={preferences.sendKey}
            options={[
              { value: 'enter', label: 'Enter' },
              { value: 'mod-enter', label: `${mod} Enter` },
            ]}
            onChange={(sendKey) => change('sendKey', sendKey)}
          />
        </SettingsRow>
      </SettingsGroup>

      <SettingsGroup title={t('projectFileHistory.title')}>
        <FileHistoryAutoClear />
      </SettingsGroup>

      <SettingsGroup title={t('settings.general.notifications')}>
        {bridge?.notifications ? (
          <DesktopNotificationsRow notifications={bridge.notifications} />
        ) : (
          switchRow('runNotifications', t('settings.general.runNotificationsHint'))
        )}
        {switchRow('runSound')}
      </SettingsGroup>

      {bridge && (
        <SettingsGroup title={t('settings.general.system')}>
          {bridge.backgroundRunning && <BackgroundRunningRow setting={bridge.backgroundRunning} />}
          {bridge.gpuFallback && <HardwareAccelerationRow fallback={bridge.gpuFallback} />}
          {switchRow('keepAwake', t('settings.general.keepAwakeHint'))}
          {bridge.updates?.setAutomatic && switchRow('autoUpdate', t('settings.general.autoUpdateHint'))}
        </SettingsGroup>
      )}
    </>
  )
}

/**
 * Keeps no state, unlike the other choices on the page: a new language reloads the window, and the
 * row is then drawn afresh from the stored preference.
 */
function LanguageRow() {
  // The preference and not the language in use, since `system` is a choice of its own. Picking the
  // current choice again is ignored, which spares a needless reload.
  const language = readLanguagePreference()
  return (
    <SettingsRow title={t('settings.appearance.language')} description={t('settings.general.languageHint')}>
      <Select
        size="sm"
        label={t('settings.appearance.languageLabel')}
        value={language}
        options={[
          { value: 'system', label: t('settings.appearance.system') },
          { value: 'en', label: 'English' },
          { value: 'zh-CN', label: '简体中文' },
        ]}
        onChange={(choice) => choice !== language && setLanguageAndReload(choice)}
      />
    </SettingsRow>
  )
}
