const MAX_KEY_LENGTH = 40
const INVALID_KEY = 'Invalid playtest key'
const SHIFT = 8
const [LEFT, RIGHT, NUMPAD] = [1, 2, 3]

/** The fields of the DevTools protocol's key event. */
export interface KeyEvent {
  key: string
  code: string
  windowsVirtualKeyCode: number
  text?: string
  modifiers?: number
  location?: number
}

/** The keys of a US keyboard: code, key code, what each types, and what it types with Shift. */
const PUNCTUATION: [string, number, string, string][] = [
  ['Semicolon', 186, ';', ':'],
  ['Equal', 187, '=', '+'],
  ['Comma', 188, ',', '<'],
  ['Minus', 189, '-', '_'],
  ['Period', 190, '.', '>'],
  ['Slash', 191, '/', '?'],
  ['Backquote', 192, '`', '~'],
  ['BracketLeft', 219, '[', '{'],
  ['Backslash', 220, '\\', '|'],
  ['BracketRight', 221, ']', '}'],
  ['Quote', 222, "'", '"'],
]
const NAMED = {
  Backspace: 8,
  Tab: 9,
  Pause: 19,
  CapsLock: 20,
  NumLock: 144,
  ScrollLock: 145,
  PrintScreen: 44,
  Escape: 27,
  PageUp: 33,
  PageDown: 34,
  End: 35,
  Home: 36,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  Insert: 45,
  Delete: 46,
  ContextMenu: 93,
}
/** Key code, and the key's bit among an event's modifiers. */
const MODIFIERS = { Shift: [16, SHIFT], Control: [17, 2], Alt: [18, 1], Meta: [91, 4] } as const
const OPERATORS = {
  Multiply: [106, '*'],
  Add: [107, '+'],
  Subtract: [109, '-'],
  Decimal: [110, '.'],
  Divide: [111, '/'],
} as const
const ALIASES: Record<string, string> = {
  '\n': 'enter',
  '\r': 'enter',
  '\t': 'tab',
  return: 'enter',
  esc: 'escape',
  ctrl: 'control',
  spacebar: 'space',
  left: 'arrowleft',
  up: 'arrowup',
  right: 'arrowright',
  down: 'arrowdown',
}

/**
 * What a US keyboard sends for a character, a key's name or its code: "w" and "KeyW" give the same event. Games read
 * `key`, `code` or `keyCode`, and the browser acts on Enter and Backspace only when their key code is there.
 */
export function keyboardEvent(key: string): KeyEvent {
  if (!key || key.length > MAX_KEY_LENGTH) throw new Error(INVALID_KEY)
  const lowerCase = key.toLowerCase()
  const name = Object.hasOwn(ALIASES, lowerCase) ? ALIASES[lowerCase] : lowerCase
  const known =
    KEYS.find((event) => event.key === key) ??
    KEYS.find((event) => [event.code, event.key].some((word) => word.toLowerCase() === name))
  if (known) return known
  if (/^.$/u.test(key)) return { key, code: '', windowsVirtualKeyCode: 0, text: key }
  // An unknown name or a combination such as "Shift+W" would reach the page as a key that nothing reads.
  throw new Error(`${INVALID_KEY} "${key}": name one key, such as "w", "Space", "Enter" or "ArrowLeft"`)
}

const numbers = (count: number) => [...Array(count).keys()]
const named = (key: string, code: string, windowsVirtualKeyCode: number): KeyEvent => ({
  key,
  code,
  windowsVirtualKeyCode,
})
const typed = (key: string, code: string, keyCode: number): KeyEvent => ({
  ...named(key, code, keyCode),
  text: key,
})
const withShift = (code: string, keyCode: number, plain: string, shifted: string) => [
  typed(plain, code, keyCode),
  { ...typed(shifted, code, keyCode), modifiers: SHIFT },
]

/** The first match counts, so the main keys stand before the numeric pad. */
const KEYS: KeyEvent[] = [
  ...numbers(26).flatMap((index) => {
    const letter = String.fromCharCode(65 + index)
    return withShift(`Key${letter}`, 65 + index, letter.toLowerCase(), letter)
  }),
  ...numbers(10).flatMap((digit) =>
    withShift(`Digit${digit}`, 48 + digit, String(digit), ')!@#$%^&*('[digit]!),
  ),
  ...PUNCTUATION.flatMap((row) => withShift(...row)),
  typed(' ', 'Space', 32),
  { ...named('Enter', 'Enter', 13), text: '\r' },
  ...Object.entries(NAMED).map(([name, keyCode]) => named(name, name, keyCode)),
  ...numbers(12).map((index) => named(`F${index + 1}`, `F${index + 1}`, 112 + index)),
  ...Object.entries(MODIFIERS).flatMap(([name, [keyCode, modifiers]]) => [
    { ...named(name, `${name}Left`, keyCode), modifiers, location: LEFT },
    { ...named(name, `${name}Right`, keyCode), modifiers, location: RIGHT },
  ]),
  ...[
    ...numbers(10).map((digit) => typed(String(digit), `Numpad${digit}`, 96 + digit)),
    ...Object.entries(OPERATORS).map(([name, [keyCode, key]]) => typed(key, `Numpad${name}`, keyCode)),
    { ...named('Enter', 'NumpadEnter', 13), text: '\r' },
  ].map((event) => ({ ...event, location: NUMPAD })),
]
