/*
 * Checks the composer's pure helpers: reading the `/later` command, writing it back from a
 * scheduled message, and shortening token counts and percentages. The current time is passed in as
 * a fixed value, so the results don't depend on the clock.
 */
import { expect, test } from 'vitest'
import { contextPercentText, formatTokenCount, shownPercent } from './status/context-usage.ts'
import { isLaterCommand, laterCommandText, parseLaterCommand } from './waiting/later-command.ts'

const MINUTE = 60_000
/**
 * Months count from 0, so 4 is May. `now` and `at` both use local time, which keeps the clock
 * cases independent of the time zone.
 */
const now = new Date(2026, 4, 4, 9, 30).getTime()
const at = (day: number, hours: number, minutes: number) => new Date(2026, 4, day, hours, minutes).getTime()

// A bare number means hours, and a clock time equal to `now` moves to the next day. Entries
// without `at` must be recognised as the command but yield no schedule.
test.each([
  { typed: '/later 30m check the build', at: now + 30 * MINUTE, prompt: 'check the build' },
  { typed: '/LATER 2', at: now + 120 * MINUTE, prompt: 'Continue where you left off.' },
  { typed: '/later 1.5h', at: now + 90 * MINUTE },
  { typed: '/later 10 minutes run it', at: now + 10 * MINUTE, prompt: 'run it' },
  { typed: '/later 2 hours', at: now + 120 * MINUTE, prompt: 'Continue where you left off.' },
  { typed: '/later 3小时 运行', at: now + 180 * MINUTE, prompt: '运行' },
  { typed: '/later 2 more levels', at: now + 120 * MINUTE, prompt: 'more levels' },
  { typed: '/later 9:31', at: at(4, 9, 31) },
  { typed: '/later 9:30 a\nb', at: at(5, 9, 30), prompt: 'a\nb' },
  { typed: '/later 365d', at: now + 365 * 1440 * MINUTE },
  ...['/later 366d', '/later 0m', '/later 24:00', '/later 1h30m', '/later 30 seconds go', '/later'].map(
    (typed) => ({ typed }),
  ),
])('$typed', ({ typed, ...message }) => {
  expect(isLaterCommand(typed)).toBe(true)
  const parsed = parseLaterCommand(typed, now)
  // `toMatchObject` compares only the listed fields, so a case without `prompt` leaves the prompt
  // unchecked.
  if ('at' in message) expect(parsed).toMatchObject(message)
  else expect(parsed).toBeUndefined()
})

test('a scheduled message comes back as the command for the time that is left', () => {
  const command = (seconds: number) => laterCommandText({ at: now + seconds * 1000, prompt: 'go' }, now)
  // The time left is rounded up to minutes and is at least one: 61 seconds give 2m, and 5 seconds
  // overdue give 1m.
  expect([61, 10, -5].map(command)).toEqual(['/later 2m go', '/later 1m go', '/later 1m go'])
  expect(isLaterCommand('/laterally')).toBe(false)
})

test('figures are short', () => {
  const counts = [999, 1500, 12_000, 123_456, 1_000_000, 2_345_678]
  expect(counts.map(formatTokenCount)).toEqual(['999', '1.5K', '12K', '123K', '1M', '2.3M'])
  // A small share is shown as `<1` to differ from none at all, and 120 is capped at 100.
  expect([0, 0.4, 99.6, 120].map(contextPercentText)).toEqual(['0', '<1', '100', '100'])
  expect(shownPercent({ percent: null, limits: [{ id: 'a/b', usedPercent: 70 }] })).toBe(70)
})
