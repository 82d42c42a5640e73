import { useState, type FocusEvent, type FocusEventHandler } from 'react'

interface SwitchedOff<Control> {
  disabled?: boolean
  onFocus?: FocusEventHandler<Control>
  onBlur?: FocusEventHandler<Control>
}

/**
 * Keeps the focus in what is switched off for the time of its work, where the browser would drop it to the page. Until
 * the focus leaves by itself, the control `isHeld`: it is enabled, and must ignore what is done to it.
 */
export function useHeldFocus<Control extends Element>({
  disabled = false,
  onFocus,
  onBlur,
}: SwitchedOff<Control>) {
  const [focused, setFocused] = useState(false)
  const isHeld = disabled && focused
  const attributes = {
    disabled: disabled && !focused,
    ...(isHeld && { 'aria-disabled': true }),
    onFocus: (event: FocusEvent<Control>) => {
      setFocused(event.currentTarget.contains(event.target)) // React also reports the focus of dialogs opened inside
      onFocus?.(event)
    },
    onBlur: (event: FocusEvent<Control>) => {
      // Also reported when the whole window loses the focus, which then comes back to the control.
      setFocused(event.currentTarget.contains(event.relatedTarget ?? document.activeElement))
      onBlur?.(event)
    },
  }
  return { isHeld, attributes }
}
