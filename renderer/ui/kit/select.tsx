import { useId, useRef, useState, type KeyboardEvent } from 'react'
import { t } from '../../i18n/translate.ts'
import { indexAfterKey, useActiveOptionInView } from '../behavior/arrow-keys.ts'
import { isComposingKey } from '../behavior/key-presses.ts'
import { CheckIcon, ChevronDownIcon } from '../icons/icon-set.tsx'
import { Popover } from '../overlays/popover.tsx'
import { PlainButton } from './button.tsx'
import type { Option } from './choices.tsx'
import { classes } from './classes.ts'
import './texts.ts'

interface SelectProps<Value extends string> {
  value: Value | undefined
  options: readonly Option<Value>[]
  onChange: (value: Value) => void
  label: string
  placeholder?: string
  size?: 'sm' | 'md'
  id?: string
  name?: string
  disabled?: boolean
}

export function Select<Value extends string>({
  value,
  options,
  onChange,
  label,
  placeholder = t('ui.selectPlaceholder'),
  size = 'md',
  id,
  name,
  disabled = false,
}: SelectProps<Value>) {
  const trigger = useRef<HTMLButtonElement>(null)
  const listId = useId()
  const [open, setOpen] = useState(false)
  const chosen = options.findIndex((option) => option.value === value)
  const choose = (index: number) => {
    onChange(options[index]!.value)
    setOpen(false)
    trigger.current!.focus()
  }
  const { active, setActive, onKeyDown } = useListNavigation(options, choose)
  const findTyped = useTypedLabel(options)
  const show = () => {
    setActive(chosen)
    setOpen(true)
  }
  const handleKey = (event: KeyboardEvent) => {
    if (event.key === 'Tab') return setOpen(false) // Tab moves the focus on and closes the list
    const typed = findTyped(event, open ? active : chosen)
    if (typed !== undefined) {
      event.preventDefault()
      setActive(typed)
      return setOpen(true)
    }
    if (open) return onKeyDown(event)
    if (!['ArrowDown', 'ArrowUp', 'Enter'].includes(event.key)) return
    event.preventDefault()
    show()
  }
  const option = options[chosen]
  return (
    <>
      <PlainButton
        ref={trigger}
        id={id}
        name={name}
        role="combobox"
        className={classes('ui-select', `ui-select-${size}`)}
        aria-label={label}
        aria-haspopup="listbox"
        aria-expanded={open}
        aria-controls={open && options.length > 0 ? listId : undefined}
        aria-activedescendant={open && active >= 0 ? `${listId}-${active}` : undefined}
        disabled={disabled}
        onClick={() => (open ? setOpen(false) : show())}
        onKeyDown={handleKey}
      >
        {option?.icon}
        <span className={option ? 'ui-select-value' : 'ui-select-placeholder'}>
          {option?.label ?? placeholder}
        </span>
        <ChevronDownIcon size="xs" className="ui-select-caret" />
      </PlainButton>
      <Popover open={open} onClose={() => setOpen(false)} anchor={trigger} matchWidth label={label}>
        <OptionListbox
          id={listId}
          label={label}
          options={options}
          value={value}
          onPick={(picked) => choose(options.findIndex((candidate) => candidate.value === picked))}
          active={active}
          setActive={setActive}
        />
      </Popover>
    </>
  )
}

/** Keyboard choice in a list whose focus stays on its trigger. */
function useListNavigation(options: readonly { disabled?: boolean }[], pick: (index: number) => void) {
  const [active, setActive] = useState(-1)
  const onKeyDown = (event: KeyboardEvent) => {
    if (isComposingKey(event)) return
    const isDisabled = (index: number) => options[index]!.disabled === true
    const next = indexAfterKey(event, active, options.length, { homeAndEnd: true, isDisabled })
    if (next !== undefined) setActive(next)
    const option = options[active]
    if ((event.key === 'Enter' || event.key === ' ') && option && !option.disabled) {
      event.preventDefault()
      pick(active)
    }
  }
  return { active, setActive, onKeyDown }
}

const TYPING_PAUSE = 700

/** Finds the option that begins with what is typed. The same letter again goes on to the next one. */
function useTypedLabel(options: readonly Option[]) {
  const typed = useRef({ text: '', at: 0 })
  return ({ key, ctrlKey, metaKey, altKey, timeStamp }: KeyboardEvent, from: number): number | undefined => {
    if (key.length !== 1 || ctrlKey || metaKey || altKey) return undefined
    const before = timeStamp - typed.current.at < TYPING_PAUSE ? typed.current.text : ''
    if (key === ' ' && !before) return undefined // opens the list, or chooses

    const text = before + key.toLowerCase()
    typed.current = { text, at: timeStamp }
    const isRepeated = text === key.toLowerCase().repeat(text.length)
    const wanted = isRepeated ? text[0]! : text
    const fits = ({ label, disabled }: Option) => !disabled && label.toLowerCase().startsWith(wanted)
    const first = isRepeated ? from + 1 : from
    const after = options.findIndex((option, index) => index >= first && fits(option))
    const found = after === -1 ? options.findIndex(fits) : after
    return found === -1 ? undefined : found
  }
}

interface OptionListboxProps<Value extends string> {
  id: string
  label: string
  options: readonly Option<Value>[]
  value: Value | undefined
  onPick: (value: Value) => void
  active: number
  setActive: (index: number) => void
}

export function OptionListbox<Value extends string>({
  id,
  label,
  options,
  value,
  onPick,
  active,
  setActive,
}: OptionListboxProps<Value>) {
  useActiveOptionInView(id, active)
  if (options.length === 0) return <div className="ui-listbox-empty">{t('ui.noMatchingOptions')}</div>
  return (
    <div id={id} className="ui-listbox" role="listbox" aria-label={label}>
      {options.map((option, index) => (
        <button
          key={option.value}
          id={`${id}-${index}`}
          type="button"
          role="option"
          className={classes('ui-option', index === active && 'is-active')}
          aria-selected={option.value === value}
          disabled={option.disabled}
          tabIndex={-1}
          onClick={() => onPick(option.value)}
          onPointerMove={() => setActive(index)}
        >
          {option.icon && <span className="ui-option-icon">{option.icon}</span>}
          <span className="ui-option-text">
            {option.label}
            {option.description && <small>{option.description}</small>}
          </span>
          {option.value === value && <CheckIcon size="sm" className="ui-option-check" />}
        </button>
      ))}
    </div>
  )
}
