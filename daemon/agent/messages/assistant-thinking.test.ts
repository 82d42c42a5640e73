import { expect, test } from 'vitest'
import { AssistantTextStreamNormalizer, normalizeAssistantText } from './assistant-thinking.ts'

test.each([
  { text: '', shown: '' },
  { text: 'An answer', shown: 'An answer' },
  { text: ' <thinking>hm</thinking> An answer', shown: ' An answer' },
  { text: '<thinking>a</thinking>\n<thinking>b</thinking>An answer', shown: 'An answer' },
  { text: '<think>a</thinking></think>\n\nAn answer', shown: '\n\nAn answer' },
  { text: '<thinking>a</thinking>', shown: '' },
  { text: '<thinking>a</thinking> ', shown: ' ' },
  { text: '<thinking>never closed', shown: '<thinking>never closed' },
  { text: '<think', shown: '<think' },
  { text: '  ', shown: '  ' },
  { text: '<thinking>a</thinking> <thi', shown: '<thinking>a</thinking> <thi' },
  { text: 'Use <thinking>x</thinking> tags', shown: 'Use <thinking>x</thinking> tags' },
  { text: '<thinker>a</thinker>', shown: '<thinker>a</thinker>' },
  { text: '<Thinking>a</Thinking>b', shown: '<Thinking>a</Thinking>b' },
])('"$text" shows as "$shown"', ({ text, shown }) => {
  expect(normalizeAssistantText(text)).toBe(shown)
})

test.each([
  { pieces: ['<thin', 'king>a</thinking>', 'An ', 'answer'], given: ['', '', 'An ', 'answer'] },
  { pieces: [' ', '<thinking>a', '</thinking>b'], given: [' ', '', 'b'] },
  { pieces: ['<think', '>a</think', '>b'], given: ['', '', 'b'] },
  { pieces: ['An', ' answer'], given: ['An', ' answer'] },
])('streams $pieces as $given', ({ pieces, given }) => {
  const normalizer = new AssistantTextStreamNormalizer()
  expect(pieces.map((piece) => normalizer.push(piece))).toEqual(given)
  expect(normalizer.finish()).toBe('')
  expect(normalizer.text).toBe(normalizeAssistantText(pieces.join('')))
})

test('an unclosed block shows whole at the end, and another final text replaces what was shown', () => {
  const unclosed = new AssistantTextStreamNormalizer()
  expect(unclosed.push('<thinking>cut')).toBe('')
  expect(unclosed.finish()).toBe('<thinking>cut')

  const replaced = new AssistantTextStreamNormalizer()
  replaced.push('Hello')
  expect([replaced.finish('Goodbye'), replaced.text]).toEqual(['', 'Goodbye'])
})
