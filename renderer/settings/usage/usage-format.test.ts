/*
 * Checks both forms of a usage duration around the points where rounding changes the unit or the
 * precision, such as 59.6 minutes, which must read as an hour.
 */
import { expect, test } from 'vitest'
import { formatUsageDuration } from './usage-format.ts'

test.each([
  { minutes: 0.4, long: '<1 min', short: '<1 min' },
  { minutes: 59.4, long: '59 min', short: '59 min' },
  { minutes: 59.6, long: '1 h', short: '1 h' },
  { minutes: 95, long: '1 h 35 min', short: '1.6 h' },
  { minutes: 635, long: '10 h 35 min', short: '11 h' },
])('$minutes minutes read $long, or $short', ({ minutes, long, short }) => {
  expect([formatUsageDuration(minutes * 60_000), formatUsageDuration(minutes * 60_000, 'short')]).toEqual([
    long,
    short,
  ])
})
