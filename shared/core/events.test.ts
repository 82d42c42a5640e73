import { expect, test } from 'vitest'
import { RuntimeEventBus } from './events.ts'

test('a client replays what it missed, or learns that it must reload', () => {
  const bus = new RuntimeEventBus({ capacity: 3 })
  bus.publish('a', 'agent.started', { prompt: '' })
  for (let count = 0; count < 3; count++) bus.publish('b', 'agent.completed', {})

  expect(bus.since('b').map(({ id }) => id)).toEqual([2, 3, 4])
  expect([bus.canReplay('a', 0), bus.canReplay('a', 1), bus.canReplay('b', 0)]).toEqual([false, true, true])
  bus.expireThrough('b', 3)
  expect([bus.canReplay('b', 2), bus.canReplay('b', 3), bus.canReplay('b', -1)]).toEqual([false, true, false])
  expect(bus.since('b', 3).map(({ id }) => id)).toEqual([4])
})

test('a snapshot event replaces the one before it in its conversation', () => {
  const bus = new RuntimeEventBus()
  for (const conversationId of ['one', 'one', 'two']) {
    bus.publish(
      'a',
      'agent.nativeActivity.changed',
      { activity: { approvals: [], tasks: [] } },
      { conversationId },
    )
  }
  expect(bus.since('a').map(({ id }) => id)).toEqual([2, 3])
  expect(bus.canReplay('a', 0)).toBe(true)
})

test('listeners get the whole data, replay the short one, and both what the projection made', () => {
  const bus = new RuntimeEventBus({
    project: (event) =>
      event.type === 'prompt.queued' ? { ...event, data: { prompt: 'reference' } } : event,
  })
  const heard: unknown[] = []
  bus.subscribe('a', ({ data }) => heard.push(data))
  const leave = bus.subscribeAll(({ projectId }) => heard.push(projectId))
  bus.publish('a', 'agent.started', { prompt: 'long' }, {}, { prompt: 'short' })
  leave()
  bus.publish('a', 'prompt.queued', { prompt: 'bytes' }, {}, { prompt: 'ignored' })

  expect(heard).toEqual([{ prompt: 'long' }, 'a', { prompt: 'reference' }])
  expect(bus.since('a').map(({ data }) => data)).toEqual([{ prompt: 'short' }, { prompt: 'reference' }])
})
