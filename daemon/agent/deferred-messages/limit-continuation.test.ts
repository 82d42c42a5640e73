import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { limitResumeAt } from '#shared/agent/limit-resume.ts'
import { LimitContinuations, type LimitSnapshot } from './limit-continuation.ts'

const NOW = Date.parse('2026-01-01T12:00:00Z')
const HOUR = 60 * 60_000

beforeEach(() => {
  vi.useFakeTimers({ now: NOW })
  onTestFinished(() => void vi.useRealTimers())
})

function usedUp(windowMinutes: number | undefined, resetsInHours: number) {
  return { id: 'w', usedPercent: 100, windowMinutes, resetsAt: (NOW + resetsInHours * HOUR) / 1000 }
}

test.each([
  { limits: [usedUp(300, 1), usedUp(10_080, 50)], at: NOW + 50 * HOUR + 30_000, name: 'the later reset' },
  { limits: [usedUp(300, 6)], at: undefined, name: 'a window that began after the failure' },
  { limits: [usedUp(undefined, 1)], at: undefined, name: 'a window without a length' },
  { limits: [usedUp(300, -1)], at: undefined, name: 'a window that has reset' },
  { limits: [{ ...usedUp(300, 1), usedPercent: 99 }], at: undefined, name: 'a window that is not used up' },
])('$name', ({ limits, at }) => {
  expect(limitResumeAt(limits, NOW)).toBe(at)
})

function continuations(now: Partial<LimitSnapshot> = {}) {
  const send = vi.fn<() => void>()
  const snapshot = { account: 'a', limits: [usedUp(300, 1)], enabled: true, projectBusy: false, send, ...now }
  const limits = new LimitContinuations({ lookup: async () => snapshot, warn: () => {} })
  return { limits, snapshot, send }
}

test('goes on after the reset, once the project is free', async () => {
  const { limits, snapshot, send } = continuations({ projectBusy: true })
  limits.changed('game', 'talk', true)
  expect(await limits.status('game', 'talk')).toEqual({ at: NOW + HOUR + 30_000, state: 'armed' })
  await vi.advanceTimersByTimeAsync(HOUR + 60_000)
  expect(send).not.toHaveBeenCalled()
  snapshot.projectBusy = false
  await vi.advanceTimersByTimeAsync(30_000)
  expect(send).toHaveBeenCalledOnce()
  expect(await limits.status('game', 'talk')).toBeUndefined()
})

test('goes on soon after a sleep that was longer than the wait', async () => {
  const { limits, send } = continuations()
  limits.changed('game', 'talk', true)
  await limits.status('game', 'talk')
  vi.setSystemTime(NOW + 8 * HOUR) // the timers stood still
  await vi.advanceTimersByTimeAsync(30_000)
  expect(send).toHaveBeenCalledOnce()
})

test.each([
  {
    name: 'skipped',
    act: ({ limits }: ReturnType<typeof continuations>) => limits.skip('game', 'talk'),
    state: 'skipped',
  },
  {
    name: 'turned off',
    act: ({ snapshot }: ReturnType<typeof continuations>) => (snapshot.enabled = false),
    state: 'off',
  },
  {
    name: 'moved to another account',
    act: ({ snapshot }: ReturnType<typeof continuations>) => (snapshot.account = 'b'),
  },
  {
    name: 'changed otherwise',
    act: ({ limits }: ReturnType<typeof continuations>) => limits.changed('game', 'talk', false),
  },
])('does not go on when $name', async ({ act, state }) => {
  const parts = continuations()
  parts.limits.changed('game', 'talk', true)
  await parts.limits.status('game', 'talk')
  act(parts)
  expect((await parts.limits.status('game', 'talk'))?.state).toBe(state)
  await vi.advanceTimersByTimeAsync(2 * HOUR)
  expect(parts.send).not.toHaveBeenCalled()
})

test('a report that comes after the failure places the continuation', async () => {
  const { limits, snapshot } = continuations({ limits: undefined })
  limits.changed('game', 'talk', true)
  expect(await limits.status('game', 'talk')).toBeUndefined()
  snapshot.limits = [usedUp(300, 1)]
  limits.limitsReported()
  expect(await limits.status('game', 'talk')).toMatchObject({ state: 'armed' })
  limits.close()
})
