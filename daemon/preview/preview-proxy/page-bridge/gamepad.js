/**
 * Translates the state of a standard gamepad into synthetic keydown and keyup events, one
 * animation frame at a time. `use` stores a map and starts the frame loop; a frame compares the
 * keys that the map wants with the `held` set and dispatches only the differences. The loop, the
 * modifier flags and the release handlers share `held`, so its changes go through `change`. Once
 * the page itself calls `navigator.getGamepads`, the loop presses nothing more, whatever map comes
 * later.
 */
const KEY_CODES = {
  Space: 32,
  Enter: 13,
  Escape: 27,
  Tab: 9,
  Backspace: 8,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  ShiftLeft: 16,
  ShiftRight: 16,
  ControlLeft: 17,
  ControlRight: 17,
  AltLeft: 18,
  AltRight: 18,
}
const MODIFIER = /^(Shift|Control|Alt)/

/** Presses keys for a gamepad, in games that know only the keyboard. */
export function createGamepadKeys() {
  if (!navigator.getGamepads) return { use() {} }
  // Bound before the replacement below, so that polling doesn't count as the game reading the
  // gamepad.
  const readGamepads = navigator.getGamepads.bind(navigator)
  const held = new Set()
  let map = null
  let frame
  let gameReadsGamepad = false

  navigator.getGamepads = () => {
    if (!gameReadsGamepad) {
      gameReadsGamepad = true
      releaseAll()
      if (map) console.info('Brivalto: this game reads the gamepad itself, so the input map is off.')
    }
    return readGamepads()
  }

  const poll = () => {
    frame = undefined
    if (!map || gameReadsGamepad) return
    const wanted = document.hasFocus() ? pressedKeys(map, readGamepads()) : []
    for (const code of held) if (!wanted.includes(code)) change(code, false)
    const isModifier = (code) => MODIFIER.test(code)
    // Modifiers go down first: when ShiftLeft and KeyA start in one frame, the event for KeyA
    // already has `shiftKey` true.
    for (const code of [...wanted.filter(isModifier), ...wanted.filter((code) => !isModifier(code))])
      if (!held.has(code)) change(code, true)
    frame = requestAnimationFrame(poll)
  }

  const change = (code, isDown) => {
    if (isDown) held.add(code)
    else held.delete(code)
    const isHeld = (name) => [...held].some((key) => key.startsWith(name))
    const event = new KeyboardEvent(isDown ? 'keydown' : 'keyup', {
      code,
      key: keyOf(code),
      location: locationOf(code),
      shiftKey: isHeld('Shift'),
      ctrlKey: isHeld('Control'),
      altKey: isHeld('Alt'),
      bubbles: true,
      cancelable: true,
      composed: true,
    })
    const keyCode = { get: () => keyCodeOf(code) } // the constructor leaves both at 0
    Object.defineProperties(event, { keyCode, which: keyCode })
    const target = document.activeElement ?? document.body ?? document.documentElement
    target.dispatchEvent(event)
  }

  const releaseAll = () => {
    for (const code of held) change(code, false)
  }
  addEventListener('blur', releaseAll)
  addEventListener('gamepaddisconnected', releaseAll)

  return {
    use(newMap) {
      releaseAll()
      map = newMap
      if (map) frame ??= requestAnimationFrame(poll)
    },
  }
}

function pressedKeys({ buttons, axes, deadZone }, gamepads) {
  const pad = [...gamepads].find((item) => item?.connected && item.mapping === 'standard')
  if (!pad) return []
  // An axis entry is [axis, direction, code]. With direction -1 and a dead zone of 0.5, a reading
  // of -0.8 gives 0.8 and presses the key; a reading of 0.8 gives -0.8 and doesn't.
  return [
    ...buttons.filter(([index]) => pad.buttons[index]?.pressed).map(([, code]) => code),
    ...axes
      .filter(([axis, direction]) => (pad.axes[axis] ?? 0) * direction > deadZone)
      .map(([, , code]) => code),
  ]
}

function keyOf(code) {
  if (code === 'Space') return ' '
  if (/^(?:Key|Digit)/.test(code)) return code.at(-1).toLowerCase()
  return code.startsWith('Arrow') ? code : code.replace(/(?:Left|Right)$/, '')
}

function locationOf(code) {
  if (!MODIFIER.test(code)) return 0
  return code.endsWith('Left') ? 1 : 2
}

function keyCodeOf(code) {
  if (/^(?:Key|Digit)/.test(code)) return code.charCodeAt(code.length - 1)
  // A code outside the table is read as a function key: F5 gives 111 + 5 = 116.
  return KEY_CODES[code] ?? 111 + Number(code.slice(1))
}
