/*
 * Translates a gamepad map written with names into one made of indices, which a page can compare
 * directly with the buttons and axes that the browser reports. compileInputMap does the
 * translation without judging keys or dead zone; isGamepadKeyMap checks a compiled map of unknown
 * origin. Both rest on the order of GAMEPAD_BUTTONS and GAMEPAD_STICKS, so reordering either one
 * changes what each index means.
 */
import { isRecord } from '#shared/core/record.ts'

/** By their index in the standard gamepad mapping. */
export const GAMEPAD_BUTTONS = [
  'a',
  'b',
  'x',
  'y',
  'leftBumper',
  'rightBumper',
  'leftTrigger',
  'rightTrigger',
  'back',
  'start',
  'leftStick',
  'rightStick',
  'up',
  'down',
  'left',
  'right',
  'home',
] as const
export type GamepadButtonName = (typeof GAMEPAD_BUTTONS)[number]

/** The left one has the axes 0 and 1, the right one 2 and 3. */
export const GAMEPAD_STICKS = ['left', 'right'] as const
export const STICK_DIRECTIONS = ['up', 'down', 'left', 'right'] as const
export type StickDirection = (typeof STICK_DIRECTIONS)[number]

/** The keys that a map may press, as a key event's `code`. */
export const KEY_CODE_PATTERN =
  '^(?:Key[A-Z]|Digit[0-9]|Arrow(?:Up|Down|Left|Right)|Space|Enter|Escape|Tab|Backspace|(?:Shift|Control|Alt)(?:Left|Right)|F(?:[1-9]|1[0-2]))$'
const keyCode = new RegExp(KEY_CODE_PATTERN)

export const DEFAULT_DEAD_ZONE = 0.5

/** How a plugin's manifest turns a gamepad into keys. */
export interface InputMap {
  buttons?: Partial<Record<GamepadButtonName, string>>
  sticks?: Partial<Record<(typeof GAMEPAD_STICKS)[number], Partial<Record<StickDirection, string>>>>
  deadZone?: number
}

/** The map as a page runs it. */
export interface GamepadKeyMap {
  /** Button index and key. */
  buttons: [number, string][]
  /** Axis, direction and key. */
  axes: [number, 1 | -1, string][]
  deadZone: number
}

/**
 * Walks the known names, not the given ones, so the result is ordered by index and a name that
 * isn't known is left out.
 */
export function compileInputMap({
  buttons = {},
  sticks = {},
  deadZone = DEFAULT_DEAD_ZONE,
}: InputMap): GamepadKeyMap {
  return {
    buttons: GAMEPAD_BUTTONS.flatMap((name, index) => {
      const code = buttons[name]
      return code === undefined ? [] : [[index, code] as [number, string]]
    }),
    axes: GAMEPAD_STICKS.flatMap((stick, index) => {
      // Each stick owns two neighbouring axes, horizontal first: the right stick has index 1 and
      // so gets 2 and 3.
      const [x, y] = [index * 2, index * 2 + 1]
      const { left, right, up, down } = sticks[stick] ?? {}
      // Left and up are the negative ends of their axes, so a left stick with up as KeyW becomes
      // 1, -1, KeyW.
      const axes: [number, 1 | -1, string | undefined][] = [
        [x, -1, left],
        [x, 1, right],
        [y, -1, up],
        [y, 1, down],
      ]
      return axes.filter((axis): axis is [number, 1 | -1, string] => axis[2] !== undefined)
    }),
    deadZone,
  }
}

export function isGamepadKeyMap(value: unknown): value is GamepadKeyMap {
  if (!isRecord(value)) return false
  const { buttons, axes, deadZone } = value
  // Four axes with two directions each make at most 8 entries. A NaN dead zone is a number too,
  // but fails both comparisons.
  return (
    isListOf(buttons, GAMEPAD_BUTTONS.length, isButton) &&
    isListOf(axes, 8, isAxis) &&
    typeof deadZone === 'number' &&
    deadZone >= 0.1 &&
    deadZone <= 0.9
  )
}

function isButton(item: unknown[]) {
  return item.length === 2 && isIndex(item[0], GAMEPAD_BUTTONS.length) && isKeyCode(item[1])
}

function isAxis(item: unknown[]) {
  return item.length === 3 && isIndex(item[0], 4) && (item[1] === 1 || item[1] === -1) && isKeyCode(item[2])
}

function isListOf(value: unknown, max: number, check: (item: unknown[]) => boolean) {
  return (
    Array.isArray(value) && value.length <= max && value.every((item) => Array.isArray(item) && check(item))
  )
}

/**
 * Number.isInteger is false for strings, so '3' is refused; the Number calls only satisfy the type
 * checker.
 */
function isIndex(value: unknown, end: number) {
  return Number.isInteger(value) && Number(value) >= 0 && Number(value) < end
}

function isKeyCode(value: unknown) {
  return typeof value === 'string' && keyCode.test(value)
}
