import { expect, test } from 'vitest'
import { errorMessageWithCause } from './network-errors.ts'

test('a host that refuses at each of its addresses gives a reason', () => {
  const reasons = ['connect ECONNREFUSED ::1:9', 'connect ECONNREFUSED 127.0.0.1:9']
  const refused = Object.assign(new AggregateError(reasons.map((reason) => new Error(reason))), {
    code: 'ECONNREFUSED',
  })
  expect(errorMessageWithCause(refused)).toBe(reasons[0])
  expect(errorMessageWithCause(new TypeError('fetch failed', { cause: refused }))).toBe(
    `fetch failed (${reasons[0]})`,
  )
})
