let isByMouse = false

/** Letters tell nothing: who opens a project by mouse may write before it has loaded. */
const MOVING_KEYS = /^(Enter|Tab|Escape| |Arrow\w+)$/

/** Notes for `isMouseInUse` what the person presses. */
export function notePresses() {
  document.addEventListener('pointerdown', () => (isByMouse = true), { capture: true })
  const pressKey = ({ key }: KeyboardEvent) => {
    if (MOVING_KEYS.test(key)) isByMouse = false
  }
  document.addEventListener('keydown', pressKey, { capture: true })
}

/**
 * Whether the last press was by mouse, not by a key. `:focus-visible` doesn't tell: since buttons leave the focus where it
 * is, the browser takes what a script focuses after a click for a move of the keys.
 */
export function isMouseInUse(): boolean {
  return isByMouse
}
