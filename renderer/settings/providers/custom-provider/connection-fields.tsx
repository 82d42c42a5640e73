/*
 * Draws the first step of the custom provider form: name, address, protocol, authentication and,
 * if one is used, the key. It keeps no state of its own. Values come from the connection held by
 * `useCustomProvider`, and each edit goes back through `change` with the name of its field. When
 * connecting fails, the error is shown with a button that leads on to entering the models by hand.
 */
import { CUSTOM_MODEL_APIS } from '#shared/core/contracts.ts'
import { t } from '../../../i18n/translate.ts'
import { Button } from '../../../ui/kit/button.tsx'
import { Field, TextInput } from '../../../ui/kit/fields.tsx'
import { Fieldset } from '../../../ui/kit/fieldset.tsx'
import { Alert } from '../../../ui/kit/messages.tsx'
import { Select } from '../../../ui/kit/select.tsx'
import { MODEL_API_LABELS } from './model-rows.ts'
import type { CustomProvider } from './use-custom-provider.ts'
import './texts.ts'
import '../texts.ts'

interface ConnectionFieldsProps {
  /**
   * The whole state of the form, shared with the dialog around it, so both see the same values and
   * the same saving state.
   */
  provider: CustomProvider
  /** The provider has a key that stays unless another is typed in. */
  hasKey: boolean
}

/** How to reach the service. */
export function ConnectionFields({ provider, hasKey }: ConnectionFieldsProps) {
  // `change` takes one field at a time, and its first argument is the key in the connection, not
  // the label.
  const { connection, change, connectionError, saving } = provider
  // A connection may have no key yet. The empty default keeps the input controlled from its first
  // render.
  const { name, baseUrl, api, authentication, apiKey = '' } = connection
  // The `name` attributes are more than labels: the dialog finds the field to focus by them, so
  // they have to match `ConnectionField`. The `required` and `type="url"` rules take effect when
  // the dialog calls `reportValidity`. The key field exists only for `api_key`. With a stored key
  // it may stay empty, and its placeholder then says that the key is kept; without one it must be
  // filled in.
  return (
    <Fieldset disabled={saving}>
      <Field label={t('models.displayName')}>
        {(control) => (
          <TextInput
            {...control}
            name="name"
            value={name}
            placeholder={t('customProvider.namePlaceholder')}
            required
            maxLength={100}
            autoComplete="off"
            onChange={(event) => change('name', event.target.value)}
          />
        )}
      </Field>
      <Field label={t('providers.baseUrl')} hint={t('customProvider.baseUrlHint')}>
        {(control) => (
          <TextInput
            {...control}
            name="baseUrl"
            type="url"
            value={baseUrl}
            placeholder="https://api.example.com/v1"
            required
            spellCheck={false}
            onChange={(event) => change('baseUrl', event.target.value)}
          />
        )}
      </Field>
      <Field label={t('customProvider.defaultProtocol')}>
        {(control) => (
          <Select
            {...control}
            label={t('customProvider.defaultProtocol')}
            name="api"
            value={api}
            disabled={saving}
            options={CUSTOM_MODEL_APIS.map((value) => ({ value, label: MODEL_API_LABELS[value] }))}
            onChange={(value) => change('api', value)}
          />
        )}
      </Field>
      <Field label={t('customProvider.authentication')}>
        {(control) => (
          <Select
            {...control}
            label={t('customProvider.authentication')}
            name="authentication"
            value={authentication}
            disabled={saving}
            options={[
              { value: 'api_key', label: t('providers.apiKey') },
              { value: 'none', label: t('customProvider.noApiKey') },
            ]}
            onChange={(value) => change('authentication', value)}
          />
        )}
      </Field>
      {authentication === 'api_key' && (
        <Field label={t('providers.apiKey')}>
          {(control) => (
            <TextInput
              {...control}
              name="apiKey"
              type="password"
              value={apiKey}
              placeholder={t(hasKey ? 'customProvider.keepKeyPlaceholder' : 'customProvider.keyPlaceholder')}
              required={!hasKey}
              autoComplete="new-password"
              spellCheck={false}
              onChange={(event) => change('apiKey', event.target.value)}
            />
          )}
        </Field>
      )}
      {connectionError && (
        <Alert
          tone="danger"
          action={
            <Button size="sm" variant="ghost" onClick={provider.enterModels}>
              {t('customProvider.enterModels')}
            </Button>
          }
        >
          {connectionError}
        </Alert>
      )}
    </Fieldset>
  )
}
