/*
 * Checks the file names given to downloads, row by row.
 */
import { expect, test } from 'vitest'
import { downloadFileName } from './media-assets.ts'

// The `.png` leaves 196 of 200 bytes: 65 characters of three bytes take 195, and a four-byte emoji
// after 195 letters is dropped whole.
test.each([
  ['My Sprite.PNG', 'sprite.png', '', 'My Sprite.png'],
  [' ... ', 'sprite.png', '', 'sprite.png'],
  ['', '', 'image/webp', 'asset.webp'],
  [undefined, '', '', 'asset'],
  ['Aux', 'a.png', '', '_Aux.png'],
  ['COM1.txt', '', '', '_COM1.txt'],
  ['com10', '', '', 'com10'],
  ['a/b: "c"?', 'x.glb', '', 'ab c.glb'],
  ['海'.repeat(80), 'a.png', '', `${'海'.repeat(65)}.png`],
  ['a'.repeat(195) + '🎈', 'a.png', '', `${'a'.repeat(195)}.png`],
  ['hero', 'hero.abcdefghijk', 'image/png', 'hero.png'],
])('%j, %j and %j are saved as %j', (preferred, fallback, type, name) => {
  expect(downloadFileName(preferred, fallback, type)).toBe(name)
})
