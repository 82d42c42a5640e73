/*
 * Checks the usage arithmetic against a fixed today, so that no result depends on the clock. One
 * builder makes the rows from zero totals, and each case overrides just what it needs.
 */
import { expect, test } from 'vitest'
import {
  cacheHitPercent,
  emptyTotals,
  shiftDate,
  streaks,
  summarizeUsage,
  usageHeatmap,
} from './usage-stats.ts'

const today = '2026-03-11' // a Wednesday
/**
 * Counts 10 tokens and one turn unless `more` says otherwise.
 */
const row = (date: string, more: object = {}) => ({
  ...emptyTotals(),
  date,
  projectId: 'p1',
  provider: 'openai',
  model: 'gpt',
  input: 10,
  turns: 1,
  ...more,
})

test('a summary covers its range, most used first', () => {
  // The 7-day range starts on 5 March, so the first row is a day too early and the last one lies
  // after today.
  const stats = {
    rows: [
      row('2026-03-04'),
      row('2026-03-05', { provider: 'codex-cli', input: 30, cacheRead: 10 }),
      row(today, { projectId: 'p2' }),
      row(today, { provider: 'custom-gone', input: 0 }),
      row('2026-03-12'),
    ],
    projects: [{ id: 'p1', name: 'Game' }],
    providers: [{ id: 'openai', name: 'OpenAI' }],
  }
  const summary = summarizeUsage(stats, '7d', today)
  expect(summary.totals).toMatchObject({ input: 40, cacheRead: 10, turns: 3 })
  // "custom-gone" used no tokens, so it has no group here, yet its turn is among the three in the
  // totals.
  expect(summary.models.map(({ key, providerName }) => [key, providerName])).toEqual([
    ['codex-cli/gpt', 'Codex'],
    ['openai/gpt', 'OpenAI'],
  ])
  expect(summary.projects.map(({ label }) => label)).toEqual(['Game', 'p2'])
  // The streak reads rows outside the range too: 4 and 5 March make 2.
  expect(summary).toMatchObject({ activeDays: 2, longestStreak: 2 })
  expect(summarizeUsage(stats, 'all', today).activeDays).toBe(3)
})

test('streaks go on until a whole day is missed', () => {
  const days = new Set([-1, -2, -3, -10, -11, -12, -13].map((day) => shiftDate(today, day)))
  expect(streaks(days, today)).toEqual({ currentStreak: 3, longestStreak: 4 })
  // Seen from tomorrow, the last day with use is two days back, which ends the run.
  expect(streaks(days, shiftDate(today, 1))).toMatchObject({ currentStreak: 0 })
  expect(streaks(new Set(), today)).toEqual({ currentStreak: 0, longestStreak: 0 })
})

test('the heatmap ranks its days and marks those to come', () => {
  const tokens = new Map([10, 20, 30, 40, 50].map((count, index) => [shiftDate(today, -index), count]))
  const weeks = usageHeatmap(tokens, today)
  expect(weeks).toHaveLength(53)
  // The 50 tokens fall on Saturday the 7th, a week earlier, but still take part in the ranking.
  expect(weeks.at(-1)?.map(({ date, level, future }) => [date.slice(8), level, future])).toEqual([
    ['08', 4, false],
    ['09', 3, false],
    ['10', 2, false],
    ['11', 1, false],
    ['12', 0, true],
    ['13', 0, true],
    ['14', 0, true],
  ])
  // Wednesday is index 3 in a week that starts on Sunday.
  expect(usageHeatmap(new Map([[today, 1]]), today, 1)[0]?.[3]?.level).toBe(4)
})

test('the cache share is of what was sent', () => {
  expect(cacheHitPercent(emptyTotals())).toBeUndefined()
  expect(cacheHitPercent({ ...emptyTotals(), input: 50, cacheRead: 150 })).toBe(75)
})
