/*
 * Turns DOM events of the canvas and the textarea into input messages for the page. Pointer events
 * carry canvas coordinates, buttons and modifiers. Keys take one of two ways: plain ones are sent
 * as key events and stopped here, while composition, paste and zoom keep their default action, and
 * the text that results is picked up by the field's other listeners. The abort signal removes the
 * listeners, so the caller needs no other cleanup.
 */
import { MODIFIER_BITS, type ScreenInput, type ScreenMouse } from '#shared/desktop/browser-screen.ts'
import { isCommandKey } from '../../../ui/behavior/key-presses.ts'

type Send = (input: ScreenInput) => void

/**
 * Indexed by `MouseEvent.button`, which orders the buttons differently from the bits of `buttons`:
 * 1 is the middle button here, while bit 1 is the right one.
 */
const BUTTONS = ['left', 'middle', 'right', 'back', 'forward'] as const
/** In the order of the bits of `MouseEvent.buttons`. */
const HELD_BUTTONS = ['left', 'right', 'middle'] as const
const COMPOSING_KEY_CODE = 229
const ZOOM_KEYS = ['=', '+', '-', '0']

export function forwardPointer(canvas: HTMLElement, send: Send, signal: AbortSignal) {
  const forward = (event: MouseEvent, fields: Pick<ScreenMouse, 'type'> & Partial<ScreenMouse>) => {
    event.preventDefault()
    // Measured on each event, since the canvas may have moved. A press at clientX 340 on a canvas
    // whose left edge is at 300 gives x = 40.
    const { left, top } = canvas.getBoundingClientRect()
    const { clientX, clientY, buttons } = event
    send({
      type: 'mouse',
      event: { x: clientX - left, y: clientY - top, buttons, modifiers: modifiersOf(event), ...fields },
    })
  }
  const button = (type: ScreenMouse['type']) => (event: MouseEvent) =>
    forward(event, { type, button: BUTTONS[event.button], clickCount: event.detail })
  // Names one held button, the first whose bit is set. With `buttons` = 6, bit 0 is clear and bit
  // 1 is set, so the result is 'right' although the middle one is held too.
  const move = (event: MouseEvent) =>
    forward(event, {
      type: 'mouseMoved',
      button: HELD_BUTTONS.find((_, bit) => event.buttons & (1 << bit)) ?? 'none',
    })
  const wheel = (event: WheelEvent) =>
    forward(event, { type: 'mouseWheel', deltaX: event.deltaX, deltaY: event.deltaY })

  // A drag goes on outside the panel.
  canvas.addEventListener(
    'pointerdown',
    (event) => event.button !== 2 && canvas.setPointerCapture(event.pointerId),
    { signal },
  )
  canvas.addEventListener('mousedown', button('mousePressed'), { signal })
  canvas.addEventListener('mouseup', button('mouseReleased'), { signal })
  canvas.addEventListener('mousemove', move, { signal })
  // Leaving counts as a move, so the page learns that the pointer has gone to the edge or beyond.
  canvas.addEventListener('mouseleave', move, { signal })
  // `passive: false` is needed for `preventDefault` to work on wheel events.
  canvas.addEventListener('wheel', wheel, { signal, passive: false })
  canvas.addEventListener('contextmenu', (event) => event.preventDefault(), { signal })
}

/** `field` holds the focus in the page's stead: only a text field gets text composition and the clipboard. */
export function forwardKeys(field: HTMLTextAreaElement, send: Send, signal: AbortSignal) {
  const key = (type: 'keyDown' | 'keyUp') => (event: KeyboardEvent) => {
    // Returning before `preventDefault` is what lets the browser go on to fire the composition,
    // input or paste events handled below.
    if (staysHere(event)) return
    event.preventDefault()
    // Keeps keys meant for the page from triggering shortcuts of the application further up.
    event.stopPropagation()
    const { key, code, keyCode, location, repeat } = event
    const text = type === 'keyDown' ? typedText(event) : undefined
    send({
      type: 'key',
      event: {
        type,
        key,
        code,
        text,
        location,
        windowsVirtualKeyCode: keyCode,
        autoRepeat: repeat,
        modifiers: modifiersOf(event),
      },
    })
  }
  const insert = (text: string) => {
    // Emptied first, or the next input event would send the same text again.
    field.value = ''
    send({ type: text ? 'insert' : 'compose', text }) // composing nothing ends a composition that was cancelled
  }
  const paste = (event: ClipboardEvent) => {
    // Keeps the pasted text out of the field, where the input listener would send it a second
    // time.
    event.preventDefault()
    const data = event.clipboardData!
    send({ type: 'paste', text: data.getData('text/plain'), html: data.getData('text/html') })
  }
  field.addEventListener('keydown', key('keyDown'), { signal })
  field.addEventListener('keyup', key('keyUp'), { signal })
  field.addEventListener('compositionupdate', ({ data }) => send({ type: 'compose', text: data }), { signal })
  field.addEventListener('compositionend', ({ data }) => insert(data), { signal })
  // Text without a key of its own: an input method's punctuation, an emoji picker.
  field.addEventListener('input', (event) => !event.isComposing && field.value && insert(field.value), {
    signal,
  })
  field.addEventListener('paste', paste, { signal })
}

/** Keys that this window must act on: those of an input method, paste and zoom. */
function staysHere(event: KeyboardEvent) {
  const { key, isComposing, keyCode, ctrlKey, metaKey, altKey, shiftKey } = event
  if (isComposing || keyCode === COMPOSING_KEY_CODE || key === 'Dead') return true
  const isPaste = ((ctrlKey || metaKey) && !altKey && keyCode === 86) || (shiftKey && key === 'Insert')
  return isPaste || (isCommandKey(event) && ZOOM_KEYS.includes(key))
}

/**
 * Gives the text a key press types, or undefined when it types none. 'a' gives 'a', while 'Shift'
 * is longer than one character and gives undefined. Ctrl+C gives undefined as well, but '@' typed
 * with AltGr passes. The `u` flag counts a character outside the basic plane as one.
 */
function typedText({ key, ctrlKey, metaKey, altKey }: KeyboardEvent) {
  if (metaKey || (ctrlKey && !altKey)) return undefined // Windows reports AltGr as Control with Alt
  if (key === 'Enter') return '\r'
  return /^.$/u.test(key) ? key : undefined
}

/**
 * Combines the pressed modifiers into one bit mask; none pressed gives 0.
 */
function modifiersOf({ altKey, ctrlKey, metaKey, shiftKey }: KeyboardEvent | MouseEvent) {
  const { alt, control, meta, shift } = MODIFIER_BITS
  return (altKey ? alt : 0) | (ctrlKey ? control : 0) | (metaKey ? meta : 0) | (shiftKey ? shift : 0)
}
