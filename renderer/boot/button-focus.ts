import { focusRestorer } from '../ui/overlays/modal-focus.ts'

/**
 * Leaves the focus where the person writes, draws or plays when they press a button by mouse. With the focus in the
 * button, the next letters would be lost, and the next Space would press it again. Only a list of choices takes it, for
 * the keys that choose.
 */
export function keepFocusFromButtons() {
  let restoreFocus: (() => void) | undefined
  const listen = { capture: true } // the canvas stops these events
  document.addEventListener(
    'mousedown',
    (event) => {
      restoreFocus = undefined
      const button = (event.target as Element).closest('button:not([role="combobox"])')
      // What can be dragged isn't any more after `preventDefault`.
      if (button?.closest('[draggable="true"]')) restoreFocus = focusRestorer()
      else if (button) event.preventDefault()
    },
    listen,
  )
  document.addEventListener(
    'click',
    ({ detail }) => {
      if (detail > 0) restoreFocus?.()
      restoreFocus = undefined
    },
    listen,
  )
}
