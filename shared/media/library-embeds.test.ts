import { expect, test } from 'vitest'
import { embedNavigationAllowed, embedOf, embedOrigin, libraryEmbedHosts } from './library-embeds.ts'

test('only hosts on the HTTPS port may be embedded', () => {
  expect(libraryEmbedHosts(['a.test', 'a.test:443', 'b.test:444', 'c.test:443'])).toEqual([
    'a.test',
    'c.test',
  ])
})

test.each([
  ['https://A.test:443/view?id=1', 'https://a.test/view?id=1', 'https://a.test'],
  ['https://a.test:444/', undefined, 'https://a.test:444'],
  ['https://cdn.a.test/', undefined, 'https://cdn.a.test'],
  ['http://a.test/', undefined, undefined],
  ['https://user@a.test/', undefined, undefined],
  ['/view', undefined, undefined],
])('%s embeds as %s, with the origin %s', (address, embed, origin) => {
  expect([embedOf(address, ['a.test']), embedOrigin(address)]).toEqual([embed, origin])
})

test.each([
  ['https://a.test/one', 'https://a.test/two', true],
  ['https://a.test/one', 'https://b.test/', false],
  ['https://a.test/one', 'no address', false],
  ['https://other.test/', 'https://b.test/', true],
  ['', 'https://b.test/', true],
])('a frame on %s going to %s: %s', (current, target, isAllowed) => {
  expect(embedNavigationAllowed(current, target, new Set(['https://a.test', 'https://b.test']))).toBe(
    isAllowed,
  )
})
