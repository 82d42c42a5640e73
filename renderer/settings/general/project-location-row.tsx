/*
 * Shows where new projects go and lets the person pick another folder or return to the default.
 * The place is read once through `useRead`; after that, both buttons save through the same action
 * and put the answer in place of the read data, so the path on show is the saved one.
 */
import { desktopBridge } from '../../client/desktop-bridge.ts'
import { getProjectLocation, saveProjectLocation } from '../../client/requests/settings.ts'
import { useAction } from '../../client/use-action.ts'
import { useRead } from '../../client/use-read.ts'
import { t } from '../../i18n/translate.ts'
import { Button } from '../../ui/kit/button.tsx'
import { SettingsError, SettingsReadError, SettingsRow } from '../parts/settings-layout.tsx'
import './project-location-row.css'
import '../texts.ts'
import './texts.ts'

/** The folder in which new projects are made. */
export function ProjectLocationRow() {
  const { data, error, set } = useRead(['project-location'], getProjectLocation)
  const saving = useAction()
  const bridge = desktopBridge()
  // Uses `||` so that an empty string also falls through to the next choice. While nothing has
  // been read the result is undefined and no path is drawn.
  const path = data && (data.location || data.storage || t('settings.general.projectLocationDefault'))

  // Saving without a folder is what removes the person's choice. The button is there only while a
  // location is set.
  const reset = () => saving.run(async () => set(await saveProjectLocation()))
  const choose = () =>
    saving.run(async () => {
      // Needs the desktop's folder picker; without it the button isn't drawn.
      const folder = await bridge?.selectProjectDirectory?.()
      // No folder means that nothing was picked, so the saved location is left alone.
      if (folder) set(await saveProjectLocation(folder))
    })
  return (
    <>
      <SettingsRow title={t('settings.general.projectLocation')}>
        {path && (
          <span className="project-location-path" title={path}>
            <bdi>{path}</bdi>
          </span>
        )}
        {data?.location && (
          <Button size="sm" variant="ghost" disabled={saving.busy} onClick={reset}>
            {t('settings.general.projectLocationReset')}
          </Button>
        )}
        {bridge?.selectProjectDirectory && (
          <Button size="sm" disabled={!data || saving.busy} onClick={choose}>
            {t('settings.general.projectLocationChange')}
          </Button>
        )}
      </SettingsRow>
      <SettingsError error={saving.error} />
      <SettingsReadError error={error} />
    </>
  )
}
