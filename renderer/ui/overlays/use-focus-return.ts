import { useRef } from 'react'
import { focusRestorer } from './modal-focus.ts'
import type { ElementRef } from './placement.ts'

const WRITING = 'input, textarea, [contenteditable]'

/**
 * For a button that opens a panel. Who presses it while writing goes on with the next letter, not with the button, which a
 * space would press again. Opened by a key, the panel gives the focus back to the button.
 */
export function useFocusReturn(button: ElementRef) {
  const restore = useRef<() => void>(undefined)
  return {
    /** For the button. */
    opener: {
      onMouseDown: () => {
        restore.current = document.activeElement?.matches(WRITING) ? focusRestorer() : undefined
      },
      onKeyDown: () => {
        restore.current = undefined
      },
    },
    returnFocus: () => {
      if (restore.current) restore.current()
      else button.current?.focus({ preventScroll: true })
    },
  }
}
