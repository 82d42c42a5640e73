/*
 * Pins how links become paths inside a Skill, and which of those paths the gallery shows, in what
 * order and how many. The last cases feed long runs of broken markup, so that a pattern that scans
 * the rest of the text again from each start shows up as a slow test.
 */
import { expect, test } from 'vitest'
import { galleryPaths, resolveSkillPath } from './skill-paths.ts'

test.each([
  ['docs', '../images/a.png', 'images/a.png'],
  ['', '../a.png', undefined],
  ['', 'img/./x.png?raw=1', 'img/x.png'],
  ['', '%2e%2e/x.png', undefined],
  ['a/b', 'a%ZZ.png', undefined],
  ['', '.git/config', undefined],
  ['', 'a/.hidden.png', undefined],
  ['', 'https://example.test/a.png', undefined],
  ['', 'data:image/svg+xml,x', undefined],
  ['', '/abs.png', undefined],
  ['', '\\\\server\\a.png', undefined],
  ['', '#top', undefined],
])('in "%s" the link %s names %s', (base, link, path) => {
  expect(resolveSkillPath(base, link)).toBe(path)
})

const file = (path: string) => ({ path, kind: 'file' as const })

test('the gallery begins with the cover, the pictures of the README and the previews', () => {
  // The badge is a web address, the second one.png is a duplicate and the mp3 is sound, so three
  // of the six references remain.
  const text = `[![build](https://ci.test/badge.svg)](https://ci.test)
    <video controls src='shots/play.mp4'></video> ![One](shots/one.png "First") ![Again](<shots/one.png>)
    <img alt="a" src="shots/two words.webp"> ![Sound](shots/a.mp3)`
  // Of these only a.glb counts: b.mp3 is sound and other/c.png lies outside preview/.
  const entries = [file('preview/a.glb'), file('preview/b.mp3'), file('other/c.png')]
  expect(galleryPaths('cover.png', { file: 'README.md', text }, entries)).toEqual([
    'cover.png',
    'shots/play.mp4',
    'shots/one.png',
    'shots/two words.webp',
    'preview/a.glb',
  ])
  expect(galleryPaths(undefined, { file: 'SKILL.md', text }, [])).toEqual([])

  // Fifteen previews and a cover make sixteen paths; the limit of twelve leaves room for eleven
  // previews.
  const previews = Array.from({ length: 15 }, (_, at) => file(`preview/${at}.png`))
  expect(galleryPaths('cover.png', undefined, previews)).toEqual([
    'cover.png',
    ...previews.slice(0, 11).map(({ path }) => path),
  ])
})

test.each(['![', '![](', '<img src="', '<img src=', '<img src ', '<img  '])(
  'half a million characters of "%s" don’t hold up the page',
  (piece) => {
    // repeat drops the fraction, so a piece of nine characters is repeated 55555 times.
    const text = piece.repeat(500_000 / piece.length)
    expect(galleryPaths(undefined, { file: 'README.md', text }, [])).toEqual([])
  },
)
