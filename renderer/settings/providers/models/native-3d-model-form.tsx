/*
 * Holds the draft of a 3D model for a provider with bundled presets and hands it to the shared
 * form and the setting fields. A new draft starts from the first preset. Submitting normalizes the
 * draft for the protocol first, so onSave gets the normalized model and a refusal becomes the
 * form's error.
 */
import { useState } from 'react'
import {
  MODEL_3D_PRESETS,
  model3DPreset,
  normalizeNativeModel3D,
  type Native3DProvider,
  type NativeModel3D,
} from '#shared/media/model3d/model3d-presets.ts'
import { errorText } from '../../../client/api-error.ts'
import { Model3DSettingsFields } from '../model-settings/model3d-settings-fields.tsx'
import { Model3DForm } from './model3d-form.tsx'

interface Native3DModelFormProps {
  protocol: Native3DProvider
  /** The model to edit; without it one is added. */
  initial?: NativeModel3D
  busy: boolean
  onSave: (model: NativeModel3D) => unknown
  /** Restores an official model's settings. */
  onReset?: () => unknown
  onCancel: () => void
}

export function Native3DModelForm({
  protocol,
  initial,
  busy,
  onSave,
  onReset,
  onCancel,
}: Native3DModelFormProps) {
  const templates = MODEL_3D_PRESETS[protocol]
  const [template, setTemplate] = useState(templates[0]!)
  // The initial model is read only on the first render. Showing another model therefore needs a
  // new key, or the old draft stays.
  const [draft, setDraft] = useState(initial ?? { id: '', name: '', settings: template.settings })
  const [error, setError] = useState<string>()
  // True only for an existing model whose id is among the protocol's presets. It locks the
  // capabilities and lets the form offer onReset.
  const isOfficial = initial !== undefined && model3DPreset(protocol, initial.id) !== undefined

  const submit = () => {
    try {
      // Throws if it refuses the draft, so onSave isn't reached and the draft stays as typed.
      const model = normalizeNativeModel3D(protocol, draft)
      setError(undefined)
      onSave(model)
    } catch (refusal) {
      setError(errorText(refusal))
    }
  }
  // Replaces the settings as a whole, including edits made to them, but keeps the typed id and
  // name.
  const startFrom = (id: string) => {
    const chosen = model3DPreset(protocol, id)!
    setTemplate(chosen)
    setDraft({ ...draft, settings: chosen.settings })
  }
  return (
    <Model3DForm
      isNew={!initial}
      id={draft.id}
      name={draft.name}
      onIdChange={(id) => setDraft({ ...draft, id })}
      onNameChange={(name) => setDraft({ ...draft, name })}
      templates={templates.map(({ id, name }) => ({ value: id, label: name }))}
      template={template.id}
      onTemplateChange={startFrom}
      busy={busy}
      error={error}
      onSubmit={submit}
      onCancel={onCancel}
      onReset={isOfficial && onReset}
    >
      <Model3DSettingsFields
        lockProtocol
        lockCapabilities={isOfficial}
        showEndpoint={false}
        value={draft.settings}
        onChange={(settings) => setDraft({ ...draft, settings })}
      />
    </Model3DForm>
  )
}
