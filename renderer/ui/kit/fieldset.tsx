import { useState, type ComponentProps, type KeyboardEvent, type SyntheticEvent } from 'react'

/**
 * Switches its controls off together. While one of them has the focus, they only ignore what is done to them: the
 * browser would otherwise drop the focus to the page.
 */
export function Fieldset({ disabled = false, ...rest }: ComponentProps<'fieldset'>) {
  const [focused, setFocused] = useState(false)
  const isHeld = disabled && focused
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- it only watches its controls
    <fieldset
      {...rest}
      {...(isHeld && HELD)}
      disabled={disabled && !focused}
      onFocus={({ currentTarget, target }) => setFocused(currentTarget.contains(target))}
      onBlur={({ currentTarget, relatedTarget }) => {
        // Also reported when the whole window loses the focus, which then comes back to the control.
        setFocused(currentTarget.contains(relatedTarget ?? document.activeElement))
      }}
    />
  )
}

/** What a disabled fieldset switches off. Links and what can be unfolded go on working. */
const CONTROLS = 'button, input, select, textarea, label'
const ACTING_KEYS = /^(?:.|Enter|Backspace|Delete|Arrow\w+|Home|End|Page\w+)$/u

const HELD = {
  'aria-disabled': true,
  onClickCapture: ignore,
  onChangeCapture: (event: SyntheticEvent) => event.stopPropagation(), // React then puts the old value back
  onKeyDownCapture: (event: KeyboardEvent) => {
    if (ACTING_KEYS.test(event.key) && !event.ctrlKey && !event.metaKey) ignore(event)
  },
}

function ignore(event: SyntheticEvent) {
  const control = (event.target as Element).closest(CONTROLS)
  if (!event.currentTarget.contains(control)) return // in a dialog that one of the controls has opened
  event.preventDefault()
  event.stopPropagation()
}
