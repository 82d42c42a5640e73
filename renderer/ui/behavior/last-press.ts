let isByMouse = false

/** Notes for `isMouseInUse` what the person presses. */
export function notePresses() {
  document.addEventListener('pointerdown', () => (isByMouse = true), { capture: true })
  document.addEventListener('keydown', () => (isByMouse = false), { capture: true })
}

/**
 * Whether the last press was by mouse, not by a key. `:focus-visible` doesn't tell: since buttons leave the focus where it
 * is, the browser takes what a script focuses after a click for a move of the keys.
 */
export function isMouseInUse(): boolean {
  return isByMouse
}
