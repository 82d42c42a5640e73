import type { ComponentProps, KeyboardEvent, SyntheticEvent } from 'react'
import { useHeldFocus } from '../behavior/use-held-focus.ts'

/**
 * Switches its controls off together. While one of them has the focus, they only ignore what is done to them: the
 * browser would otherwise drop the focus to the page.
 */
export function Fieldset(props: ComponentProps<'fieldset'>) {
  const { isHeld, attributes } = useHeldFocus(props)
  return <fieldset {...props} {...attributes} {...(isHeld && IGNORING)} />
}

/** What a disabled fieldset switches off. Links and what can be unfolded go on working. */
const CONTROLS = 'button, input, select, textarea, label'
const ACTING_KEYS = /^(?:.|Enter|Backspace|Delete|Arrow\w+|Home|End|Page\w+)$/u

const IGNORING = {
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
