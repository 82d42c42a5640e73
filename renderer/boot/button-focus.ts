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
  document.addEventListener('mousedown', press, { capture: true }) // the canvas stops the event
}
