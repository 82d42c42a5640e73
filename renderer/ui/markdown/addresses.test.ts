import { expect, test } from 'vitest'
import { classifyMarkdownLink, mailtoAddress, safeUrl } from './markdown-link-kind.ts'
import { toWebUrlOrSearch } from './web-address.ts'
import { fileKindOfPath, fullPathFor } from './workspace-path.ts'

test.each([
  ['src/main.ts:42', {}, 'src/main.ts'],
  ['../notes.md', {}, undefined],
  ['../notes.md', { baseDir: 'docs' }, 'notes.md'],
  ['../../notes.md', { baseDir: 'docs' }, undefined],
  ['c:\\work\\game\\README.md', { workspacePath: 'C:\\Work\\Game' }, 'README.md'],
  ['file:///home/me/game/a%20b/x.png', { workspacePath: '/home/me/game/' }, 'a b/x.png'],
  ['/home/me/game-two/x.png', { workspacePath: '/home/me/game' }, undefined],
  ['/home/me/game/../secret.txt', { workspacePath: '/home/me/game' }, undefined],
  ['Makefile', {}, 'Makefile'],
  ['.env', {}, '.env'],
  ['game.xyz', {}, undefined],
  ['saves/game.xyz', {}, 'saves/game.xyz'],
  ['README.md:10', {}, undefined],
  ['docs/', {}, undefined],
  ['100%.md', {}, undefined],
])('the file behind %s in %j', (href, place, path) => {
  const kind = classifyMarkdownLink(href, { files: true, ...place })
  expect(kind).toEqual(path ? { kind: 'file', path } : { kind: 'unresolved' })
})

test.each([
  ['#top', 'anchor'],
  ['', 'unresolved'],
  ['https://example.com', 'web'],
  ['mailto:a%40b.c', 'web'],
  ['https://user@example.com', 'unresolved'],
  [`https://example.com/${'a'.repeat(3980)}`, 'web'],
  [`https://example.com/${'a'.repeat(3981)}`, 'unresolved'],
  ['javascript:alert(1)', 'unresolved'],
])('%s is %s', (href, kind) => {
  expect(classifyMarkdownLink(href, { files: true }).kind).toBe(kind)
})

test.each([
  ['javascript:alert(1)', ''],
  ['JAVASCRIPT:alert(1)', ''],
  ['data:text/html,x', ''],
  ['https://a.b', 'https://a.b'],
  ['docs/a:b.md', 'docs/a:b.md'],
  ['C:/game/a.png', ''],
])('%s as an address of the page', (url, safe) => {
  expect(safeUrl(url, false)).toBe(safe)
})

test.each([
  ['', ''],
  [' localhost:3000 ', 'http://localhost:3000/'],
  ['example.com:8080/a', 'https://example.com:8080/a'],
  ['192.168.0.1', 'https://192.168.0.1/'],
  ['HTTPS://Example.com', 'https://example.com/'],
  ['how to jump', 'https://duckduckgo.com/?q=how%20to%20jump'],
  ['https://me:secret@example.com', 'https://duckduckgo.com/?q=https%3A%2F%2Fme%3Asecret%40example.com'],
  ['tilemap', 'https://duckduckgo.com/?q=tilemap'],
])('the address bar takes %j', (text, url) => {
  expect(toWebUrlOrSearch(text, 'duckduckgo')).toBe(url)
})

test('names of files and people', () => {
  expect(['a/B.PNG', 'x.gd', 'Makefile', 'a.tar.gz'].map(fileKindOfPath)).toEqual([
    'image',
    'code',
    'file',
    'file',
  ])
  expect(fullPathFor('C:\\Game\\', 'src/a.ts')).toBe('C:\\Game\\src\\a.ts')
  expect(fullPathFor('/home/game', 'src/a.ts')).toBe('/home/game/src/a.ts')
  expect(mailtoAddress('mailto:a%40b.c?subject=x')).toBe('a@b.c')
})
