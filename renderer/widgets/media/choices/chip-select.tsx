import { useRef, useState, type ReactNode } from 'react'
import { t } from '../../../i18n/translate.ts'
import { ChevronDownIcon } from '../../../ui/icons/icon-set.tsx'
import { PlainButton } from '../../../ui/kit/button.tsx'
import { classes } from '../../../ui/kit/classes.ts'
import { Popover } from '../../../ui/overlays/popover.tsx'
import { useFocusReturn } from '../../../ui/overlays/use-focus-return.ts'
import type { ChipNote } from '../media-choices.ts'
import { ChipMenu } from './chip-menu.tsx'
import './chip-select.css'
import './texts.ts'

export interface ChipOption {
  value: string
  label: string
  /** On the chip, where there is less room. */
  shortLabel?: string
  /** The heading that the option stands under. */
  group?: string
  description?: string
  mark?: ReactNode
}

export interface ChipSelectProps {
  /** What is chosen here. */
  label: string
  value: string
  options: readonly ChipOption[]
  onChange: (value: string) => void
  placeholder?: string
  disabled?: boolean
  wide?: boolean
  /** On the chip while the chosen option has no mark. */
  icon?: ReactNode
  /** What is missing from a group, such as a provider without a key. */
  notes?: readonly ChipNote[]
  /** A button at the foot of the menu. */
  action?: { label: string; onSelect: () => void; icon?: ReactNode }
  /** A small button beside every option. */
  optionAction?: {
    label: (option: ChipOption) => string
    onSelect: (value: string, button: DOMRect) => void
    icon: ReactNode
  }
}

/** A small chip that shows a choice and opens a menu of the others. */
export function ChipSelect(props: ChipSelectProps) {
  const {
    label,
    value,
    options,
    onChange,
    placeholder,
    disabled = false,
    wide = false,
    icon,
    notes,
    action,
  } = props
  const chip = useRef<HTMLButtonElement>(null)
  const [open, setOpen] = useState(false)
  const returnFocus = useFocusReturn(chip, open)
  const chosen = options.find((option) => option.value === value)
  const text = chosen?.shortLabel ?? chosen?.label ?? placeholder ?? t('chipSelect.select')
  const name = chosen?.label ?? text

  const close = () => {
    setOpen(false)
    returnFocus()
  }
  const pick = (picked: string) => {
    close()
    if (picked !== value) onChange(picked)
  }
  return (
    <>
      <PlainButton
        ref={chip}
        className={classes('canvas-chip', wide && 'is-wide')}
        title={`${label}: ${chosen?.group ? `${chosen.group} · ` : ''}${name}`}
        aria-label={`${label}: ${name}`}
        aria-haspopup={props.optionAction ? 'menu' : 'listbox'}
        aria-expanded={open}
        disabled={disabled || (options.length === 0 && !notes?.length && !action)}
        onClick={() => setOpen(!open)}
      >
        {chosen?.mark ?? icon}
        <span>{text}</span>
        <ChevronDownIcon size="xs" />
      </PlainButton>
      <Popover
        open={open}
        onClose={() => setOpen(false)}
        anchor={chip}
        matchWidth
        className="canvas-chip-menu nodrag nowheel nokey"
        label={label}
      >
        <ChipMenu {...props} onPick={pick} onClose={close} />
      </Popover>
    </>
  )
}
