/*
 * Checks that edits to commented JSON change only what they must, by comparing whole texts or the
 * affected part. Most cases share one small sample, and the last uses a large generated list.
 */
import { expect, test } from 'vitest'
import { editJsoncList, modifyFormattedJsonc } from './formatted-jsonc.ts'

/**
 * The uneven spacing and the comments are deliberate: reformatting an untouched line would break
 * the exact comparisons.
 */
const TEXT = `{
  // mine
  "list": [
    { "id": "a" }, // first
    { "id": "b",   "cost": 1 }, // second
    { "id": "c" } // third
  ]
}
`

test('a value is set, added and removed without touching other lines', () => {
  const added = modifyFormattedJsonc(TEXT, ['new', 'deep'], [1, {}])
  expect(added).toBe(
    TEXT.replace('  ]\n}', '  ],\n  "new": {\n    "deep": [\n      1,\n      {}\n    ]\n  }\n}'),
  )
  // Removing the added key must also take back the comma it needed, giving the original text
  // again.
  expect(modifyFormattedJsonc(added, ['new'], undefined)).toBe(TEXT)
  expect(modifyFormattedJsonc(TEXT, ['absent'], undefined)).toBe(TEXT)
  expect(modifyFormattedJsonc('{}\n', ['a'], 1)).toBe('{\n  "a": 1\n}\n')
})

test('a list keeps the elements and comments that stay', () => {
  const drop =
    (...ids: string[]) =>
    (element: string) =>
      ids.some((id) => element.includes(`"${id}"`)) ? undefined : element
  expect(editJsoncList(TEXT, ['list'], drop('b'))).toBe(TEXT.replace(/ {4}\{ "id": "b".*\n/, ''))
  // Dropping the last element also drops the gap before it, with its comma and "second" comment,
  // while the text after the list's last element stays.
  expect(editJsoncList(TEXT, ['list'], drop('c'))).toBe(
    TEXT.replace('}, // second\n    { "id": "c" } // third', '} // third'),
  )
  // With no element left the list is rewritten whole, so its inner comments go too.
  expect(editJsoncList(TEXT, ['list'], drop('a', 'b', 'c'), [{ id: 'd' }])).toContain(
    '"list": [\n    {\n      "id": "d"\n    }\n  ]',
  )
  expect(editJsoncList(TEXT, ['list'], drop(), [{ id: 'd' }])).toContain(
    '    { "id": "c" },\n    {\n      "id": "d"\n    } // third',
  )
})

test('a list in one line stays whole', () => {
  const text = '{"list":[{"id":"a"},{"id":"b"}]}'
  expect(editJsoncList(text, ['list'], (element, index) => (index === 1 ? undefined : element))).toBe(
    '{"list":[{"id":"a"}]}',
  )
})

test('a list of thousands of new elements is formatted', () => {
  const models = Array.from({ length: 2000 }, (_, index) => ({
    id: `model-${index}`,
    input: ['text'],
    cost: { input: 0 },
  }))
  const text = modifyFormattedJsonc('{}\n', ['models'], models)
  expect(text).toBe(`${JSON.stringify({ models }, undefined, 2)}\n`)
})
