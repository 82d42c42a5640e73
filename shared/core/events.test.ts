import { expect, test } from 'vitest'
import { RuntimeEventBus } from './events.ts'

test('a client replays what it missed, or learns that it must reload', () => {
  const bus = new RuntimeEventBus({ capacity: 3 })
  bus.publish('a', 'agent.started', {})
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
    bus.publish('a', 'agent.nativeActivity.changed', {}, { conversationId })
  }
  expect(bus.since('a').map(({ id }) => id)).toEqual([2, 3])
  expect(bus.canReplay('a', 0)).toBe(true)
})

test('listeners get the whole data, replay the short one, and both what the projection made', () => {
  const bus = new RuntimeEventBus({
    project: (event) => (event.type === 'item.started' ? { ...event, data: { image: 'reference' } } : event),
  })
  const heard: unknown[] = []
  bus.subscribe('a', ({ data }) => heard.push(data))
  const leave = bus.subscribeAll(({ projectId }) => heard.push(projectId))
  bus.publish('a', 'agent.started', { text: 'long' }, {}, { text: 'short' })
  leave()
  bus.publish('a', 'item.started', { image: 'bytes' }, {}, { text: 'ignored' })

  expect(heard).toEqual([{ text: 'long' }, 'a', { image: 'reference' }])
  expect(bus.since('a').map(({ data }) => data)).toEqual([{ text: 'short' }, { image: 'reference' }])
})
