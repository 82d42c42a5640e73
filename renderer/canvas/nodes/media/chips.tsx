/*
 * Provides the compact choices below a media prompt: a model, a plain value or a toggle. ModelChip
 * and ValueChip adapt typed values to ChipSelect, which works with strings, by making a key for
 * each option and finding the original again when one is chosen. The helpers beside them supply
 * the placeholder, the notes and the link to the provider settings.
 */
import type { ReactNode } from 'react'
import type { MediaCatalogEntry } from '#shared/media/media-catalog.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import { t } from '../../../i18n/translate.ts'
import { providerSettingsRoute } from '../../../navigation/hash-routes.ts'
import { runAfterPendingSave } from '../../../navigation/pending-save.ts'
import { CheckIcon } from '../../../ui/icons/icon-set.tsx'
import { ChipSelect, type ChipOption } from '../../../widgets/media/choices/chip-select.tsx'
import { modelKey, type ChipNote } from '../../../widgets/media/media-choices.ts'
import '../../../widgets/models/texts.ts'
import { ModelProviderMark } from '../../../widgets/providers/provider-mark.tsx'
import { modelDisplayName } from '../../rules/model-choices.ts'
import './media.css'
import './texts.ts'

type ModelKind = 'image' | 'video' | 'audio' | '3d'

interface ModelChipProps<Model> {
  kind: ModelKind
  label: string
  models: readonly Model[]
  value: ModelRef | undefined
  placeholder: string
  notes?: readonly ChipNote[]
  /** Overrides for a model's entry. */
  option?: (model: Model) => Partial<ChipOption>
  onChange: (model: Model) => void
}

export function ModelChip<Model extends MediaCatalogEntry>(props: ModelChipProps<Model>) {
  // What remains in `chip` is the label, placeholder and notes, which pass through unchanged.
  const { kind, models, value, option, onChange, ...chip } = props
  // The result of `option` is spread last, so it can replace any default field, such as the label.
  // The assertion in onChange relies on ChipSelect reporting only keys of these options, which
  // were built from the same models. Keys must therefore be unique, or the first match would be
  // taken.
  return (
    <ChipSelect
      {...chip}
      wide
      value={value ? modelKey(value) : ''}
      options={models.map((model) => ({
        value: modelKey(model),
        label: modelDisplayName(model),
        group: model.providerName,
        mark: <ModelProviderMark model={model} />,
        ...option?.(model),
      }))}
      action={manageModelsEntry(kind)}
      onChange={(key) => onChange(models.find((model) => modelKey(model) === key)!)}
    />
  )
}

/** What a model chip says while none of its models is chosen. `named` is the model that the node asks for. */
export function modelPlaceholder(
  named: ModelRef | undefined,
  models: readonly unknown[],
  noneKey: string,
): string {
  // A named model comes first, even when the list is empty. `noneKey` is used only when nothing is
  // named and there is nothing to select.
  return t(named ? 'assetCanvas.unavailableModel' : models.length > 0 ? 'assetCanvas.selectModel' : noneKey)
}

/** What to do where there is no model of a kind yet. */
export function neededModel(kind: ModelKind, models: readonly unknown[]): ChipNote[] {
  // Returns a list and not a single note, so that callers can spread it among other notes; it is
  // empty once a model exists.
  return models.length === 0 ? [{ message: t(`assetCanvas.needsModel.${kind}`) }] : []
}

export function manageModelsEntry(kind: ModelKind) {
  return {
    label: t('modelSelector.manage'),
    // The page change is handed over as a callback, so that runAfterPendingSave decides when it
    // happens.
    onSelect: () => runAfterPendingSave(() => location.assign(providerSettingsRoute(kind))),
  }
}

interface ValueChipProps<Value> {
  label: string
  value: Value
  values: readonly Value[]
  icon?: ReactNode
  text?: (value: Value) => string
  onChange: (value: Value) => void
}

/** A choice among plain values. Without any it is disabled and shows its label. */
export function ValueChip<Value extends string | number | boolean | undefined>(props: ValueChipProps<Value>) {
  const { label, value, values, icon, text = String, onChange } = props
  // The round trip through String keeps the type: 8 is offered as "8", and the lookup returns the
  // number 8. Two values with the same string form, such as 1 and "1", could not be told apart.
  return (
    <ChipSelect
      label={label}
      icon={icon}
      placeholder={label}
      value={String(value)}
      options={values.map((each) => ({ value: String(each), label: text(each) }))}
      onChange={(chosen) => onChange(values.find((each) => String(each) === chosen) as Value)}
    />
  )
}

/** The presets in ascending order, with the node's own value among them. */
export function withCurrent(presets: readonly number[], current: number | undefined): number[] {
  // The set drops a current value that is already a preset, and spreading it makes a new array, so
  // sorting leaves `presets` untouched. The comparison is needed because the default sort orders
  // by text, with 10 before 5. Presets 5 and 10 with a current 8 give 5, 8, 10.
  return [...new Set(current === undefined ? presets : [...presets, current])].sort(
    (one, other) => one - other,
  )
}

interface ToggleChipProps {
  label: string
  pressed: boolean | undefined
  disabled?: boolean
  onChange: (pressed: boolean) => void
}

/**
 * An undefined `pressed` counts as off, so the first click reports true.
 */
export function ToggleChip({ label, pressed = false, disabled, onChange }: ToggleChipProps) {
  return (
    <button
      type="button"
      className="canvas-chip"
      aria-pressed={pressed}
      disabled={disabled}
      onClick={() => onChange(!pressed)}
    >
      {pressed && <CheckIcon size="xs" />}
      <span>{label}</span>
    </button>
  )
}
