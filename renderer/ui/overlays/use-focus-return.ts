import { useRef } from 'react'
import { focusRestorer } from './modal-focus.ts'
import type { ElementRef } from './placement.ts'

const WRITING = 'input, textarea, [contenteditable]'
const PANEL = '.dock-panel'

/**
 * For a button that opens a panel. Who presses it while writing beside it goes on with the next letter, not with the
 * button, which a space would press again. Opened by a key, or from another dock panel, it gets the focus back.
 */
export function useFocusReturn(button: ElementRef) {
  const restore = useRef<() => void>(undefined)
  return {
    /** For the button. */
    opener: {
      onMouseDown: () => {
        const writing = document.activeElement?.closest(WRITING)
        const isBeside = writing?.closest(PANEL) === button.current!.closest(PANEL)
        restore.current = writing && isBeside ? focusRestorer() : undefined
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
