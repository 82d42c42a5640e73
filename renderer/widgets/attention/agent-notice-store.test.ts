import { expect, test, vi } from 'vitest'
import type { AgentNotice, AgentNoticePage } from '#shared/agent/agent-notices.ts'
import { AgentNoticeStore } from './agent-notice-store.ts'

const chat = { projectId: 'p', conversationId: 'c' }

function page(latestSeq: number, notices: Partial<AgentNotice>[] = [], rest: Partial<AgentNoticePage> = {}) {
  const full = notices.map((notice, at): AgentNotice => ({
    seq: latestSeq - notices.length + at + 1,
    kind: 'completed',
    projectName: 'Game',
    at: 0,
    ...chat,
    ...notice,
  }))
  return { epoch: 'E', latestSeq, notices: full, waiting: [], ...rest }
}

function listening() {
  const reportSeen = vi.fn()
  const store = new AgentNoticeStore(reportSeen)
  store.receive(page(12, [{ resultEventId: 9 }])) // notices from before are not unread
  expect([store.after, store.project('p')]).toEqual([12, undefined])
  return { store, reportSeen }
}

test('a result is unread until the person has seen the event that ended it', () => {
  const { store, reportSeen } = listening()
  store.receive(page(15, [{ resultEventId: 40 }, { resultEventId: 35 }, { kind: 'plan', resultEventId: 99 }]))
  expect(store.conversation(chat)).toBe('unread')

  store.viewed(chat, 'older', 50)
  store.viewed(chat, 'E', 39)
  expect(store.project('p')).toBe('unread')
  store.viewed(chat, 'E', 40)
  store.viewed(chat, 'E', 40)
  expect(store.project('p')).toBeUndefined()
  expect(reportSeen.mock.calls).toEqual([
    [{ ...chat, epoch: 'E', eventId: 39 }],
    [{ ...chat, epoch: 'E', eventId: 40 }],
  ])

  store.receive(page(16, [{ resultEventId: 40 }]))
  expect(store.project('p')).toBeUndefined()
})

test('an open question comes first, and a new start of the service clears what was unread', () => {
  const { store } = listening()
  const heard = vi.fn()
  store.subscribe(heard)
  const waiting = [{ id: 'q', kind: 'question' as const, ...chat }]
  store.receive(page(13, [{ resultEventId: 20 }], { waiting }))
  expect(store.conversation(chat)).toBe('waiting')
  store.receive(page(13))
  expect(store.conversation(chat)).toBe('unread')
  store.receive({ ...page(3, [{ resultEventId: 5 }], { waiting }), epoch: 'F' })
  expect([store.project('p'), store.after]).toEqual(['waiting', 3])
  expect(heard).toHaveBeenCalledTimes(3)
})
