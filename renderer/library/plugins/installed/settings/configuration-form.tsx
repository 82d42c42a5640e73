import { useEffect, useRef, useState, type ComponentProps, type SubmitEvent } from 'react'
import { parsePluginJson, PLUGIN_JSON_MAX_BYTES } from '#shared/plugins/plugin-json.ts'
import type { PluginConfigurationView, PluginSettingField } from '#shared/plugins/plugin-views.ts'
import { getPluginConfiguration, savePluginConfiguration } from '../../../../client/requests/plugin-store.ts'
import { useAction } from '../../../../client/use-action.ts'
import { useRead } from '../../../../client/use-read.ts'
import { t } from '../../../../i18n/translate.ts'
import { Button } from '../../../../ui/kit/button.tsx'
import { TextArea } from '../../../../ui/kit/fields.tsx'
import { Disclosure } from '../../../../ui/kit/folding.tsx'
import { Alert } from '../../../../ui/kit/messages.tsx'
import { SettingControl, type SettingEdit } from '../../../../widgets/plugins/setting-control.tsx'
import { ExternalLink } from '../external-link.tsx'
import '../plugin-page.css'
import '../../../../widgets/plugins/setting-texts.ts'
import './texts.ts'

/** For `reloadReads`, when something else has changed the configuration. */
export const configurationKey = (pluginId: string) => ['plugin-configuration', pluginId]

interface PluginConfigurationFormProps {
  pluginId: string
  fields: PluginSettingField[]
}

export function PluginConfigurationForm({ pluginId, fields }: PluginConfigurationFormProps) {
  const saved = useRead(configurationKey(pluginId), () => getPluginConfiguration(pluginId))
  const saving = useAction()
  // A Map, since the plugin chooses the names, and "constructor" is a valid one.
  const [edits, setEdits] = useState<ReadonlyMap<string, SettingEdit>>(new Map())
  const [wasSaved, setSaved] = useState(false)

  const shownEdits = new Map([...edits].filter(([name]) => fields.some((field) => field.name === name)))
  const edit = (name: string, value: SettingEdit | undefined) =>
    setEdits((before) => {
      const next = new Map(before)
      if (value === undefined) next.delete(name)
      else next.set(name, value)
      return next
    })
  const save = (event: SubmitEvent) => {
    event.preventDefault()
    void saving.run(async () => {
      setSaved(false)
      saved.set(await savePluginConfiguration(pluginId, Object.fromEntries(shownEdits)))
      // What the person has typed meanwhile stays.
      setEdits((now) => new Map([...now].filter(([name, value]) => shownEdits.get(name) !== value)))
      setSaved(true)
    })
  }
  const { data: view } = saved
  const error = saving.error ?? saved.error
  return (
    <section className="plugin-section">
      <h2>{t('common.settings')}</h2>
      {!view && !error && (
        <p className="installed-note" role="status">
          {t('pluginControls.loadingConfiguration')}
        </p>
      )}
      {view && (
        <form className="plugin-configuration" onSubmit={save}>
          {fields.map((field) => (
            <SettingField
              key={field.name}
              field={field}
              saved={view[field.name]}
              edit={edits.get(field.name)}
              onEdit={(value) => edit(field.name, value)}
            />
          ))}
          <div className="installed-line">
            <Button type="submit" variant="primary" disabled={saving.busy || shownEdits.size === 0}>
              {t(saving.busy ? 'common.saving' : 'pluginControls.saveConfiguration')}
            </Button>
            <span className="installed-note" role="status">
              {wasSaved && shownEdits.size === 0 && t('common.saved')}
            </span>
          </div>
        </form>
      )}
      {error && <Alert tone="danger" title={error} />}
    </section>
  )
}

interface SettingFieldProps {
  field: PluginSettingField
  saved: PluginConfigurationView[string] | undefined
  edit: SettingEdit | undefined
  /** `undefined` drops the edit. */
  onEdit: (edit: SettingEdit | undefined) => void
}

function SettingField({ field, saved, edit, onEdit }: SettingFieldProps) {
  const { type, title, description } = field
  return (
    <SettingControl
      {...field}
      label={title}
      saved={saved && 'value' in saved ? saved.value : undefined}
      hasSavedSecret={saved?.type === 'secret' && saved.configured}
      edit={edit}
      onEdit={onEdit}
      description={description ? (id) => <SettingDescription id={id} description={description} /> : undefined}
    >
      {(control, value) =>
        type === 'json' && (
          <JsonSettingField
            {...control}
            label={title}
            value={value}
            onChange={(text) => onEdit(text || null)}
          />
        )
      }
    </SettingControl>
  )
}

interface JsonSettingFieldProps extends Pick<ComponentProps<'textarea'>, 'id' | 'aria-describedby'> {
  label: string
  value: string
  onChange: (text: string) => void
}

function JsonSettingField({ label, value, onChange, ...control }: JsonSettingFieldProps) {
  const area = useRef<HTMLTextAreaElement>(null)
  const picker = useRef<HTMLInputElement>(null)
  /** The file being read. Typing or another import makes it stale. */
  const importing = useRef<File>(undefined)
  const [importFailed, setImportFailed] = useState(false)
  useEffect(() => {
    area.current!.setCustomValidity(!value || isPluginJson(value) ? '' : t('pluginControls.invalidJson'))
  }, [value])

  const importFile = async (file: File) => {
    importing.current = file
    setImportFailed(false)
    const text = file.size > PLUGIN_JSON_MAX_BYTES ? '' : await file.text().catch(() => '')
    if (importing.current !== file) return
    if (isPluginJson(text)) onChange(text)
    else setImportFailed(true)
  }
  const importLabel = t('pluginControls.importJsonFor', { field: label })
  return (
    <>
      <TextArea
        {...control}
        ref={area}
        rows={6}
        spellCheck={false}
        value={value}
        onChange={({ target }) => {
          importing.current = undefined
          setImportFailed(false)
          onChange(target.value)
        }}
      />
      <input
        ref={picker}
        hidden
        type="file"
        accept=".json,application/json"
        aria-label={importLabel}
        onChange={({ target }) => {
          const file = target.files?.[0]
          target.value = '' // so that the same file can be chosen again
          if (file) void importFile(file)
        }}
      />
      <Button size="sm" aria-label={importLabel} onClick={() => picker.current!.click()}>
        {t('pluginControls.importJson')}
      </Button>
      {importFailed && (
        <span className="ui-field-error" role="alert">
          {t('pluginControls.invalidJson')}
        </span>
      )}
    </>
  )
}

function isPluginJson(text: string) {
  try {
    parsePluginJson(text)
    return true
  } catch {
    return false
  }
}

/** The first paragraph is the hint; the others are folded away, with their HTTPS addresses as links. */
function SettingDescription({ id, description }: { id: string; description: string }) {
  const [hint, ...help] = description.split(/\r?\n\s*\n/)
  return (
    <>
      <span id={id} className="ui-field-hint">
        {hint}
      </span>
      {help.length > 0 && (
        <Disclosure summary={t('pluginControls.fieldHelp')}>
          <p className="installed-note">
            {help
              .join('\n\n')
              .split(/(https:\/\/[^\s<>"']+)/)
              .map((part, at) => {
                const address = at % 2 === 1 && URL.parse(part)
                return address ? (
                  <ExternalLink key={at} href={part}>
                    {address.hostname}
                  </ExternalLink>
                ) : (
                  part
                )
              })}
          </p>
        </Disclosure>
      )}
    </>
  )
}
