/*
 * Starts the static preview server on a real folder and checks over HTTP what it serves, redirects
 * and refuses, then tests `byteRange` by itself. `serveGame` writes the `game` table to disk for
 * this, and the expected texts and ranges follow from the contents of that table.
 */
import { mkdir, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { byteRange, startStaticPreview } from './preview-static.ts'

const game = {
  'index.html': '<h1>Game</h1>',
  'levels/index.html': 'Levels',
  'media/empty.txt': '',
  'sound.mp3': 'x'.repeat(1000),
  'big.bin': 'y'.repeat(100_000),
  '.env': 'secret',
  'node_modules/pkg/index.js': 'secret',
}

async function serveGame(index?: string) {
  const folder = await temporaryFolder()
  for (const [path, text] of Object.entries(game)) {
    // The joined `..` gives the file's parent, so `levels/index.html` creates `levels`.
    // `recursive` also accepts a folder that already exists.
    await mkdir(join(folder, path, '..'), { recursive: true })
    await writeFile(join(folder, path), text)
  }
  const outside = await temporaryFolder()
  await writeFile(join(outside, 'secret.txt'), 'secret')
  // The link lies inside the served folder but leads out of it, so only the real path of
  // `secret.txt` reveals that it must be refused.
  await symlink(outside, join(folder, 'link'))
  const server = await startStaticPreview(folder, 0, index)
  onTestFinished(() => server.close())
  return server.url
}

const page = { accept: 'text/html,*/*' }

test('a game folder is served, and nothing else', async () => {
  const url = await serveGame()
  // Redirects aren't followed, so that the 301 and its location can be compared. Texts over 100
  // characters are replaced by their length, which keeps a failure readable.
  const get = async (path: string, headers: Record<string, string> = {}, method = 'GET') => {
    const response = await fetch(url + path, { method, headers, redirect: 'manual' })
    const { status } = response
    const text = await response.text()
    return {
      status,
      text: text.length > 100 ? text.length : text,
      location: response.headers.get('location'),
    }
  }
  // The two `/play/42` requests differ only in the Accept header: the index page stands in just
  // for a client that asks for HTML. `/missing.png` has an extension and stays a 404 even then. Of
  // 1000 bytes, `bytes=998-` leaves the last two, and HEAD ignores the range.
  const cases: [Parameters<typeof get>, { status: number; text?: string | number; location?: string }][] = [
    [['/'], { status: 200, text: game['index.html'] }],
    [['/levels?a=1'], { status: 301, location: '/levels/?a=1' }],
    [['//levels'], { status: 301, location: '/levels/' }],
    [['/levels/'], { status: 200, text: 'Levels' }],
    [['/media/'], { status: 404, text: 'Preview file not found.' }],
    [['/play/42', page], { status: 200, text: game['index.html'] }],
    [['/play/42'], { status: 404, text: 'Preview file not found.' }],
    [['/missing.png', page], { status: 404, text: 'Preview file not found.' }],
    [['/big.bin'], { status: 200, text: 100_000 }],
    [['/sound.mp3', { range: 'bytes=998-' }], { status: 206, text: 'xx' }],
    [['/media/empty.txt'], { status: 200 }],
    [['/media/empty.txt', { range: 'bytes=0-' }], { status: 416 }],
    [['/.env'], { status: 403 }],
    [['/%2eenv'], { status: 403 }],
    [['/node_modules/pkg/index.js'], { status: 403 }],
    [['/link/secret.txt'], { status: 403 }],
    [['/%E0%A4%A'], { status: 400, text: 'Preview file not found.' }],
    [['/', {}, 'POST'], { status: 405 }],
    [['/sound.mp3', { range: 'bytes=0-1' }, 'HEAD'], { status: 200 }],
  ]
  // A case that leaves out `text` or `location` expects an empty body or no redirect, so neither
  // goes unchecked.
  for (const [request, { status, text = '', location = null }] of cases)
    expect(await get(...request), JSON.stringify(request)).toEqual({ status, text, location })
})

// Both ends are inclusive, so the last byte of 1000 is 999. `-100` counts from the end, 1000 - 100
// = 900, and an end of 5000 is cut to 999. `undefined` means that the header is ignored and the
// whole file is sent.
test.each([
  { range: 'bytes=0-99', part: { start: 0, end: 99 } },
  { range: 'bytes=-100', part: { start: 900, end: 999 } },
  { range: 'bytes=900-5000', part: { start: 900, end: 999 } },
  { range: 'bytes=1000-', part: 'unsatisfiable' },
  { range: 'bytes=5-2', part: 'unsatisfiable' },
  { range: 'bytes=0-1,5-6', part: undefined },
  { range: 'bytes=-', part: undefined },
])('$range of 1000 bytes is $part', ({ range, part }) => {
  expect(byteRange(range, 1000)).toEqual(part)
})
