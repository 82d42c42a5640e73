/*
 * Tests the small pure functions behind a preview page: its address, gamepad map and colour
 * filter. The validators are tested by tables that lay one change over a valid value, so a failing
 * row points at a single rule.
 */
import { expect, test } from 'vitest'
import { colorMatrixValues, isPreviewColorFilter, type PreviewColorFilter } from './preview-filter.ts'
import { compileInputMap, isGamepadKeyMap } from './preview-input.ts'
import { previewPagePath, previewPageUrl } from './preview-page.ts'

test("a page's path leaves out what names its client", () => {
  // A fixed client makes the address predictable; without it a random UUID would be used.
  const url = previewPageUrl('http://127.0.0.1:4000/level?x=1#top', 'editor', 'c1')
  expect(url).toBe('http://127.0.0.1:4000/level?x=1&__brivalto_client=c1&__brivalto_view=editor#top')
  expect(previewPagePath(url)).toBe('/level?x=1#top')
  // The bare b must not become b=, as it would if the query were parsed and written again.
  expect(previewPagePath('/a?b&brivaltoPlaytest=1')).toBe('/a?b')
})

test('an input map names its axes', () => {
  // b is given before a, yet the result follows the button indices.
  expect(compileInputMap({ buttons: { b: 'KeyX', a: 'Space' }, sticks: { left: { up: 'KeyW' } } })).toEqual({
    buttons: [
      [0, 'Space'],
      [1, 'KeyX'],
    ],
    axes: [[1, -1, 'KeyW']],
    deadZone: 0.5,
  })
})

test.each([
  { change: {}, valid: true },
  { change: { deadZone: 0.05 }, valid: false },
  { change: { deadZone: 0.95 }, valid: false },
  { change: { axes: [[4, 1, 'KeyA']] }, valid: false },
  { change: { axes: [[0, 0, 'KeyA']] }, valid: false },
  { change: { buttons: [[0, 'KeyAB']] }, valid: false },
])('an input map with $change is valid: $valid', ({ change, valid }) => {
  // The base uses button 16 and axis 3, the highest valid indices, so axis 4 in the table is just
  // past the end.
  expect(isGamepadKeyMap({ buttons: [[16, 'F12']], axes: [[3, -1, 'KeyA']], deadZone: 0.5, ...change })).toBe(
    valid,
  )
})

const identity: PreviewColorFilter = {
  colorSpace: 'sRGB',
  matrix: [
    [1, 0, 0],
    [0, 1, 0],
    [0, 0, 1],
  ],
}

test.each([
  { change: {}, valid: true },
  { change: { colorSpace: 'display-p3' }, valid: false },
  { change: { matrix: identity.matrix.slice(1) }, valid: false },
  { change: { matrix: [[4.5, 0, 0], ...identity.matrix.slice(1)] }, valid: false },
  { change: { offset: [0, 1.5, 0] }, valid: false },
])('a colour filter with $change is valid: $valid', ({ change, valid }) => {
  expect(isPreviewColorFilter({ ...identity, ...change })).toBe(valid)
})

test('a filter without effect is the identity matrix', () => {
  // Four rows of five: red, green, blue, alpha and offset. The last row keeps alpha.
  expect(colorMatrixValues(identity)).toBe('1 0 0 0 0 0 1 0 0 0 0 0 1 0 0 0 0 0 1 0')
})
