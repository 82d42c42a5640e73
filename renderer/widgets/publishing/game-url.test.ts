import { expect, test } from 'vitest'
import { safeGameUrl } from './game-url.ts'

test.each([
  ['https://games.example/g/leap', true],
  ['http://127.0.0.1:5000/token/index.html', true],
  ['http://127.0.0.1:43120/#/settings', false],
  ['http://localhost:43120/', false],
  ['http://games.example/', false],
  ['https://user:secret@games.example/', false],
  ['javascript:alert(1)', false],
  ['/index.html', false],
])('%s may be framed and linked: %s', (url, isSafe) => {
  expect(safeGameUrl(url, new URL('http://127.0.0.1:43120/'))).toBe(isSafe ? url : undefined)
})
