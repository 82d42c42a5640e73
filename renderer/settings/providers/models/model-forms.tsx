/*
 * Collects the id, name, API, base URL and limits of a language model in one draft and hands it to
 * `onAdd`. Typing goes through `change` into the draft, and the id and name are trimmed for the
 * submit. Fields beyond the id sit in a fold that starts open when the base URL has to be filled
 * in. The footer with the cancel and submit buttons is exported and takes its state from the form
 * around it.
 */
import { useId, useState, type ReactNode } from 'react'
import { CUSTOM_MODEL_APIS } from '#shared/core/contracts.ts'
import type { CustomProviderModel } from '#shared/models/custom-provider.ts'
import type { ProviderModelsView } from '#shared/models/provider-views.ts'
import { t } from '../../../i18n/translate.ts'
import { ChevronDownIcon, SpinnerIcon } from '../../../ui/icons/icon-set.tsx'
import { Button } from '../../../ui/kit/button.tsx'
import { Fieldset } from '../../../ui/kit/fieldset.tsx'
import { FoldedContent } from '../../../ui/kit/folding.tsx'
import { USUAL_LANGUAGE_LIMITS } from '../custom-provider/model-rows.ts'
import { focusOnMount, SelectField, submitWith, TextField } from '../form-parts.tsx'
import { LanguageLimitFields } from '../model-settings/language-settings-fields.tsx'
import './texts.ts'
import '../custom-provider/texts.ts'
import '../texts.ts'
import '../model-settings/texts.ts'

interface AddProviderModelFormProps {
  list: ProviderModelsView
  busy: boolean
  onAdd: (model: CustomProviderModel) => unknown
  onCancel: () => void
}

/** A language model that a built-in provider's catalog doesn't list. */
export function AddProviderModelForm({
  list: { defaultApi, defaultBaseUrl },
  busy,
  onAdd,
  onCancel,
}: AddProviderModelFormProps) {
  // Without a default address the base URL is required, so its field must be in view from the
  // start. This is just the first value: the button and `FoldedContent` can both change it later.
  const [advanced, setAdvanced] = useState(!defaultBaseUrl)
  const advancedId = useId()
  // A `baseUrl` left empty is passed on empty; the default address appears just as the field's
  // placeholder.
  const [draft, setDraft] = useState<CustomProviderModel>({
    id: '',
    name: '',
    baseUrl: '',
    api: defaultApi,
    ...USUAL_LANGUAGE_LIMITS,
  })
  // Builds on the draft of this render, so fields that change together must come in one call. A
  // second call in the same event would overwrite the first.
  const change = (fields: Partial<CustomProviderModel>) => setDraft({ ...draft, ...fields })
  // The field keeps its spaces while the person types; the trimmed id is what gets sent. With '
  // my-model ' and a blank name, both `id` and `name` arrive as 'my-model'. Spaces alone leave the
  // submit button disabled.
  const id = draft.id.trim()
  return (
    <form
      className="settings-fields"
      aria-label={t('models.add')}
      onSubmit={submitWith(() => onAdd({ ...draft, id, name: draft.name.trim() || id }))}
    >
      <Fieldset className="provider-fields" disabled={busy}>
        <TextField
          ref={focusOnMount}
          label={t('models.modelId')}
          placeholder={t('models.modelId')}
          required
          maxLength={200}
          value={draft.id}
          onChange={(text) => change({ id: text })}
        />
        <FoldedContent
          id={advancedId}
          className="provider-fields"
          open={advanced}
          onOpen={() => setAdvanced(true)}
        >
          <div className="provider-field-pair">
            <TextField
              label={t('models.displayName')}
              placeholder={id || t('models.displayName')}
              maxLength={200}
              value={draft.name}
              onChange={(name) => change({ name })}
            />
            <SelectField
              label={t('providers.api')}
              value={draft.api}
              options={[...new Set([defaultApi, ...CUSTOM_MODEL_APIS])].map((value) => ({
                value,
                label: value,
              }))}
              onChange={(api) => change({ api })}
            />
          </div>
          <TextField
            type="url"
            label={t('providers.baseUrl')}
            placeholder={defaultBaseUrl ?? 'https://api.example.com/v1'}
            required={!defaultBaseUrl}
            value={draft.baseUrl}
            onChange={(baseUrl) => change({ baseUrl })}
          />
          <LanguageLimitFields model={draft} onChange={change} />
        </FoldedContent>
        <ModelFormFooter submit={t('common.add')} busy={busy} canSubmit={id !== ''} onCancel={onCancel}>
          <button
            type="button"
            className="provider-fold is-apart"
            aria-expanded={advanced}
            aria-controls={advanced ? advancedId : undefined}
            onClick={() => setAdvanced(!advanced)}
          >
            {t('common.advanced')}
            <ChevronDownIcon size="sm" />
          </button>
        </ModelFormFooter>
      </Fieldset>
    </form>
  )
}

interface ModelFormFooterProps {
  submit: string
  /**
   * Just draws the spinner. The caller has to lock the controls itself, as `AddProviderModelForm`
   * does with its `Fieldset`.
   */
  busy: boolean
  canSubmit: boolean
  onCancel: () => void
  children: ReactNode
}

/**
 * Has to stand inside a form: the submit button has no click handler and relies on the form's
 * `onSubmit`. Cancelling goes straight to `onCancel`, and `children` come before both buttons.
 */
export function ModelFormFooter({ submit, busy, canSubmit, onCancel, children }: ModelFormFooterProps) {
  return (
    <div className="provider-form-footer">
      {children}
      <Button size="sm" variant="ghost" onClick={onCancel}>
        {t('common.cancel')}
      </Button>
      <Button
        size="sm"
        type="submit"
        variant="primary"
        icon={busy && <SpinnerIcon size="sm" />}
        disabled={!canSubmit}
      >
        {submit}
      </Button>
    </div>
  )
}
