/*
 * Checks how questions from each dialect become one common shape, and which malformed input is
 * refused with which message.
 */
import { expect, test } from 'vitest'
import { nativeQuestions } from './native-questions.ts'

/**
 * The mark in the label is what makes an option recommended. The description "Recommended" of the
 * blue option does not.
 */
const RED = 'Red (Recommended)'
/**
 * Carries the prompt under both names, since "codex-async" reads the title and the others read the
 * question.
 */
const asked = { id: 'colour', question: 'Colour?', title: 'Colour?' }
const red = { value: RED, label: RED }

// Codex keeps its own id, while the others get the index "0". Codex also loses multiSelect, and
// allows a free answer here just when there are no options.
test.each([
  {
    dialect: 'claude',
    sent: {
      ...asked,
      multiSelect: true,
      options: [{ label: RED }, { label: 'Blue', description: 'Recommended' }],
    },
    question: {
      id: '0',
      allowOther: true,
      multiSelect: true,
      options: [
        { ...red, recommended: true },
        { value: 'Blue', label: 'Blue', description: 'Recommended' },
      ],
    },
  },
  { dialect: 'codex', sent: asked, question: { id: 'colour', allowOther: true, options: [] } },
  {
    dialect: 'codex',
    sent: { ...asked, multiSelect: true, options: [{ label: RED }] },
    question: { id: 'colour', allowOther: false, options: [{ ...red, recommended: true }] },
  },
  {
    dialect: 'codex-async',
    sent: { ...asked, options: [RED] },
    question: { id: '0', allowOther: true, options: [red] },
  },
] as const)('reads a question of $dialect', ({ dialect, sent, question }) => {
  expect(nativeQuestions([sent], dialect)).toEqual({ questions: [{ prompt: 'Colour?', ...question }] })
})

// Each text is a part of the expected message. Five questions and 21 options are one above their
// limits, and the count is checked before duplicates, so 21 equal options fail for their number.
test.each([
  ['between one and four questions', Array(5).fill(asked)],
  ['an invalid question', [null]],
  ['Secret input is not supported', [{ question: 'Key?', isSecret: true }]],
  ['Invalid question identifier', [{ question: 'Colour?' }]],
  ['Invalid question options', [{ ...asked, options: Array(21).fill(red) }]],
  ['Invalid question option', [{ ...asked, options: [{ label: ' ' }] }]],
  ['Duplicate question options', [{ ...asked, options: [red, red] }]],
  ['Duplicate questions', [asked, asked]],
])('refuses with "%s"', (message, questions) => {
  // Uses "codex" because the other dialects get their id from the index and could not lack one.
  expect(() => nativeQuestions(questions, 'codex')).toThrow(message)
})
