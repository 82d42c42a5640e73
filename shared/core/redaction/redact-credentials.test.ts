import { expect, test } from 'vitest'
import { redactCredentials } from './redact-credentials.ts'

test.each([
  ['abcdef and abc', ['abcd', 'cdef', 'abc'], '[redacted] and abc'],
  ['cut at hun…', ['hunter2'], 'cut at [redacted]…'],
  ['sent bearer abcd.1234', [], 'sent bearer [redacted]'],
  [
    '{"api_key": "abc", "refresh-token":"def"}',
    [],
    '{"api_key": "[redacted]", "refresh-token":"[redacted]"}',
  ],
  ['https://me:pass@host/a?page=2', [], 'https://me:[redacted]@host/a?page=2'],
  [
    `sk-${'a'.repeat(16)} ghp_${'a'.repeat(20)} task-${'a'.repeat(16)}`,
    [],
    `[redacted] [redacted] task-${'a'.repeat(16)}`,
  ],
])('%s', (text, secrets, clean) => {
  expect(redactCredentials(text, secrets)).toBe(clean)
})
