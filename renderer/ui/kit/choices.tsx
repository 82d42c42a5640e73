/*
 * Controls for choosing: on or off, one of several, several at once, or a number in a range. All
 * are controlled: the parent holds the value, a control reports the wanted one through onChange,
 * and the look changes only when the parent renders again with it. Checkbox and RadioGroup rest on
 * native inputs, while SegmentedControl builds the radio pattern from buttons and therefore
 * handles arrow keys and focus itself.
 */
import { useEffect, useId, useRef, type CSSProperties, type KeyboardEvent, type ReactNode } from 'react'
import { indexAfterKey } from '../behavior/arrow-keys.ts'
import { CheckIcon } from '../icons/icon-set.tsx'
import { PlainButton } from './button.tsx'
import { classes } from './classes.ts'

export interface Option<Value extends string = string> {
  value: Value
  label: string
  icon?: ReactNode
  description?: string
  disabled?: boolean
}

interface CheckboxProps {
  checked: boolean
  onChange: (checked: boolean) => void
  label: ReactNode
  description?: ReactNode
  disabled?: boolean
  /** Ignores changes for a moment. Unlike `disabled`, it keeps the focus and the look. */
  busy?: boolean
  /**
   * Wins over `checked` in the drawing: the box shows a dash even when both are true.
   */
  indeterminate?: boolean
  /** In place of the label, for screen readers. */
  accessibleName?: string
}

/**
 * While busy, a click is swallowed before onChange, and React sets the native box back to
 * `checked`.
 */
export function Checkbox({
  checked,
  onChange,
  label,
  description,
  disabled,
  busy,
  indeterminate = false,
  accessibleName,
}: CheckboxProps) {
  const input = useRef<HTMLInputElement>(null)
  useEffect(() => {
    input.current!.indeterminate = indeterminate // there is no attribute for it
  }, [indeterminate])
  return (
    <label className={classes('ui-check', disabled && 'is-disabled')}>
      <input
        ref={input}
        type="checkbox"
        checked={checked}
        disabled={disabled}
        aria-disabled={busy || undefined}
        aria-label={accessibleName}
        onChange={(event) => busy || onChange(event.target.checked)}
      />
      <span className="ui-check-box">
        {indeterminate ? <span className="ui-check-dash" /> : checked && <CheckIcon size="xs" />}
      </span>
      <CheckText label={label} description={description} />
    </label>
  )
}

interface RadioGroupProps<Value extends string> {
  label: string
  /**
   * With undefined, or a value that no option has, nothing is selected.
   */
  value: Value | undefined
  options: readonly Option<Value>[]
  onChange: (value: Value) => void
}

export function RadioGroup<Value extends string>({
  label,
  value,
  options,
  onChange,
}: RadioGroupProps<Value>) {
  // The shared name is what makes the browser treat the inputs as one group, with a single choice
  // and arrow keys. An id from useId keeps two groups on a page apart.
  const name = useId()
  return (
    <div className="ui-radio-group" role="radiogroup" aria-label={label}>
      {options.map((option) => (
        <label
          key={option.value}
          className={classes('ui-check', 'ui-radio', option.disabled && 'is-disabled')}
        >
          <input
            type="radio"
            name={name}
            checked={option.value === value}
            disabled={option.disabled}
            onChange={() => onChange(option.value)}
          />
          <span className="ui-check-box" />
          <CheckText label={option.label} description={option.description} />
        </label>
      ))}
    </div>
  )
}

/**
 * Stands inside the label element, so a click on the description also changes the control.
 */
function CheckText({ label, description }: { label: ReactNode; description?: ReactNode }) {
  return (
    <span className="ui-check-text">
      {label}
      {description && <small>{description}</small>}
    </span>
  )
}

interface SwitchProps {
  checked: boolean
  onChange: (checked: boolean) => void
  label: string
  disabled?: boolean
  size?: 'sm' | 'md'
}

/**
 * Reports the opposite of the `checked` it was rendered with. Built on PlainButton, it keeps the
 * focus when it is disabled during a change.
 */
export function Switch({ checked, onChange, label, disabled, size = 'md' }: SwitchProps) {
  return (
    <PlainButton
      role="switch"
      className={classes('ui-switch', `ui-switch-${size}`, checked && 'is-on')}
      aria-checked={checked}
      aria-label={label}
      disabled={disabled}
      onClick={() => onChange(!checked)}
    >
      <span className="ui-switch-thumb" />
    </PlainButton>
  )
}

interface SliderProps {
  value: number
  onChange: (value: number) => void
  label: string
  min?: number
  max?: number
  step?: number
  /**
   * Its text is both shown beside the slider and read out in place of the bare number.
   */
  format?: (value: number) => string
}

export function Slider({
  value,
  onChange,
  label,
  min = 0,
  max = 100,
  step = 1,
  format = String,
}: SliderProps) {
  // The share of the track left of the thumb, for the stylesheet: 30 between 20 and 60 gives 25%.
  // `max` must be greater than `min`, or the division has no usable result.
  const fill = { '--ui-slider-fill': `${((value - min) / (max - min)) * 100}%` } as CSSProperties
  return (
    <div className="ui-slider" style={fill}>
      <input
        type="range"
        aria-label={label}
        aria-valuetext={format(value)}
        min={min}
        max={max}
        step={step}
        value={value}
        onChange={(event) => onChange(event.target.valueAsNumber)}
      />
      <output className="ui-slider-value">{format(value)}</output>
    </div>
  )
}

interface SegmentedControlProps<Value extends string> extends RadioGroupProps<Value> {
  size?: 'sm' | 'md'
}

/** A few short choices side by side. The arrow keys choose, as in every radio group. */
export function SegmentedControl<Value extends string>({
  label,
  value,
  options,
  onChange,
  size = 'md',
}: SegmentedControlProps<Value>) {
  // Arrow keys move through this list, so they pass over disabled options.
  const enabled = options.filter((option) => !option.disabled)
  // -1 when nothing is chosen or the chosen option is disabled; the first enabled option then
  // takes the tab stop, so the group can still be reached by keyboard.
  const chosen = enabled.findIndex((option) => option.value === value)
  const stepWithArrows = (event: KeyboardEvent<HTMLElement>) => {
    // A key that doesn't move gives no index; -1 then finds no option and the handler leaves
    // without a change.
    const next = enabled[indexAfterKey(event, chosen, enabled.length, { axis: 'both', wrap: true }) ?? -1]
    if (!next) return
    onChange(next.value)
    // The position comes from `options`, since disabled ones have buttons too: with A, disabled B
    // and C, C is at 1 among the enabled but is button 2. This needs one button per option, so
    // icons must not contain any.
    event.currentTarget.querySelectorAll('button')[options.indexOf(next)]!.focus()
  }
  return (
    <div
      className={classes('ui-segmented', `ui-segmented-${size}`)}
      role="radiogroup"
      aria-label={label}
      tabIndex={-1}
      onKeyDown={stepWithArrows}
    >
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          role="radio"
          className={classes(option.value === value && 'is-selected')}
          aria-checked={option.value === value}
          disabled={option.disabled}
          tabIndex={option === enabled[Math.max(chosen, 0)] ? 0 : -1}
          onClick={() => onChange(option.value)}
        >
          {option.icon}
          {option.label}
        </button>
      ))}
    </div>
  )
}

interface FilterChipsProps<Value extends string> {
  label: string
  /**
   * A count of 0 is shown; only an undefined one is left out.
   */
  options: readonly { value: Value; label: string; count?: number }[]
  value: readonly Value[]
  onChange: (value: Value[]) => void
}

/** Several may be on; they stand in the order in which they were chosen. */
export function FilterChips<Value extends string>({
  label,
  options,
  value,
  onChange,
}: FilterChipsProps<Value>) {
  // Builds a new array and leaves the given one alone. With a and b on, pressing a gives b;
  // pressing it again gives b, a.
  const toggle = (pressed: Value) =>
    onChange(value.includes(pressed) ? value.filter((chosen) => chosen !== pressed) : [...value, pressed])
  return (
    <div className="ui-filter-chips" role="group" aria-label={label}>
      {options.map((option) => {
        const on = value.includes(option.value)
        return (
          <button
            key={option.value}
            type="button"
            className={classes('ui-filter-chip', on && 'is-on')}
            aria-pressed={on}
            onClick={() => toggle(option.value)}
          >
            {option.label}
            {option.count !== undefined && <span className="ui-filter-count">{option.count}</span>}
          </button>
        )
      })}
    </div>
  )
}
