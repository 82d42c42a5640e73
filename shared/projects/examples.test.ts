import { expect, test } from 'vitest'
import { isExampleArchive, isPreparedExampleCatalog } from './examples.ts'

const example = {
  id: 'space-cat',
  type: 'web-game',
  name: 'Space Cat',
  description: '',
  directory: 'files/space-cat',
  cover: 'covers/space-cat.webp',
}
const local = { repository: 'local', commit: 'dev' }
const source = { repository: 'owner/name', commit: 'a'.repeat(40) }

test.each<[valid: boolean, catalog: object]>([
  [true, { version: 1, source: local, examples: [example] }],
  [true, { version: 2, source, examples: [{ ...example, play: 'play' }] }],
  [false, { version: 2, source: local, examples: [example] }],
  [false, { version: 2, source: { ...source, commit: 'A'.repeat(40) }, examples: [] }],
  [false, { version: 3, source, examples: [] }],
  [false, { version: 1, examples: [] }],
  [false, { version: 1, source, examples: [example, example] }],
  ...[
    { type: 'general' },
    { id: 'Space_Cat' },
    { name: '  ' },
    { description: undefined },
    { play: '' },
    ...['../x', 'a/./b', '/a', 'a//b', 'a/', 'C:/a', 'a\\b', 'a/..'].map((directory) => ({ directory })),
  ].map((fault): [boolean, object] => [
    false,
    { version: 1, source: local, examples: [{ ...example, ...fault }] },
  ]),
])('%s: %j', (valid, catalog) => expect(isPreparedExampleCatalog(catalog)).toBe(valid))

test('an archive states its digest and its size', () => {
  const sha256 = 'a'.repeat(64)
  expect(isExampleArchive({ sha256, bytes: 268_435_456 })).toBe(true)
  for (const record of [
    { bytes: 0 },
    { bytes: 1.5 },
    { bytes: 268_435_457 },
    { bytes: 1, sha256: 'A'.repeat(64) },
  ])
    expect(isExampleArchive({ sha256, ...record })).toBe(false)
})
