import { expect, test } from 'vitest'
import { accountNameProblem, normalizeAccountName } from './account-names.ts'

test.each([
  [' Two \n words ', 'Two words', undefined],
  ['   ', '', 'empty'],
  ['🎮'.repeat(24), '🎮'.repeat(24), undefined],
  ['🎮'.repeat(25), '🎮'.repeat(25), 'long'],
  ['a\u202Eb', 'a\u202Eb', 'characters'],
  ['👨‍👩‍👧', '👨‍👩‍👧', undefined],
  ['O.f.f.i.c.i.a.l', 'O.f.f.i.c.i.a.l', 'reserved'],
  ['Briv alto', 'Briv alto', 'reserved'],
])('%j is stored as %j with the problem %s', (input, name, problem) => {
  expect(normalizeAccountName(input)).toBe(name)
  expect(accountNameProblem(name)).toBe(problem)
})
