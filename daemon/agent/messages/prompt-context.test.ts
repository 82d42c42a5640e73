import { expect, test } from 'vitest'
import {
  promptContextBlock,
  promptContextLabels,
  splitPromptContext,
  withProjectDesignContext,
} from './prompt-context.ts'

const board = { kind: 'canvas-board', label: 'Level 1', text: 'Two nodes' }

test('a later design context replaces the earlier one and keeps the items', () => {
  const files = '\n\n<local-attachments>…</local-attachments>'
  const first = withProjectDesignContext(files + promptContextBlock([board]), 'Design A')
  const second = withProjectDesignContext(first, 'Design B')
  expect(second).toBe(files + promptContextBlock([board], 'Design B'))
  expect(withProjectDesignContext(withProjectDesignContext(files, 'Design A'))).toBe(files)
})

test.each([
  {
    name: 'known kinds',
    context: promptContextBlock([board, { kind: 'old', label: 'x' }]),
    labels: ['Level 1'],
  },
  { name: 'no block', context: 'text', labels: [] },
  { name: 'a damaged block', context: '\n\n<editor-context>\n{oops\n</editor-context>', labels: [] },
])('labels of $name', ({ context, labels }) => {
  expect(promptContextLabels(context).map(({ label }) => label)).toEqual(labels)
})

test('only a block at the very end is a context', () => {
  const block = promptContextBlock([board])
  expect(splitPromptContext(`Hello${block}${block}`)).toEqual({ rest: `Hello${block}`, block })
  expect(splitPromptContext(`${block} and more`)).toEqual({ rest: `${block} and more`, block: '' })
})
