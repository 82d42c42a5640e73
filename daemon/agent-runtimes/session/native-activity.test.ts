/*
 * Drives the activity store through its public methods and checks the snapshots, promises and
 * publish calls that result. The cases cover order and limits, stopping a task, the ways an
 * approval ends, and timing with a fake clock.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { NativeActivityStore } from './native-activity.ts'

const REQUEST = { kind: 'command', tool: 'bash' } as const

test('shows running tasks first, 20 finished ones, and the end of their output', () => {
  const store = new NativeActivityStore()
  for (let id = 0; id < 32; id++) store.run(String(id), 'terminal', { output: 'old' })
  // Leaves tasks 0 and 1 running.
  for (let id = 2; id < 32; id++) store.finish(String(id), 'completed')
  // Running a finished task again empties its output and makes it the newest, but it keeps its
  // first kind, so "subagent" has no effect.
  store.run('5', 'subagent')
  // The old 3 characters, 5000 x and 4 for the line break and "end" make 5007. The last 4000 are
  // 3996 x and those 4.
  store.output('0', `${'x'.repeat(5000)}\r\nend`)

  const { tasks } = store.snapshot()
  // Three running tasks and 20 of the 29 finished ones.
  expect(tasks).toHaveLength(23)
  expect(tasks.slice(0, 4)).toMatchObject([
    { id: '5', kind: 'terminal', status: 'running', output: '' },
    { id: '1', output: 'old' },
    { id: '0', output: `${'x'.repeat(3996)}\nend` },
    { id: '31', status: 'completed' },
  ])
})

test('a stop that fails can be tried again, and one that works ends as cancelled', async () => {
  const store = new NativeActivityStore()
  store.run('a', 'terminal', { canCancel: true })
  await expect(store.cancel('a', () => Promise.reject(new Error('Gone')))).rejects.toThrow('Gone')
  await store.cancel('a', async () => {})
  // The stop was sent but the task has not finished, so it is still stopping and refuses another.
  await expect(store.cancel('a', async () => {})).rejects.toThrow('This task cannot be stopped')
  store.finish('a', 'completed')
  expect(store.snapshot().tasks).toMatchObject([{ status: 'cancelled', stopping: false, canCancel: false }])
})

test('an approval ends with its answer, its withdrawal or its task', async () => {
  const store = new NativeActivityStore()
  store.run('a', 'subagent')
  // Request 1 is answered, 2 withdrawn and 3 ended by the disconnect. Request 4 comes when the
  // task no longer runs and resolves at once.
  const decisions = [1, 2, 3].map((rpcId) => store.ask('a', rpcId, 'Helper', REQUEST))
  const { requestId } = store.snapshot().approvals[0]!
  // The refusal leaves the request pending, so the answer on the next line still counts.
  expect(() => store.answer(requestId, 'allow-always')).toThrow('This request can only be allowed once')
  expect([store.answer(requestId, 'allow'), store.answer(requestId, 'deny')]).toEqual([true, false])
  store.withdraw(2)
  expect(store.snapshot().approvals).toHaveLength(1)
  store.disconnect()
  decisions.push(store.ask('a', 4, 'Helper', REQUEST))
  expect(await Promise.all(decisions)).toEqual(['allow', undefined, undefined, undefined])
  expect(store.snapshot()).toMatchObject({ tasks: [{ status: 'interrupted' }], approvals: [] })
})

test('publishes output once a second, a status sooner, and nothing after closing', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const publish = vi.fn()
  const store = new NativeActivityStore(publish)
  // Moves the clock on from where it stands, then returns the total number of publishes so far.
  const countAfter = (milliseconds: number) => (
    vi.advanceTimersByTime(milliseconds),
    publish.mock.calls.length
  )
  store.run('a', 'terminal')
  expect(countAfter(120)).toBe(1)
  store.output('a', 'one')
  expect(countAfter(500)).toBe(1)
  store.finish('a', 'failed')
  // The failure is due 120 ms after it happens and replaces the slower output timer, so no third
  // publish follows.
  expect([countAfter(120), countAfter(2000)]).toEqual([2, 2])
  store.close()
  store.run('b', 'terminal')
  // The third call is the undefined that closing sends. The task started afterwards adds none.
  expect([countAfter(2000), publish.mock.lastCall]).toEqual([3, [undefined]])
})
