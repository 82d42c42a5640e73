/*
 * Renders labelled settings and picks the control that fits a declared parameter. ParamField draws
 * a checkbox for a boolean and puts a select, number or text control inside SettingField for the
 * rest. Those controls work on strings, so values are converted on the way in, and NumberInput
 * turns text back into a number before it reports.
 */
import type { ReactNode } from 'react'
import type { PluginParamValue, PluginParamView } from '#shared/canvas/canvas-plugin-nodes.ts'
import { Checkbox } from '../../../ui/kit/choices.tsx'
import { Select } from '../../../ui/kit/select.tsx'
import './composer.css'
import { ImeTextInput } from './ime-text.tsx'

const MAX_TEXT_SETTING_LENGTH = 4000

interface SettingFieldProps {
  label: string
  title?: string
  /** Takes a whole row. */
  wide?: boolean
  children: ReactNode
}

/** A labelled control in a composer's `canvas-settings` grid. */
export function SettingField({ label, title, wide, children }: SettingFieldProps) {
  return (
    <label className={wide ? 'canvas-setting is-wide' : 'canvas-setting'} title={title}>
      <span>{label}</span>
      {children}
    </label>
  )
}

interface NumberInputProps {
  value: number
  min?: number
  max?: number
  step?: number | 'any'
  onChange: (value: number) => void
}

/** An emptied field changes nothing, and shows the value again when it is left. */
export function NumberInput({ value, onChange, step = 'any', ...bounds }: NumberInputProps) {
  // Number('') is 0, so emptiness is tested first, or clearing the field would store a zero. Text
  // such as "-" gives NaN and "1e999" gives Infinity, and neither is reported.
  const report = (text: string) => text !== '' && Number.isFinite(Number(text)) && onChange(Number(text))
  return <ImeTextInput type="number" value={String(value)} step={step} onChange={report} {...bounds} />
}

interface ParamFieldProps {
  param: PluginParamView
  value: PluginParamValue
  onChange: (value: PluginParamValue) => void
}

/** A setting that a plugin's node or a model declares. */
export function ParamField({ param, value, onChange }: ParamFieldProps) {
  const { type, title, description, options = [] } = param
  // The checkbox is given its own label, so it sits in a plain div instead of SettingField's
  // `label` element. Only a real `true` counts as checked; the string "true" does not.
  if (type === 'boolean') {
    return (
      <div className="canvas-setting is-wide" title={description}>
        <Checkbox label={title} checked={value === true} onChange={onChange} />
      </div>
    )
  }
  // A type other than select and number ends in the text input, which is the fallback.
  return (
    <SettingField label={title} title={description}>
      {type === 'select' ? (
        <Select
          size="sm"
          label={title}
          value={String(value)}
          options={options.map((option) => ({ value: option.value, label: option.title }))}
          onChange={onChange}
        />
      ) : type === 'number' ? (
        <NumberInput value={Number(value)} min={param.minimum} max={param.maximum} onChange={onChange} />
      ) : (
        <ImeTextInput value={String(value)} maxLength={MAX_TEXT_SETTING_LENGTH} onChange={onChange} />
      )}
    </SettingField>
  )
}
