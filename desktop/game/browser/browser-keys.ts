import type { KeyPress } from '../../platform/window.ts'

export type BrowserKey = 'reload' | 'back' | 'forward' | 'focus-address' | 'new-tab' | 'close-tab'

const WITH_COMMAND = new Map<string, BrowserKey>([
  ['r', 'reload'],
  ['l', 'focus-address'],
  ['t', 'new-tab'],
  ['w', 'close-tab'],
  ['[', 'back'],
  [']', 'forward'],
])
const WITH_ALT = new Map<string, BrowserKey>([
  ['arrowleft', 'back'],
  ['arrowright', 'forward'],
])

/** `undefined` for a key that belongs to the page. */
export function browserKey(press: KeyPress, os: NodeJS.Platform): BrowserKey | undefined {
  const { alt, shift } = press
  const key = press.key.toLowerCase()
  if (os === 'darwin' ? press.meta : press.control) return alt || shift ? undefined : WITH_COMMAND.get(key)
  if (!alt) return key === 'f5' ? 'reload' : undefined
  // On macOS, Alt with an arrow moves the caret by a word.
  return shift || os === 'darwin' ? undefined : WITH_ALT.get(key)
}
