/*
 * Draws the controlled form that the native and the plugin 3D model forms share: id, name,
 * starting template, error and footer, with the caller's setting fields in between. It keeps no
 * state of its own, so each edit leaves through a callback and comes back as a prop. Submitting
 * only calls onSubmit; the owner then checks its draft and passes a refusal back as error.
 */
import type { ReactNode } from 'react'
import { t } from '../../../i18n/translate.ts'
import { Button } from '../../../ui/kit/button.tsx'
import { Fieldset } from '../../../ui/kit/fieldset.tsx'
import { focusOnMount, FormError, SelectField, submitWith, TextField } from '../form-parts.tsx'
import { ModelFormFooter } from './model-forms.tsx'
import './texts.ts'
import '../custom-provider/texts.ts'
import '../model-settings/texts.ts'

interface Model3DFormProps {
  /** A model is added, not edited. */
  isNew: boolean
  /**
   * The text exactly as typed, not trimmed. It can change only while isNew, since the field is
   * disabled for an existing model, and an id of nothing but spaces keeps the form from being
   * submitted.
   */
  id: string
  name: string
  onIdChange: (id: string) => void
  onNameChange: (name: string) => void
  /** What a new model's settings begin as. */
  templates: { value: string; label: string }[]
  /**
   * The value of the chosen entry of templates. It matters only while isNew, because the select
   * isn't drawn for an existing model.
   */
  template: string
  onTemplateChange: (template: string) => void
  busy: boolean
  error: string | undefined
  onSubmit: () => void
  onCancel: () => void
  /** Restores the model's own settings. */
  onReset?: (() => unknown) | false
  /** The fields of its settings. */
  children: ReactNode
}

/** Adds or edits a 3D model. Its owner holds the draft, checks it and saves it. */
export function Model3DForm({
  isNew,
  id,
  name,
  onIdChange,
  onNameChange,
  templates,
  template,
  onTemplateChange,
  busy,
  error,
  onSubmit,
  onCancel,
  onReset,
  children,
}: Model3DFormProps) {
  // Focus starts in the first field that can be edited: the id of a new model, the name of an
  // existing one. The name isn't required; while it is empty, its placeholder shows the id.
  return (
    <form
      className="settings-fields"
      aria-label={t(isNew ? 'model3dForm.add' : 'model3dForm.edit')}
      onSubmit={submitWith(onSubmit)}
    >
      <Fieldset className="provider-fields" disabled={busy}>
        <div className="provider-field-pair">
          <TextField
            ref={isNew ? focusOnMount : undefined}
            label={t('models.modelId')}
            placeholder={t('model3dForm.idPlaceholder')}
            required
            maxLength={200}
            disabled={!isNew}
            value={id}
            onChange={onIdChange}
          />
          <TextField
            ref={isNew ? undefined : focusOnMount}
            label={t('models.displayName')}
            placeholder={id || t('customProvider.sameAsId')}
            maxLength={200}
            value={name}
            onChange={onNameChange}
          />
        </div>
        {isNew && (
          <SelectField
            label={t('model3dForm.startFrom')}
            hint={t('model3dForm.templateHint')}
            value={template}
            options={templates}
            onChange={onTemplateChange}
          />
        )}
        {children}
        <FormError error={error} />
        <ModelFormFooter
          submit={t(isNew ? 'common.add' : 'common.save')}
          busy={busy}
          canSubmit={id.trim() !== ''}
          onCancel={onCancel}
        >
          {onReset && (
            <Button size="sm" className="is-apart" onClick={onReset}>
              {t('model3dForm.restore')}
            </Button>
          )}
        </ModelFormFooter>
      </Fieldset>
    </form>
  )
}
