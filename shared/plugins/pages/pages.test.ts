/*
 * Holds the pages' rules to worked cases, mostly as tables in which one row is one input with its
 * expected reading. The longest table covers messages from a page, where a row without a third
 * item is a request that must be accepted. The rest cover tool answers, capabilities, addresses,
 * file paths, frame moves, accent colours and the support period of components. The cases share no
 * changing state, so they can run in any order.
 */
import { expect, test } from 'vitest'
import { PLUGIN_UI_RETIRING, pluginUiSupportIssues } from './component-versions.ts'
import { pluginFrameNavigationAllowed } from './frame-navigation.ts'
import { fetchHost, pageFilePaths, pluginUiRefusal } from './page-rights.ts'
import { accentTokens } from './page-theme.ts'
import { readPluginUiToolMessage } from './protocol.ts'
import { readPluginUiRequest } from './read-request.ts'

const blob = new Blob(['x'])

// An id must be a whole number from 0 up, so -1, 1.5 and a missing one all fail. The refusal then
// carries no id, which is what the caller needs to address an answer.
test.each([null, 'x', { id: -1 }, { id: 1.5 }, { method: 'theme.get' }])(
  '%j can’t be answered',
  (message) => {
    expect(readPluginUiRequest(message)).not.toHaveProperty('id')
  },
)

// Several rows sit at an edge. `constructor` is inherited by every plain object, so a careless
// table lookup would find it. The 140,000 é are 280,000 bytes in UTF-8. The 300,000-byte Blob
// passes because its contents don't count towards the size of the JSON.
test.each<[method: unknown, params: unknown, error?: string]>([
  ['theme.get', undefined],
  ['constructor', {}, 'unknown method constructor'],
  [{ toString: 1 }, {}, 'unknown method [object Object]'],
  ['theme.get', null, 'params must be an object'],
  ['storage.set', { key: 'a', value: null }],
  ['storage.set', { key: 'a' }, 'storage.set needs a value; null removes the key'],
  ['storage.set', { key: 'a', value: 1n }, "the request can't be sent as JSON"],
  ['storage.set', { key: 'a', value: 'é'.repeat(140_000) }, 'the request is too large'],
  ['files.write', { path: 'a', data: new Blob([new Uint8Array(300_000)]) }],
  ['files.delete', { path: 'a\0' }, 'files.delete needs a path in the project'],
  ['composer.fill', { text: '' }, 'composer.fill needs text, attachments, or both'],
  ['composer.fill', { attachments: [{ name: 'a.png', data: blob, type: 'image/png' }] }],
  ['context.set', {}],
  ['context.set', { label: 'A' }, 'context.set needs text of at most 8,000 characters'],
  [
    'net.fetch',
    { url: 'https://a.test', headers: { a: 'b\r\nc: d' } },
    "net.fetch's headers are at most 30 names with text values",
  ],
  ['models.complete', { messages: [{ text: 'x'.repeat(300_000), images: [{ data: blob }] }] }],
  ['assistant.run', { text: '', images: [null] }, "an image's data is a Blob or base64 text"],
  [
    'media.models',
    { media: 'image', kind: 'music' },
    "media.models' kind is for audio: speech, sound-effect, music",
  ],
  ['library.add', { data: new Blob([]), name: 'a.png' }, 'library.add needs the file, as a Blob'],
])('request %#: %o', (method, params, error) => {
  // An accepted request gives back the same params, with `{}` only where they were undefined. The
  // row with null params expects an error, so `??` never hides it.
  expect(readPluginUiRequest({ id: 3, method, params })).toEqual(
    error ? { ok: false, id: 3, error } : { ok: true, request: { id: 3, method, params: params ?? {} } },
  )
})

test('a message that is endless as JSON is refused without being written out', () => {
  // Each of the 60 rounds puts the same array in twice. Memory holds just 61 arrays, but written
  // out the innermost would appear 2^60 times.
  const endless = Array.from({ length: 60 }).reduce<unknown[]>((half) => [half, half], [])
  const messages = [
    { method: endless },
    { method: 'storage.set', params: { key: 'a', value: endless } },
    { method: 'files.write', params: { path: 'a', data: new Uint8Array(100e6) } },
  ]
  expect(messages.map((message) => readPluginUiRequest({ id: 3, ...message }))).toMatchObject([
    { error: 'unknown method [object Object]' },
    { error: 'the request is too large' },
    { error: 'the request is too large' },
  ])
})

// The first row has both `accepted` and `result`, and `accepted` wins. A null result is still an
// answer, while a message with only a number is none.
test.each([
  [{ toolCall: 0, accepted: true, result: 1 }, { accepted: true }],
  [{ toolCall: 0, progress: 'x'.repeat(3000) }, { progress: 'x'.repeat(2000) }],
  [{ toolCall: 0, error: '' }, { error: "The page's tool failed" }],
  [{ toolCall: 0, result: null }, { result: null }],
  [{ toolCall: '0', result: 1 }, undefined],
  [{ toolCall: 0 }, undefined],
])('tool answer %#', (message, read) => {
  expect(readPluginUiToolMessage(message)).toEqual(read && { toolCall: 0, ...read })
})

// Write access includes reading, but not the reverse. An empty `net` list counts as no capability,
// and `media` doesn't stand in for `models`.
test.each<[...Parameters<typeof pluginUiRefusal>, refusal?: string]>([
  ['files.read', { 'project.files': 'write' }],
  [
    'files.delete',
    { 'project.files': 'read' },
    'files.delete needs the project.files capability set to write',
  ],
  ['net.fetch', { net: [] }, 'net.fetch needs the net capability'],
  ['assistant.run', { media: true }, 'assistant.run needs the models capability'],
  ['storage.set', {}],
])('%s with %j', (method, capabilities, refusal?) => {
  expect(pluginUiRefusal(method, capabilities)).toBe(refusal)
})

test('a page fetches plain https addresses only', () => {
  // URL parsing drops :443 from an https address as the default port, so the first case holds only
  // if the port is noticed as written.
  const refused = ['https://a.test:443/', 'https://a.test:8443', 'https://me@a.test', 'http://a.test', 'a']
  expect(refused.filter(fetchHost)).toEqual([])
  expect(fetchHost('https://A.test/b:1?c=:2')).toBe('a.test')
})

// `.brivalto/media2` catches a bare prefix comparison, and `.cache` shows that hidden names stay
// hidden inside the media folder too.
test('a page reads no hidden path outside the media folder', () => {
  const readable = ['a/b.c', '.brivalto/media', '.brivalto/media/a.png']
  const hidden = ['src/.env', '.brivalto/media/.cache/x', '.brivalto/media2', '.brivalto/settings.json']
  expect(pageFilePaths([...readable, ...hidden])).toEqual(readable)
})

test.each([
  ['/pub/name/1.0.0/panel/index.html', '/pub/name/1.0.0/other.html', true],
  ['/pub/name/1.0.0/panel/index.html', '/pub/name/1.1.0/x.html', false],
  ['/pub/name/1.0.0/panel/index.html', 'https://a.test/pub/name/1.0.0/x.html', false],
  ['/_copy/p1/pub/name/index.html', '/_copy/p1/pub/name/other.html', true],
  ['/_copy/p1/pub/name/index.html', '/_copy/p1/pub/other/index.html', false],
  ['/_draft/w1/index.html', '/_draft/w1/other.html', true],
  ['/pub/name', '/pub/name/x.html', false],
  ['https://a.test/', 'https://b.test/', true],
])('a frame at %s goes to %s: %s', (from, to, allowed) => {
  const origin = 'http://127.0.0.1:5000'
  expect(pluginFrameNavigationAllowed(new URL(from, origin).href, new URL(to, origin).href, origin)).toBe(
    allowed,
  )
})

// The last three rows keep the theme's teal: yellow is too close to white, a dark accent isn't
// used in light mode, and a half-transparent surface isn't one known colour.
test.each([
  ['#ff0000', '#fff', ['#ff0000', '#000000']],
  ['#ff0000', 'RGB(255 255 255 / 1)', ['#ff0000', '#000000']],
  [{ light: '#3366ff' }, '#1e1e1e', ['#3366ff', '#ffffff']],
  ['#ffff00', '#ffffff', ['teal', '']],
  [{ dark: '#3366ff' }, '#ffffff', ['teal', '']],
  ['#ff0000', 'rgb(255 255 255 / 50%)', ['teal', '']],
])('the accent %j on %s', (accent, surface, colors) => {
  const tokens = accentTokens(accent, 'light', { '--color-surface': surface, '--color-accent': 'teal' })
  expect(Object.values(tokens)).toEqual(colors)
})

test('a replaced major of the components is served for a year', () => {
  // The real entries are spread in first, so a wrong period among them adds a sentence and fails
  // the test. 90 lasts exactly 12 months and passes; 91 starts on a leap day, and 28 February is
  // too early an end.
  const retiring = new Map([
    ...PLUGIN_UI_RETIRING,
    ['90', { since: '2025-01-15', until: '2026-01-15' }],
    ['91', { since: '2024-02-29', until: '2025-02-28' }],
    ['92', { since: 'soon', until: '2030-01-01' }],
  ])
  expect(pluginUiSupportIssues(retiring)).toEqual([
    'Components 91 must be served for 12 months after 2024-02-29, not until 2025-02-28',
    'Components 92 must be served for 12 months after soon, not until 2030-01-01',
  ])
})
