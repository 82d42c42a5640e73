/*
 * Checks how sharedRun groups callers, with runs that the test settles by hand to decide who asks
 * before, during and after one.
 */
import { expect, test } from 'vitest'
import { sharedRun } from './shared-run.ts'

test('who asks during a run gets the next one, which all share, also after a failure', async () => {
  const runs: PromiseWithResolvers<string>[] = []
  const ask = sharedRun(() => {
    const run = Promise.withResolvers<string>()
    runs.push(run)
    return run.promise
  })
  const first = [ask(), ask()]
  // Work starts a moment after the call; asking again before that would still join the first run.
  await expect.poll(() => runs.length).toBe(1)
  const second = [ask(), ask()]
  runs[0]!.reject(new Error('No connection'))
  expect(await Promise.allSettled(first)).toMatchObject([{ status: 'rejected' }, { status: 'rejected' }])

  await expect.poll(() => runs.length).toBe(2)
  runs[1]!.resolve('Two models')
  expect(await Promise.all(second)).toEqual(['Two models', 'Two models'])
})
