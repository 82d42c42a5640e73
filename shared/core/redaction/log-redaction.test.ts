import { expect, test } from 'vitest'
import { createLogRedactor, OMITTED_LOG_TEXT } from './log-redaction.ts'

const redact = createLogRedactor('/home/anna', 'linux')

test.each([
  ['{"apiKey":"abc","name":"x","password":5}', '{"apiKey":"[redacted]","name":"x","password":5}'],
  ['{"apiKey":"ab', '[diagnostic text omitted: incomplete JSON]'],
  [
    JSON.stringify({ msg: JSON.stringify({ password: 'p"w', ok: 'é' }) }),
    JSON.stringify({ msg: JSON.stringify({ password: '[redacted]', ok: 'é' }) }),
  ],
  [`{ password: 'two words', name: 'x' }`, `{ password: '[redacted]', name: 'x' }`],
  ['Set-Cookie: a=1; b=2\nnext line', 'Set-Cookie: [redacted]\nnext line'],
  ['authorization: Bearer abcdefghijkl', 'authorization: [redacted]'],
  ['GET https://user:pass@example.test/a?token=1#x', 'GET https://example.test/a?[redacted]#x'],
  [`key sk-${'x'.repeat(20)}`, 'key [redacted]'],
  ['/home/anna/game /home/annabel /home/anna-old', '~/game /home/annabel /home/anna-old'],
  ['x'.repeat(64_001), OMITTED_LOG_TEXT],
])('%j is logged as %j', (text, logged) => {
  expect(redact(text)).toBe(logged)
})

test('a text is cut after it was redacted', () => {
  expect(redact('x'.repeat(20_000))).toHaveLength(16_000)
  expect(redact(`${'x'.repeat(600)}end`, { maxLength: 5, tail: true })).toBe('xxend')
})

test('the home folder of Windows is found in every form', () => {
  const onWindows = createLogRedactor('C:\\Users\\Anna', 'win32')
  expect(onWindows('c:\\users\\anna\\a C:/Users/Anna/b C:\\\\Users\\\\Anna\\\\c')).toBe('~\\a ~/b ~\\\\c')
  expect(createLogRedactor('/', 'linux')('/tmp')).toBe('/tmp')
})
