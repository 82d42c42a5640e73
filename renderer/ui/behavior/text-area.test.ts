import { expect, test } from 'vitest'
import { movedOffset, retype } from './text-area.ts'

test.each([
  ['a\nb|b\nc', 'a\nb|b\nCC'],
  ['a\nb|b\nc', 'AAA\nb|b\nc'],
  ['a\nb|b\nc', 'x\nAAA\nb|b\nCC'],
])('the caret in %j stays in its place in %j', (before, after) => {
  const [old, changed] = [before.replace('|', ''), after.replace('|', '')]
  expect(movedOffset(old, changed, before.indexOf('|'))).toBe(after.indexOf('|'))
})

test.each([
  { before: 'A fox', typed: 'A 红fox', current: 'A fox jumps', expected: 'A 红fox jumps' },
  { before: 'A fox', typed: 'A fox跳', current: 'Big, a fox', expected: 'Big, a fox跳' },
  { before: 'A fox\nruns', typed: 'A fox\nruns快', current: 'An owl\nruns', expected: 'An owl\nruns快' },
  {
    before: 'A fox\nruns\nfar',
    typed: 'A fox\nru快ns\nfar',
    current: 'A fox\nfar',
    expected: 'A fox\n快far',
  },
  { before: 'A fox', typed: 'A 狐狸', current: 'A small fox', expected: 'A small 狐狸' },
  { before: 'A fox', typed: 'A 狐狸', current: 'A bear', expected: 'A 狐狸bear' },
  { before: 'A fox', typed: 'A fox', current: 'A bear', expected: 'A bear' },
])('$typed, typed while $before became $current, makes $expected', ({ before, typed, current, expected }) => {
  expect(retype(before, typed, current)).toBe(expected)
})
