import { expect, test } from 'vitest'
import { countLineChanges, lineDiff } from './line-diff.ts'

test.each([
  { name: 'only the last line ending differs', before: 'a\nb\n', after: 'a\nb', expected: [] },
  { name: 'only the kind of line ending differs', before: 'a\r\nb\r\n', after: 'a\nb\n', expected: [] },
  {
    name: 'a lone carriage return is part of its line',
    before: 'a\rb',
    after: 'a\nb',
    expected: ['-a\rb +a +b'],
  },
  { name: 'a new file', before: '', after: 'x\n', expected: ['+x'] },
  { name: 'a replaced line', before: 'a', after: 'b', expected: ['-a +b'] },
  { name: 'a moved line', before: 'a\nb\nc\n', after: 'b\nc\na\n', expected: ['-a  b  c +a'] },
  { name: 'a line between equal ones', before: 'a\na\n', after: 'a\nb\na\n', expected: [' a +b  a'] },
])('$name', ({ before, after, expected }) => {
  expect(lineDiff(before, after).map(show)).toEqual(expected)
})

const show = (hunk: ReturnType<typeof lineDiff>[number]) =>
  hunk.map(({ kind, text }) => `${{ same: ' ', removed: '-', added: '+' }[kind]}${text}`).join(' ')

test('lines are numbered on their own sides, with three lines of context', () => {
  const before = numbers(20)
  const [hunk, ...others] = lineDiff(before.join('\n'), before.toSpliced(9, 1, 'ten').join('\n'))
  expect(others).toEqual([])
  expect(hunk!.map(({ before, after }) => [before, after])).toEqual([
    [7, 7],
    [8, 8],
    [9, 9],
    [10, undefined],
    [undefined, 10],
    [11, 11],
    [12, 12],
    [13, 13],
  ])
})

test.each([
  { between: 6, hunks: 1 },
  { between: 7, hunks: 2 },
])('two changes with $between lines between them: $hunks', ({ between, hunks }) => {
  const before = numbers(30)
  const after = before.toSpliced(5, 1, 'x').toSpliced(5 + between + 1, 1, 'y')
  expect(lineDiff(before.join('\n'), after.join('\n'))).toHaveLength(hunks)
})

test.each([
  { name: 'nothing in common', before: numbers(3000, 'a'), after: numbers(3000, 'b') },
  { name: 'lengths too far apart', before: ['a', 'b'], after: ['x', ...numbers(2001), 'a', 'y'] },
])('beyond its bounds the middle is shown replaced: $name', ({ before, after }) => {
  const lines = lineDiff(before.join('\n'), after.join('\n')).flat()
  expect(lines.map(({ text }) => text)).toEqual([...before, ...after])
})

test('the counts are those of the hunks, and rebuild the new text', () => {
  let seed = 7
  const random = (limit: number) => (seed = (seed * 16807) % 2147483647) % limit
  for (let round = 0; round < 200; round++) {
    const text = () => Array.from({ length: random(30) }, () => 'abc'[random(3)]!)
    const [before, after] = [text(), text()]
    const lines = lineDiff(before.join('\n'), after.join('\n')).flat()
    const { added, removed } = countLineChanges(before.join('\n'), after.join('\n'))
    expect({ added, removed }).toEqual({
      added: lines.filter(({ kind }) => kind === 'added').length,
      removed: lines.filter(({ kind }) => kind === 'removed').length,
    })
    expect(before.length + added - removed).toBe(after.length)
    for (const line of lines) {
      if (line.before) expect(before[line.before - 1]).toBe(line.text)
      if (line.after) expect(after[line.after - 1]).toBe(line.text)
    }
  }
})

function numbers(count: number, prefix = ''): string[] {
  return Array.from({ length: count }, (_, index) => `${prefix}${index}`)
}
