/*
 * Supplies the small fields from which the model settings forms are built, wrapping the kit's
 * controls and converting between their text and the stored values. They are controlled by their
 * caller; the number list alone keeps state, for the text as it was typed. Blank or unreadable
 * numbers travel as NaN, so an unfinished entry can be passed upward without being mistaken for
 * zero.
 */
import { useState, type ReactNode } from 'react'
import { IMAGE_OUTPUT_FORMATS } from '#shared/core/contracts.ts'
import { t } from '../../../i18n/translate.ts'
import { Checkbox } from '../../../ui/kit/choices.tsx'
import { Disclosure } from '../../../ui/kit/folding.tsx'
import { SelectField, TextField } from '../form-parts.tsx'
import './model-settings.css'
import './texts.ts'

/**
 * The handler receives the whole new value, which the caller must pass back for the edit to show.
 */
export interface Controlled<Value> {
  value: Value
  onChange: (value: Value) => void
}

/** Fields that are folded away at first. */
export function FoldedFields({ summary, children }: { summary: string; children: ReactNode }) {
  return (
    <Disclosure className="model-settings-fold" summary={summary}>
      <div className="provider-fields">{children}</div>
    </Disclosure>
  )
}

/** Checkboxes side by side under one label. */
export function CheckboxRow({ label, children }: { label: string; children: ReactNode }) {
  return (
    <fieldset className="model-settings-group">
      <legend className="ui-field-label">{label}</legend>
      <div className="model-settings-checks">{children}</div>
    </fieldset>
  )
}

interface CheckboxGroupFieldProps<Option extends string> {
  label: string
  options: readonly Option[]
  /** An option's caption; by default the option itself. */
  caption?: (option: Option) => string
  value: readonly Option[]
  onChange: (value: Option[]) => void
}

/**
 * A ticked option is added at the end, so the value follows the order of ticking: 1K ticked after
 * 2K gives 2K, 1K. Entries of the value that are not among the options have no checkbox and are
 * kept.
 */
export function CheckboxGroupField<Option extends string>({
  label,
  options,
  caption = String,
  value,
  onChange,
}: CheckboxGroupFieldProps<Option>) {
  return (
    <CheckboxRow label={label}>
      {options.map((option) => (
        <Checkbox
          key={option}
          label={caption(option)}
          checked={value.includes(option)}
          onChange={(checked) =>
            onChange(checked ? [...value, option] : value.filter((other) => other !== option))
          }
        />
      ))}
    </CheckboxRow>
  )
}

/** A whole number. The empty field is `NaN`, which the host's check refuses. */
export function NumberField({
  label,
  min,
  max,
  value,
  onChange,
}: Controlled<number> & { label: string; min: number; max: number }) {
  // The bounds need this as well as the value, since a bound can come from another field that is
  // blank, as the output token limit does from the context window.
  const orBlank = (number: number) => (Number.isNaN(number) ? '' : number)
  return (
    <TextField
      type="number"
      label={label}
      required
      step={1}
      min={orBlank(min)}
      max={orBlank(max)}
      value={orBlank(value)}
      onChange={(text) => onChange(parseNumber(text))}
    />
  )
}

/** Numbers between commas. The typed text stays on show while it means the value, so a trailing comma survives. */
export function NumberListField({
  label,
  value,
  onChange,
}: {
  label: string
  value: readonly number[]
  onChange: (value: number[]) => void
}) {
  // Kept beside the value because joining the parsed numbers would rewrite the text during typing.
  const [typed, setTyped] = useState('')
  const text = value.join(', ')
  // After 5 and a comma, both the typed text and the value read as 5, NaN, so the typed form stays
  // on show. When the value changes from elsewhere the two differ and the value's own text is
  // shown.
  return (
    <TextField
      label={label}
      hint={t('modelUsage.commas')}
      value={parseNumbers(typed).join(', ') === text ? typed : text}
      onChange={(next) => {
        setTyped(next)
        onChange(parseNumbers(next))
      }}
    />
  )
}

/** A Chinese keyboard types the full-width comma. */
function parseNumbers(text: string) {
  // Blank text must give an empty list, as splitting it would yield one blank part and so a NaN.
  return text.trim() ? text.split(/[,，]/).map(parseNumber) : []
}

function parseNumber(text: string) {
  // Number turns blank text into 0, so blank is caught first and becomes NaN.
  return text.trim() ? Number(text) : NaN
}

/**
 * An emptied field is reported as undefined, which means that no override is set.
 */
export function BaseUrlOverrideField({ value = '', onChange }: Controlled<string | undefined>) {
  return (
    <TextField
      type="url"
      label={t('modelUsage.baseUrlOverride')}
      hint={t('modelUsage.baseUrlBlank')}
      placeholder={t('customProvider.useProviderBaseUrl')}
      value={value}
      onChange={(text) => onChange(text || undefined)}
    />
  )
}

export function ImageFormatField(format: Controlled<(typeof IMAGE_OUTPUT_FORMATS)[number]>) {
  return (
    <SelectField
      name="format"
      label={t('modelUsage.imageOutputFormat')}
      hint={t('modelUsage.imageOutputFormatHint')}
      options={IMAGE_OUTPUT_FORMATS.map((value) => ({
        value,
        label: t(`modelUsage.imageOutputFormats.${value}`),
      }))}
      {...format}
    />
  )
}
