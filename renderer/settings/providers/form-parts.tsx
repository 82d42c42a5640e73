import type { ComponentProps, FormEvent, ReactNode } from 'react'
import { t } from '../../i18n/translate.ts'
import { EditIcon, RefreshIcon } from '../../ui/icons/icon-set.tsx'
import { IconButton } from '../../ui/kit/button.tsx'
import type { Option } from '../../ui/kit/choices.tsx'
import { Field, TextInput } from '../../ui/kit/fields.tsx'
import { Select } from '../../ui/kit/select.tsx'
import { SettingsRow } from '../parts/settings-layout.tsx'
import './providers.css'
import './texts.ts'

/** A form's `onSubmit` that stays on the page. */
export function submitWith(action: () => unknown) {
  return (event: FormEvent) => {
    event.preventDefault()
    action()
  }
}

interface TextFieldProps extends Omit<ComponentProps<typeof TextInput>, 'onChange'> {
  label: string
  hint?: string
  onChange: (text: string) => void
}

/** For ids, names, addresses and keys, which the browser should neither fill in nor spell-check. */
export function TextField({ label, hint, onChange, ...input }: TextFieldProps) {
  return (
    <Field label={label} hint={hint}>
      {(control) => (
        <TextInput
          {...control}
          autoComplete="off"
          spellCheck={false}
          {...input}
          onChange={(event) => onChange(event.target.value)}
        />
      )}
    </Field>
  )
}

/** A field's `ref` that focuses it when it appears. */
export function focusOnMount(element: HTMLElement | null) {
  element?.focus()
}

interface SelectFieldProps<Value extends string> {
  label: string
  /** Where the label alone doesn't tell it from its neighbours. */
  accessibleName?: string
  hint?: string
  name?: string
  value: Value
  options: readonly Option<Value>[]
  onChange: (value: Value) => void
}

/** Calls `onChange` only for another value: several choices reset the fields that depend on them. */
export function SelectField<Value extends string>({
  label,
  accessibleName = label,
  hint,
  onChange,
  ...select
}: SelectFieldProps<Value>) {
  return (
    <Field label={label} hint={hint}>
      {({ id }) => (
        <Select
          id={id}
          label={accessibleName}
          {...select}
          onChange={(value) => value === select.value || onChange(value)}
        />
      )}
    </Field>
  )
}

/** The options of a table of labels, in its order. */
export function optionsOf<Value extends string>(labels: Record<Value, string>): Option<Value>[] {
  return (Object.keys(labels) as Value[]).map((value) => ({ value, label: labels[value] }))
}

export function FormError({ error }: { error: string | undefined }) {
  if (!error) return null
  return (
    <p className="provider-form-error" role="alert">
      {error}
    </p>
  )
}

interface ValueRowProps {
  label: string
  /** Without one, the dots that stand for a saved key. */
  value?: string
  /** Its button. */
  children?: ReactNode
}

/** One saved setting of a connection. */
export function ValueRow({ label, value, children }: ValueRowProps) {
  return (
    <SettingsRow className="provider-value-row is-compact" title={label}>
      {value === undefined ? (
        <span className="provider-value" role="img" aria-label={t('providers.apiKeyConfigured')}>
          ••••••••
        </span>
      ) : (
        <span className="provider-value" title={value}>
          {value}
        </span>
      )}
      {children}
    </SettingsRow>
  )
}

export function EditButton(props: ComponentProps<typeof IconButton>) {
  return (
    <IconButton size="sm" {...props}>
      <EditIcon size="sm" />
    </IconButton>
  )
}

export function RefreshMark({ spinning }: { spinning: boolean }) {
  return <RefreshIcon size="sm" className={spinning ? 'spin' : undefined} />
}
