import { expect, test } from 'vitest'
import { BridgeResults, piToolCall, textResult } from './tool-mapping.ts'

test.each([
  ['Read', { file_path: 'a.js', offset: 3 }, { name: 'read', args: { path: 'a.js', offset: 3 } }],
  ['MultiEdit', { file_path: '', filePath: 'a.js', edits: [] }, { name: 'edit', args: { path: 'a.js' } }],
  ['Write', { path: 'a.js', content: 'long' }, { name: 'write', args: { path: 'a.js' } }],
  ['shell', { description: '' }, { name: 'bash', args: { command: '' } }],
  ['Glob', { pattern: '*.js' }, { name: 'find', args: { pattern: '*.js' } }],
  ['WebFetch', { url: 'x' }, { name: 'WebFetch', args: { url: 'x' } }],
])('shows %s %j', (name, args, shown) => {
  expect(piToolCall(name, args)).toStrictEqual(shown)
})

test.each([
  [null, []],
  [7, [{ type: 'text', text: '7' }]],
  [
    [
      null,
      { type: 'image' },
      { type: 'image', source: { media_type: 'image/png', data: 'AA' } },
      { type: 'text', text: 'a' },
    ],
    [
      { type: 'image', mimeType: 'image/png', data: 'AA' },
      { type: 'text', text: 'a' },
    ],
  ],
])('reads the result %j', (value, content) => {
  expect(textResult(value)).toEqual({ content })
})

test('keeps the last 200 outcomes, each until it is taken', () => {
  const results = new BridgeResults()
  const outcome = { result: textResult('ok'), isError: false }
  for (let id = 0; id <= 200; id++) results.record(String(id), outcome)
  expect(['0', '1', '1'].map((id) => results.take(id))).toEqual([undefined, outcome, undefined])
})
