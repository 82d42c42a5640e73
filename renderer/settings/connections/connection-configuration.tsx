import { useState, type SubmitEvent } from 'react'
import { getConnectionConfiguration, saveConnectionConfiguration } from '../../client/requests/connections.ts'
import { useAction } from '../../client/use-action.ts'
import { useRead } from '../../client/use-read.ts'
import { currentLanguage } from '../../i18n/language.ts'
import { t } from '../../i18n/translate.ts'
import { Button } from '../../ui/kit/button.tsx'
import { Fieldset } from '../../ui/kit/fieldset.tsx'
import { SettingControl, type SettingEdit } from '../../widgets/plugins/setting-control.tsx'
import { SettingsError } from '../parts/settings-layout.tsx'
import '../../widgets/plugins/setting-texts.ts'
import './texts.ts'

interface ConnectionConfigurationControlsProps {
  connectionId: string
  onSaved: () => Promise<void>
}

/** The values that a connection's definition refers to. */
export function ConnectionConfigurationControls({
  connectionId,
  onSaved,
}: ConnectionConfigurationControlsProps) {
  const saved = useRead(['connection-configuration', connectionId], () =>
    getConnectionConfiguration(connectionId),
  )
  const saving = useAction()
  // A Map, since "constructor" is a valid key.
  const [edits, setEdits] = useState<ReadonlyMap<string, SettingEdit>>(new Map())
  const [wasSaved, setSaved] = useState(false)
  const { data: view } = saved
  if (!view)
    return saved.error ? (
      <SettingsError error={saved.error} />
    ) : (
      <p className="settings-muted" role="status">
        {t('pluginControls.loadingConfiguration')}
      </p>
    )
  const fields = Object.entries(view.fields)
  if (fields.length === 0) return null

  const edit = (key: string, value: SettingEdit | undefined) => {
    const next = new Map(edits)
    if (value === undefined) next.delete(key)
    else next.set(key, value)
    setEdits(next)
    setSaved(false)
  }
  const save = (event: SubmitEvent) => {
    event.preventDefault()
    void saving.run(async () => {
      saved.set(await saveConnectionConfiguration(connectionId, Object.fromEntries(edits)))
      setEdits(new Map())
      setSaved(true)
      await onSaved()
    })
  }
  const missing = view.missing.map((key) => view.fields[key]!.label)
  return (
    <form className="connection-form" autoComplete="off" onSubmit={save}>
      <Fieldset disabled={saving.busy}>
        {fields.map(([key, { description, ...field }]) => (
          <SettingControl
            key={key}
            {...field}
            tooltip={description}
            saved={new Map(Object.entries(view.values)).get(key)}
            hasSavedSecret={view.configuredSecrets.includes(key)}
            edit={edits.get(key)}
            onEdit={(value) => edit(key, value)}
          />
        ))}
      </Fieldset>
      {missing.length > 0 && (
        <p className="settings-muted" role="status">
          {t('pluginControls.needsConfiguration', {
            fields: missing.join(currentLanguage === 'zh-CN' ? '、' : ', '),
          })}
        </p>
      )}
      <div className="connection-actions">
        <Button type="submit" variant="primary" disabled={saving.busy || edits.size === 0}>
          {t(saving.busy ? 'common.saving' : 'pluginControls.saveConfiguration')}
        </Button>
        <span className="settings-muted" role="status">
          {wasSaved && t('common.saved')}
        </span>
      </div>
      <SettingsError error={saving.error} />
    </form>
  )
}
