/*
 * Lets a person switch web search on, choose the service that answers, and enter its API keys or a
 * server of their own. The section reads the settings and shows the editor once they are there.
 * The editor owns a single flat form; the groups of fields read from it and send partial changes
 * back through `edit`. Saving builds a request from the form and the saved settings, passes the
 * answer on as the new saved state and rebuilds the form from it, which also empties the typed
 * keys.
 */
import { useState, type ComponentProps, type SyntheticEvent } from 'react'
import type { WebSearchSettings } from '#shared/agent/web-search.ts'
import { sameJson } from '#shared/core/same-json.ts'
import { getWebSearchSettings, saveWebSearchSettings } from '../../client/requests/settings.ts'
import { useAction } from '../../client/use-action.ts'
import { useRead } from '../../client/use-read.ts'
import { t } from '../../i18n/translate.ts'
import { Checkbox, RadioGroup } from '../../ui/kit/choices.tsx'
import { Field, TextInput } from '../../ui/kit/fields.tsx'
import { Fieldset } from '../../ui/kit/fieldset.tsx'
import { Badge } from '../../ui/kit/marks.tsx'
import { FormFooter } from '../parts/form-footer.tsx'
import {
  SettingsError,
  SettingsGroup,
  SettingsLoading,
  SettingsReadError,
} from '../parts/settings-layout.tsx'
import { SwitchRow } from '../parts/switch-row.tsx'
import './texts.ts'
import { webSearchForm, webSearchRequest, type WebSearchForm } from './web-search-form.ts'
import './web-search-section.css'

export function WebSearchSection() {
  const { data, error, set } = useRead(['web-search-settings'], getWebSearchSettings)
  // Settings win over an error. If both are there, the editor stays mounted with what was typed,
  // and the error goes to its footer.
  if (data) return <WebSearchEditor saved={data} readError={error} onSaved={set} />
  return error ? <SettingsReadError error={error} /> : <SettingsLoading label={t('webSearch.loading')} />
}

interface WebSearchEditorProps {
  saved: WebSearchSettings
  readError: string | undefined
  onSaved: (settings: WebSearchSettings) => void
}

/** The form starts from the first answer; a later read never replaces what the person has typed. */
function WebSearchEditor({ saved, readError, onSaved }: WebSearchEditorProps) {
  const [form, setForm] = useState(() => webSearchForm(saved))
  const [isJustSaved, setJustSaved] = useState(false)
  const saving = useAction()
  const edit = (change: Partial<WebSearchForm>) => {
    // Merges into the form of the current render, so of two calls in one handler the second would
    // undo the first. Fields that change together must come in one call, as a key and its removal
    // mark do. An edit also takes away the message about the last save.
    setForm({ ...form, ...change })
    setJustSaved(false)
  }
  const save = (event: SyntheticEvent) => {
    // Without this the browser would submit the form itself and load a new page.
    event.preventDefault()
    void saving.run(async () => {
      // If the request fails, the lines after it do not run, so the form keeps what was typed and
      // can be sent again.
      const answer = await saveWebSearchSettings(webSearchRequest(form, saved))
      onSaved(answer)
      // Built from the same answer that `onSaved` received, so form and saved settings agree again
      // and the footer is disabled until the next edit.
      setForm(webSearchForm(answer))
      setJustSaved(true)
    })
  }
  const fields = { form, saved, edit }
  // The footer compares the form with a fresh one made from the saved settings. Changing a field
  // and changing it back therefore counts as no change, whereas a typed key or a removal mark
  // always differs from the blank start.
  return (
    <form onSubmit={save}>
      <Fieldset className="settings-form" disabled={saving.busy}>
        <SettingsError error={saved.problem} />
        <SettingsGroup>
          <SwitchRow
            title={t('webSearch.toggle')}
            description={t('settings.webSearch.toggleHint')}
            checked={form.enabled}
            onChange={(enabled) => edit({ enabled })}
          />
        </SettingsGroup>
        {form.enabled && <SearchService {...fields} />}
        {form.enabled &&
          (form.provider === 'custom' ? <CustomServer {...fields} /> : <ApiKeys {...fields} />)}
        <FormFooter
          error={saving.error ?? readError}
          success={isJustSaved ? t('webSearch.saved') : undefined}
          saving={saving.busy}
          disabled={sameJson(form, webSearchForm(saved))}
        />
      </Fieldset>
    </form>
  )
}

interface FieldsProps {
  form: WebSearchForm
  saved: WebSearchSettings
  edit: (change: Partial<WebSearchForm>) => void
}

/**
 * The fallback switch makes sense only while the service is picked automatically. Its value stays
 * in the form when another service is chosen, and is sent with the request all the same.
 */
function SearchService({ form, edit }: FieldsProps) {
  return (
    <SettingsGroup title={t('webSearch.provider')}>
      <div className="settings-fields">
        <RadioGroup
          label={t('webSearch.providerLabel')}
          value={form.provider}
          options={[
            { value: 'auto', label: t('webSearch.auto'), description: t('webSearch.autoDescription') },
            { value: 'exa', label: 'Exa' },
            { value: 'parallel', label: 'Parallel' },
            {
              value: 'custom',
              label: t('webSearch.customMcp'),
              description: t('webSearch.customDescription'),
            },
          ]}
          onChange={(provider) => edit({ provider })}
        />
      </div>
      {form.provider === 'auto' && (
        <SwitchRow
          title={t('webSearch.fallback')}
          description={t('webSearch.fallbackDescription')}
          checked={form.fallback}
          onChange={(fallback) => edit({ fallback })}
        />
      )}
    </SettingsGroup>
  )
}

/**
 * "auto" shows both keys, because a conversation may use either service; "exa" and "parallel" show
 * only their own. Hiding a field does not clear it: a key typed under "auto" is still sent after a
 * switch to the other service.
 */
function ApiKeys({ form, saved, edit }: FieldsProps) {
  return (
    <SettingsGroup title={t('webSearch.apiKeys')}>
      <div className="settings-fields">
        {form.provider !== 'parallel' && (
          <WebSearchKeyField
            label={t('webSearch.exaKey')}
            stored={saved.exaApiKeyConfigured}
            value={form.exaApiKey}
            clear={form.clearExaApiKey}
            onChange={(exaApiKey, clearExaApiKey) => edit({ exaApiKey, clearExaApiKey })}
          />
        )}
        {form.provider !== 'exa' && (
          <WebSearchKeyField
            label={t('webSearch.parallelKey')}
            stored={saved.parallelApiKeyConfigured}
            value={form.parallelApiKey}
            clear={form.clearParallelApiKey}
            onChange={(parallelApiKey, clearParallelApiKey) => edit({ parallelApiKey, clearParallelApiKey })}
          />
        )}
      </div>
    </SettingsGroup>
  )
}

function CustomServer({ form, saved, edit }: FieldsProps) {
  // A plain function, not a component: a component defined here would be a new type on each
  // render, and React would remount the input and drop the focus at every keystroke. The value and
  // the handler come after `input` in the spread, so a caller's attributes cannot replace them.
  const field = (
    label: string,
    name: 'customName' | 'customEndpoint' | 'customToolName',
    input: ComponentProps<typeof TextInput>,
  ) => (
    <Field label={label}>
      {(control) => (
        <TextInput
          {...control}
          {...input}
          autoComplete="off"
          spellCheck={false}
          value={form[name]}
          onChange={(event) => edit({ [name]: event.target.value })}
        />
      )}
    </Field>
  )
  // `required` and the url type can hold back a submit only while these inputs are on the page.
  // With search off they are gone, which is why `webSearchRequest` checks for itself whether the
  // server is whole.
  return (
    <SettingsGroup title={t('webSearch.customMcp')} description={t('webSearch.customDescriptionLong')}>
      <div className="settings-fields">
        {field(t('webSearch.name'), 'customName', { required: true, maxLength: 100 })}
        {field(t('webSearch.endpoint'), 'customEndpoint', {
          type: 'url',
          required: true,
          maxLength: 2000,
          placeholder: 'https://search.example.com/mcp',
        })}
        {field(t('webSearch.toolName'), 'customToolName', {
          required: true,
          maxLength: 200,
          placeholder: 'web_search',
        })}
        <WebSearchKeyField
          label={t('webSearch.bearerToken')}
          stored={saved.custom?.apiKeyConfigured ?? false}
          value={form.customApiKey}
          clear={form.clearCustomApiKey}
          onChange={(customApiKey, clearCustomApiKey) => edit({ customApiKey, clearCustomApiKey })}
        />
      </div>
    </SettingsGroup>
  )
}

interface WebSearchKeyFieldProps {
  label: string
  /**
   * Just whether a key is saved. Its text is not available here, so the input cannot show it.
   */
  stored: boolean
  /** Only what was typed now. */
  value: string
  /** The stored key is marked for removal. */
  clear: boolean
  /**
   * Reports text and mark together, so that both reach the form in a single edit.
   */
  onChange: (value: string, clear: boolean) => void
}

/**
 * Typing a key and removing the saved one exclude each other. Ticking the box empties the input
 * and disables it; unticking gives back an empty input, not the earlier text. The box appears only
 * if there is a saved key to remove.
 */
function WebSearchKeyField({ label, stored, value, clear, onChange }: WebSearchKeyFieldProps) {
  // Decides the badge and the placeholder: once the key is marked for removal, the field already
  // reads as if none were saved, although nothing changes until the form is sent.
  const isKept = stored && !clear
  return (
    <div className="web-search-key">
      <Field
        label={
          <>
            {label} {isKept && <Badge tone="success">{t('common.saved')}</Badge>}
          </>
        }
      >
        {(control) => (
          <TextInput
            {...control}
            type="password"
            autoComplete="off"
            value={value}
            disabled={clear}
            placeholder={t(isKept ? 'webSearch.replacePlaceholder' : 'webSearch.optional')}
            onChange={(event) => onChange(event.target.value, false)}
          />
        )}
      </Field>
      {stored && (
        <Checkbox label={t('webSearch.removeKey')} checked={clear} onChange={(on) => onChange('', on)} />
      )}
    </div>
  )
}
