/*
 * Lets the user choose a file through a styled button instead of the browser's own file input.
 * PickerField only draws the label, button and chosen name; FilePickerField adds a hidden input,
 * which the button clicks and whose change event passes the file to the parent.
 */
import { useId, useRef } from 'react'
import { Button } from './button.tsx'
import { classes } from './classes.ts'

interface PickerFieldProps {
  label: string
  chooseLabel: string
  emptyLabel: string
  /** The name or path of what is chosen. */
  chosen: string | undefined
  disabled?: boolean
  onChoose: () => void
}

/** A button that opens a chooser of the system, beside what was chosen. */
export function PickerField({
  label,
  chooseLabel,
  emptyLabel,
  chosen,
  disabled,
  onChoose,
}: PickerFieldProps) {
  // Ties the group to its visible label, so that screen readers can name what the button belongs
  // to.
  const id = useId()
  return (
    <div className="ui-field" role="group" aria-labelledby={id}>
      <span id={id} className="ui-field-label">
        {label}
      </span>
      <div className="ui-picker">
        <Button disabled={disabled} onClick={onChoose}>
          {chooseLabel}
        </Button>
        <span className={classes('ui-picker-chosen', !chosen && 'is-empty')} title={chosen}>
          {chosen || emptyLabel}
        </span>
      </div>
    </div>
  )
}

interface FilePickerFieldProps extends Omit<PickerFieldProps, 'chosen' | 'onChoose'> {
  /**
   * The shown name comes from this prop, since the input is emptied after each choice.
   */
  file: File | undefined
  accept: string
  onChange: (file: File | undefined) => void
}

export function FilePickerField({ file, accept, onChange, ...field }: FilePickerFieldProps) {
  const input = useRef<HTMLInputElement>(null)
  return (
    <>
      <PickerField {...field} chosen={file?.name} onChoose={() => input.current!.click()} />
      <input
        ref={input}
        type="file"
        hidden
        accept={accept}
        aria-label={field.label}
        onChange={({ currentTarget }) => {
          // Must run before the reset, which also empties the input's file list.
          onChange(currentTarget.files?.[0])
          currentTarget.value = '' // so that the same file can be chosen again
        }}
      />
    </>
  )
}
