import { notePresses } from '../ui/behavior/last-press.ts'

/**
 * Leaves the focus where the person writes, draws or plays when they press a button by mouse. With the focus in the
 * button, the next letters would be lost, and the next Space would press it again.
 */
export function keepFocusFromButtons() {
  const press = (event: MouseEvent) => {
    const button = (event.target as Element).closest('button, summary')
    // A list of choices needs the keys that choose, and a tab that can be dragged needs the whole press.
    if (button && !button.closest('[role="combobox"], [draggable="true"]')) event.preventDefault()
  }
  const pressDisabled = (event: PointerEvent) => {
    if ((event.target as Element).closest('button:disabled')) event.preventDefault()
  }
  const listen = { capture: true } // the canvas stops the event
  document.addEventListener('mousedown', press, listen)
  // The browser sends no `mousedown` to a disabled button, but drops the focus all the same.
  document.addEventListener('pointerdown', pressDisabled, listen)
  notePresses()
}
