/*
 * Pins down two pure helpers, each by a table of cases: the blank-frame verdict on pixel data and
 * the cleaning of titles for file names.
 */
import { expect, test } from 'vitest'
import { analyzeBitmap } from './capture-analysis.ts'
import { gameRecordingFileName } from './game-recording.ts'

test.each([
  { what: 'nothing', bytes: [], expected: { sampledPixels: 0, luminanceMean: 0, likelyBlank: true } },
  { what: 'one colour', bytes: [255, 0, 0, 255], expected: { luminanceMean: 54.213, likelyBlank: true } },
  {
    what: 'transparency',
    bytes: [9, 9, 9, 8, 99, 99, 99, 0],
    expected: { opaqueRatio: 0, likelyBlank: true },
  },
  {
    what: 'a drawing',
    bytes: [0, 0, 0, 255, 9, 9, 9, 255, 1],
    expected: { sampledPixels: 2, likelyBlank: false },
  },
])('a capture of $what', ({ bytes, expected }) => {
  // The buffer, not the claimed 4 by 4, limits the sample: nine bytes give floor(9 / 4) = 2
  // pixels, and the odd byte is ignored.
  expect(analyzeBitmap(Uint8Array.from(bytes), 4, 4, 'rgba')).toMatchObject(expected)
})

test.each([
  ['.. Space/Run', 'Space-Run'],
  ['a:"b"\n', 'a--b--'],
  [' . ', 'Game'],
  ['x'.repeat(200), 'x'.repeat(120)],
])('a recording of %j', (title, name) => {
  expect(gameRecordingFileName(title, new Date(2025, 2, 4, 5, 6, 7), 'mp4')).toBe(
    `${name} 2025-03-04 05-06-07.mp4`,
  )
})
