import { expect, test } from 'vitest'
import {
  agentUsageResetText,
  agentUsageWindowLabel,
  normalizeUsageLimit,
  usageLevelClass,
} from './usage-texts.ts'

test.each([
  { id: 'codex/primary', windowMinutes: 300, label: '5-hour limit' },
  { id: 'claude/week', windowMinutes: 10_080, label: 'Weekly limit' },
  { id: 'codex/x', windowMinutes: 4320, label: '3-day limit' },
  { id: 'other/day', windowMinutes: 1440, label: 'other · Daily limit' },
  { id: 'codex/x', windowMinutes: 0, label: 'Usage limit' },
])('a window of $windowMinutes minutes is the $label', ({ id, windowMinutes, label }) => {
  expect(agentUsageWindowLabel({ id, windowMinutes, usedPercent: 0 })).toBe(label)
})

test.each([
  { seconds: 90, text: 'Resets in 2m' },
  { seconds: 61 * 60, text: 'Resets in 1h 1m' },
  { seconds: 25 * 3600, text: 'Resets in 1d 1h' },
  { seconds: 0, text: 'Already reset' },
])('$seconds seconds before its reset: $text', ({ seconds, text }) => {
  const limit = { id: 'codex/x', usedPercent: 50, resetsAt: 1000 + seconds }
  expect(agentUsageResetText(limit, 1_000_000)).toBe(text)
  expect(normalizeUsageLimit(limit, 1_000_000).usedPercent).toBe(seconds ? 50 : 0)
})

test('nearly used up is marked', () => {
  expect([79, 80, 95].map(usageLevelClass)).toEqual(['', ' is-warning', ' is-danger'])
})
