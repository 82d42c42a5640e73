import { useId, type ComponentProps, type KeyboardEvent, type ReactNode } from 'react'
import { t } from '../../i18n/translate.ts'
import { isComposingKey } from '../behavior/key-presses.ts'
import { useHeldFocus } from '../behavior/use-held-focus.ts'
import { CloseIcon, SearchIcon } from '../icons/icon-set.tsx'
import { classes } from './classes.ts'
import './texts.ts'

const IGNORING = {
  readOnly: true,
  onKeyDown: (event: KeyboardEvent) => {
    if (event.key === 'Enter') event.preventDefault() // it would send the form
  },
}

interface TextInputProps extends Omit<ComponentProps<'input'>, 'size' | 'prefix'> {
  size?: 'sm' | 'md'
  prefix?: ReactNode
  suffix?: ReactNode
}

export function TextInput({ size = 'md', prefix, suffix, className, ...rest }: TextInputProps) {
  const { isHeld, attributes } = useHeldFocus(rest)
  return (
    <span className={classes('ui-input', `ui-input-${size}`, className)}>
      {prefix && <span className="ui-input-affix">{prefix}</span>}
      <input {...rest} {...attributes} {...(isHeld && IGNORING)} />
      {suffix && <span className="ui-input-affix">{suffix}</span>}
    </span>
  )
}

interface PathInputProps extends Omit<TextInputProps, 'onChange'> {
  onChange: (path: string) => void
}

/** For the path of a file or folder. "Copy as path" on Windows puts it in quotes. */
export function PathInput({ onChange, ...rest }: PathInputProps) {
  const take = (text: string) => onChange(text.replace(/^\s*"(.+)"\s*$/, '$1'))
  return <TextInput spellCheck={false} {...rest} onChange={({ target }) => take(target.value)} />
}

/** Without `autoComplete`, browsers write what stands in it to the profile in the clear, a pasted key too. */
export function TextArea({ className, ...rest }: ComponentProps<'textarea'>) {
  const { isHeld, attributes } = useHeldFocus(rest)
  return (
    <textarea
      className={classes('ui-textarea', className)}
      autoComplete="off"
      {...rest}
      {...attributes}
      {...(isHeld && IGNORING)}
    />
  )
}

interface FieldProps {
  label: ReactNode
  hint?: ReactNode
  error?: ReactNode
  inline?: boolean
  /** Draws the control and gives it these attributes. */
  children: (control: { id: string; 'aria-describedby'?: string; 'aria-invalid'?: true }) => ReactNode
}

export function Field({ label, hint, error, inline = false, children }: FieldProps) {
  const id = useId()
  const note = error || hint
  return (
    <div className={classes('ui-field', inline && 'ui-field-inline')}>
      <label className="ui-field-label" htmlFor={id}>
        {label}
      </label>
      <div className="ui-field-control">
        {children({
          id,
          'aria-describedby': note ? `${id}-note` : undefined,
          'aria-invalid': error ? true : undefined,
        })}
      </div>
      {note && (
        <span id={`${id}-note`} className={error ? 'ui-field-error' : 'ui-field-hint'}>
          {note}
        </span>
      )}
    </div>
  )
}

interface SearchInputProps {
  value: string
  onChange: (value: string) => void
  placeholder?: string
  label?: string
  size?: 'sm' | 'md'
  id?: string
  /** An open modal focuses this field first. */
  initialFocus?: boolean
}

export function SearchInput({
  value,
  onChange,
  placeholder = t('ui.search'),
  label = t('ui.search'),
  size = 'md',
  id,
  initialFocus = false,
}: SearchInputProps) {
  const clearOnEscape = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || !value || isComposingKey(event)) return
    event.stopPropagation() // only a second Escape closes the dialog around it
    onChange('')
  }
  return (
    <TextInput
      // A field of the type "search" also empties itself when Escape only closes the candidates of an input method.
      role="searchbox"
      id={id}
      size={size}
      value={value}
      placeholder={placeholder}
      aria-label={label}
      data-modal-initial-focus={initialFocus || undefined}
      onChange={(event) => onChange(event.target.value)}
      onKeyDown={clearOnEscape}
      prefix={<SearchIcon size="sm" />}
      suffix={
        value && (
          <button
            type="button"
            className="ui-input-clear"
            aria-label={t('common.clear')}
            onClick={({ currentTarget }) => {
              currentTarget.closest('.ui-input')!.querySelector('input')!.focus() // the button goes
              onChange('')
            }}
          >
            <CloseIcon size="xs" />
          </button>
        )
      }
    />
  )
}
